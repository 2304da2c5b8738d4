/** The engine's code for a page that gave way to another one. */
export const ABORTED = -3;
/** For a load that a filter blocked. The page stays as it was. */
export const REFUSED = -20;

/** Whether the engine shows its error page. */
export const leavesNoPage = ({ code, mainFrame }: { code: number; mainFrame: boolean }): boolean =>
  mainFrame && code !== ABORTED && code !== REFUSED;
