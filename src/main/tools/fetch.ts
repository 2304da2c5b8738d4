/** Downloads tools, and shows the progress to whoever is waiting for them. */
import type { OwnWindow } from '../../platform/own-window.ts';
import type { ToolProgress } from '../../shared/bridge/tools.ts';
import type { InstallProgress } from '../../windows/install-progress/contract.ts';
import { type Shell, tell, tellApps } from '../shell/index.ts';
import { binariesRoot, ensureTools, toolsFor } from './installer.ts';

const WIDTH = 460;
const LOWEST = 140;
const HIGHEST = 420;
/** Long enough to read "Ready". */
const CLOSE_MS = 1200;

/** Downloads a tool. All windows and apps receive the progress, no matter who requested it. Rejects with a one-sentence reason. */
export async function fetchTool(
  shell: Shell,
  name: string,
  hear: (progress: ToolProgress) => void = () => {},
): Promise<void> {
  const tellAll = (progress: ToolProgress) => {
    for (const window of shell.windows.all()) void tell(window, 'vantle:binaries-progress', progress);
    tellApps(shell, shell.identities.default, 'binaries-progress', progress);
  };
  const onProgress = (progress: ToolProgress) => {
    hear(progress);
    tellAll(progress);
  };
  try {
    await ensureTools(binariesRoot(), [name], { manifest: shell.settings.toolManifest, onProgress });
    tellAll({ name, phase: 'done', pct: 100 }); // there may have been nothing to download
  } catch (error) {
    onProgress({ name, phase: 'failed', pct: 0, detail: (error as Error).message });
    throw error;
  }
}

/** Downloads the tools that a web app needs, and shows a window if there is something to download. A failure doesn't hold up the others. */
export async function fetchTools(shell: Shell, programs: readonly string[]): Promise<void> {
  const names = toolsFor(programs);
  if (names.length === 0) return;
  const progress = showInstallProgress(shell, names);
  const results = await Promise.allSettled(names.map((name) => fetchTool(shell, name, progress.update)));
  const failed = results.filter((result) => result.status === 'rejected');
  for (const { reason } of failed) console.error('[binaries]', (reason as Error).message);
  progress.close({ stays: failed.length > 0 });
}

/** The progress window. If a tool fails, it stays open until the user has read why. */
function showInstallProgress({ platform }: Shell, tools: string[]) {
  let opening: Promise<OwnWindow<InstallProgress> | null> | null = null;
  return {
    update(progress: ToolProgress) {
      opening ??= platform
        .openWindow<InstallProgress>('install-progress', {
          title: 'Installing tools',
          width: WIDTH,
          height: LOWEST,
          given: { tools },
        })
        .then((window) => {
          window.on('height', (pixels) => window.fit(pixels, { least: LOWEST, most: HIGHEST }));
          return window;
        })
        .catch((error: Error) => {
          console.warn('[binaries] could not show the progress:', error.message); // the window was closed, or the engine has ended
          return null;
        });
      void opening.then((window) => window?.say('progress', progress));
    },
    close({ stays }: { stays: boolean }) {
      if (!stays) void opening?.then((window) => window && setTimeout(() => window.close(), CLOSE_MS));
    },
  };
}
