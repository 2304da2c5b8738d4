/** Command-line tools for web apps and for the browser itself. */
import { setTimeout as delay } from 'node:timers/promises';
import type { Capability } from '../shell/index.ts';
import { fetchTool } from './fetch.ts';
import { binariesRoot, deleteBundledTool, listBundledTools } from './installer.ts';
import { offeredTools } from './manifest.ts';

export { fetchTools } from './fetch.ts';
export { binariesRoot, bundledEnv, findTool, resolveBundledBinary, whenToolReady } from './installer.ts';

/** Tools that the browser itself will need at some point. They are downloaded after startup. */
const AT_START = ['gh', 'cloudflared'];
const START_MS = 5000;
/** How long a menu waits to download the list of tools. */
const LIST_MS = 1000;

export const tools: Capability = {
  name: 'tools',
  start(shell) {
    const timer = setTimeout(() => {
      for (const name of AT_START)
        fetchTool(shell, name).catch((error: Error) =>
          console.warn('[binaries] could not download at startup:', error.message),
        );
    }, START_MS).unref();
    return () => clearTimeout(timer);
  },
  commands: {
    async 'binaries-list'({ shell }) {
      const offered = await Promise.race([
        offeredTools(shell.settings.toolManifest).catch(() => undefined),
        delay(LIST_MS, undefined, { ref: false }),
      ]);
      return { tools: listBundledTools(binariesRoot(), offered) };
    },
    'binaries-install'({ shell }, { name }) {
      fetchTool(shell, String(name)).catch(() => {}); // its row says why
      return { ok: true };
    },
    async 'binaries-delete'(_, { name }) {
      try {
        await deleteBundledTool(binariesRoot(), String(name));
        return { ok: true };
      } catch (error) {
        return { ok: false, error: (error as Error).message };
      }
    },
  },
};
