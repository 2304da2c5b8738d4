/** Command-line tools for web apps and for the browser itself. */
export {
  binariesRoot,
  bundledEnv,
  deleteBundledTool,
  ensureTools,
  findTool,
  listBundledTools,
  resolveBundledBinary,
  type ToolProgress,
  toolDirs,
  whenToolReady,
} from './installer.ts';
