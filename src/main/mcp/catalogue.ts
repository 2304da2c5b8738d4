/** Popular tool servers, for apps that offer them. Values that the user has to fill in are written as `${NAME}` or empty. */
import type { McpCatalogEntry, McpServerConfig } from '../../shared/calls/apps/mcp.ts';

const entry = (
  id: string,
  name: string,
  description: string,
  config: Omit<McpServerConfig, 'name'>,
): McpCatalogEntry => ({ id, name, description, config: { name: id, ...config } });
const program = (command: string, args: string[], env?: Record<string, string>) => ({
  transport: 'stdio',
  command,
  args,
  ...(env && { env }),
});
const npx = (name: string, env?: Record<string, string>) => program('npx', ['-y', name], env);

export const MCP_CATALOG: readonly McpCatalogEntry[] = [
  entry(
    'google-workspace',
    'Google Workspace',
    'Mail, calendar, files and documents',
    program('uvx', ['workspace-mcp'], { GOOGLE_OAUTH_CLIENT_ID: '', GOOGLE_OAUTH_CLIENT_SECRET: '' }),
  ),
  entry(
    'files',
    'Files',
    'Reads and writes files in a folder',
    program('npx', ['-y', '@modelcontextprotocol/server-filesystem', '${FOLDER}']),
  ),
  entry('memory', 'Memory', 'Remembers what it is told', npx('@modelcontextprotocol/server-memory')),
  entry('thinking', 'Step by step', 'Thinks problems through', npx('@modelcontextprotocol/server-sequential-thinking')),
  entry('fetch', 'Web pages', 'Fetches pages as text', program('uvx', ['mcp-server-fetch'])),
  entry('git', 'Git', 'Reads and changes repositories', program('uvx', ['mcp-server-git'])),
  entry('time', 'Time', 'Clocks and time zones', program('uvx', ['mcp-server-time'])),
  entry('playwright', 'Playwright', 'Controls its own browser', npx('@playwright/mcp')),
  entry('context7', 'Context7', 'Documentation for programming libraries', npx('@upstash/context7-mcp')),
  entry('notion', 'Notion', 'Pages and databases', npx('@notionhq/notion-mcp-server', { NOTION_TOKEN: '' })),
  entry('firecrawl', 'Firecrawl', 'Searches and reads the web', npx('firecrawl-mcp', { FIRECRAWL_API_KEY: '' })),
  entry('tavily', 'Tavily', 'Searches the web', npx('tavily-mcp', { TAVILY_API_KEY: '' })),
  entry('exa', 'Exa', 'Searches the web', npx('exa-mcp-server', { EXA_API_KEY: '' })),
];
