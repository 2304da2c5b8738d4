/** Servers of tools, which all apps of the user share. They speak the Model Context Protocol; apps never see their sign-ins. */
import { z } from 'zod';
import { call, everyKind } from '../declared.ts';

export type McpServerConfig = {
  name: string;
  /** Anything other than "stdio" or "sse" counts as "http". */
  transport: string;
  /** For a server that runs as a program on this computer. */
  command?: string | undefined;
  args?: string[] | undefined;
  cwd?: string | undefined;
  /** Environment variables for the program, and for `${NAME}` in headers. */
  env?: Record<string, string> | undefined;
  /** The address of a remote server. */
  url?: string | undefined;
  headers?: Record<string, string> | undefined;
};
export type McpServerInfo = {
  name: string;
  transport: string;
  status: 'connected' | 'disconnected';
  authState: 'none';
  /** Unknown until the server's tools have been listed. */
  toolCount?: number;
};
export type McpToolInfo = { name: string; description?: string; inputSchema: unknown };
export type McpCallContentPart = {
  type: 'text' | 'image' | 'resource' | 'json';
  text?: string;
  data?: string;
  mimeType?: string;
};
export type McpCallResult = { ok: boolean; content: McpCallContentPart[]; isError?: true; error?: string };
export type McpAnswer = { ok: boolean; error?: string };
/** `authorizationUrl`: where the user can still sign in manually. */
export type McpAuthAnswer = McpAnswer & { authorizationUrl?: string };
export type McpCatalogEntry = { id: string; name: string; description: string; config: McpServerConfig };

const rule = { from: everyKind, accounts: 'first', grant: null } as const;
const nothing = () => z.unknown();
const text = () => z.string().max(10_000);
const texts = () => z.record(z.string(), text()).optional();
const config = () =>
  z.looseObject({
    name: text().catch(''),
    transport: text(),
    command: text().optional(),
    args: z.array(text()).optional(),
    cwd: text().optional(),
    env: texts(),
    url: text().optional(),
    headers: texts(),
  });

export const mcp = {
  'mcp.listServers': call<{ servers: McpServerInfo[] }>()({ ...rule, takes: nothing }),
  'mcp.addServer': call<McpAnswer>()({ ...rule, takes: () => z.object({ config: config() }) }),
  'mcp.removeServer': call<void>()({ ...rule, takes: () => z.object({ name: text() }) }),
  'mcp.updateServer': call<McpAnswer>()({ ...rule, takes: () => z.object({ name: text(), config: config() }) }),
  /** Checks whether the server responds, and signs the user in if it requires that. */
  'mcp.auth': call<McpAuthAnswer>()({ ...rule, takes: () => z.object({ name: text() }) }),
  'mcp.listTools': call<{ tools: McpToolInfo[] }>()({ ...rule, takes: () => z.object({ server: text() }) }),
  'mcp.call': call<McpCallResult>()({
    ...rule,
    takes: () => z.object({ server: text(), tool: text(), args: z.record(z.string(), z.unknown()).nullish() }),
  }),
  'mcp.catalog': call<{ entries: readonly McpCatalogEntry[] }>()({ ...rule, takes: nothing }),
  'mcp.openSettings': call<void>()({ ...rule, takes: nothing }),
};
