/** What a window of the browser is told before its own page's first script. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { GUEST_NAME } from '../../shared/guest-wire.ts';
import { HOST_WORLD } from '../../shared/host-wire.ts';
import { toEngineAddress } from '../../shared/own-address.ts';
import type { ChromeBoot } from '../../shared/records.ts';
import type { Settings } from '../../shared/settings.ts';
import type { ShellWindowOptions } from '../window.ts';
import { rememberTheme } from './engine-command.ts';
import type { Guests } from './guests.ts';
import { SHELL_PAGE } from './head-start.ts';
import type { Page } from './page.ts';
import type { ScriptText } from './page-scripts.ts';
import type { RequestFilters } from './request-filters.ts';
import type { PartitionSessions } from './session.ts';
import type { Launch } from './windows.ts';

type Engine = {
  /** Where the build put "bridge-script.js". */
  dist: string;
  profile: string;
  settings: Settings;
  shortcuts: boolean;
  theme(): 'light' | 'dark';
  scriptText: ScriptText;
  sessions: PartitionSessions;
  guests: Guests;
  filters: RequestFilters;
};

export function prepareShell(
  { identity, session, maxLive, background, first }: ShellWindowOptions,
  frame: Page,
  { dist, profile, settings, shortcuts, theme, scriptText, sessions, guests, filters }: Engine,
): Launch {
  // Prepared while the engine starts, since the window's page waits for all its data.
  const source = inTopFrame(
    scriptText('shell-window', shortcuts),
    readFileSync(join(dist, 'bridge-script.js'), 'utf8'),
  );
  return {
    path: SHELL_PAGE,
    prepare(send) {
      const boot: ChromeBoot = {
        identity,
        settings,
        maxLive,
        os: process.platform,
        theme: theme(),
        first: first?.(),
        partition: sessions.of(session.partition).enginePartition,
      };
      rememberTheme(profile, theme());
      send('Page.enable');
      send('Emulation.setDefaultBackgroundColorOverride', { color: toColor(background()) }); // instead of a white flash
      const { url, tabId: back } = boot.first ?? {};
      const start = url && {
        url,
        src: toEngineAddress(url),
        token: GUEST_NAME + crypto.randomUUID(),
        partition: boot.partition,
      };
      // Announced here, because the engine shows the first page before anything in the window can say which element it belongs to.
      if (start) guests.announce(start.token, { owner: frame, page: null, wanted: start.url, room: guests.room, back });
      send('Page.addScriptToEvaluateOnNewDocument', {
        source: inTopFrame(
          `Object.defineProperty(globalThis, 'vantleBoot', { value: ${JSON.stringify(boot)} })`,
          ...filters.sources,
          start ? scriptText('first-page', start) : '',
        ),
      });
      send('Page.addScriptToEvaluateOnNewDocument', { worldName: HOST_WORLD, source });
    },
  };
}

/**
 * The engine puts a blank frame into each element that shows a page. None of our code needs to run there, and code inside a function that
 * is called later is not even compiled.
 */
const inTopFrame = (...scripts: string[]): string =>
  `if (top === globalThis) { const run = () => { ${scripts.join(';\n')}\n}; run(); }`; // a script may end with a comment

/** Converts "#rrggbb" to the engine's format. */
function toColor(text: string): { r: number; g: number; b: number } {
  const value = Number.parseInt(text.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 };
}
