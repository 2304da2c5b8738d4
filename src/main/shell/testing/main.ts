/** The main process with all its capabilities and without an engine. Whoever opens one closes it: `await using`. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Window } from '../../../platform/index.ts';
import { settingsFor } from '../../../shared/settings.ts';
import { capabilities } from '../../app/capabilities.ts';
import { flushFileWriters } from '../../base/files.ts';
import { createShell } from '../index.ts';
import { type FakeWindow, fakePlatform } from '../../../platform/testing/fake-platform.ts';

export function startMain() {
  const userData = mkdtempSync(join(tmpdir(), 'main-'));
  const platform = fakePlatform();
  const settings = settingsFor('https://quibnet.test');
  const shell = createShell({ platform, settings, userData, version: '1.0', capabilities });
  /** Sends a command like the window's chrome page would. */
  const ask = (window: Window, command: string, args?: unknown) =>
    platform.invoke(window, 'vantle:invoke', command, args);
  return {
    shell,
    platform,
    userData,
    ask,
    async open(options = {}) {
      const window = shell.openUnifiedShell({ forceNew: true, ...options }) as FakeWindow;
      await ask(window, 'ready');
      return window;
    },
    /** Everything sent to the window since the last call. */
    told: (window: Window) =>
      (window as FakeWindow).contents.sent
        .splice(0)
        .map(([channel, payload]) => ({ channel, ...(payload as Record<string, unknown>) })),
    async [Symbol.asyncDispose]() {
      shell.beforeQuit();
      for (const window of shell.windows.all()) window.close();
      await new Promise(setImmediate);
      flushFileWriters();
      rmSync(userData, { recursive: true });
    },
  };
}
