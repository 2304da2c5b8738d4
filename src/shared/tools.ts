/** The command-line tools that web apps can get. They are downloaded on request, into a folder of ours. */
export type ToolCategory = 'runtime' | 'packages' | 'code' | 'network' | 'search';

export type BundledTool = {
  name: string;
  /** The file's name, if it differs from the tool's. */
  exe?: string;
  category: ToolCategory;
  description: string;
};

export const BUNDLED_TOOLS: readonly BundledTool[] = [
  { name: 'node', category: 'runtime', description: 'Runs JavaScript, with npx' },
  { name: 'uv', category: 'runtime', description: 'Runs Python programs and packages, with uvx' },
  { name: 'pnpm', category: 'packages', description: 'Installs JavaScript packages' },
  { name: 'git', category: 'code', description: 'Tracks versions of files' },
  { name: 'gh', category: 'code', description: 'Works with the code host' },
  { name: 'cloudflared', category: 'network', description: 'Opens a tunnel to a server on this computer' },
  { name: 'rg', category: 'search', description: 'Searches text in files' },
];
