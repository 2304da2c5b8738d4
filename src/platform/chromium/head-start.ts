/**
 * Starts the engine before most of our own code is even loaded, since it takes longer to come up than we do. Imports as little
 * as it can for the same reason.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { APP_HOST, type AppServer, startAppServer } from './app-server.ts';
import { type Connection, NoSuchApp } from './connection.ts';
import { type EngineProcess, lastStart } from './early-engine.ts';
import { type Engine, startEngine } from './engine.ts';
import type { EngineOptions } from './engine-command.ts';
import { LANE_RULE, type LaneServer, startLaneServer } from './lane-server.ts';
import { APP_PERMISSIONS, FREE_PERMISSIONS } from './permissions.ts';

export type HeadStartOptions = {
  /** The folder whose subfolder "engine" is the engine's profile. */
  userData: string;
  /** Where the build put the chrome page, "bridge-script.js", and the page scripts. */
  dist: string;
  headless?: boolean;
  /** "MAP name address:port" rules, for test sites and the local service. */
  hostRules?: string[];
  /** Base64 SHA-256 of public keys whose certificates are trusted without an authority: the local service's own. */
  trustedKeys?: string[];
  switches?: string[];
  program?: string;
  /** A shell window is needed first, so the engine opens one as soon as it can. */
  opensWindow?: boolean;
};

export type HeadStart = {
  server: AppServer;
  lanes: LaneServer;
  options: EngineOptions;
  engine: Promise<Engine>;
  /** Whether the engine could open the window requested at startup. */
  readonly window: Promise<boolean> | null;
};

export const SHELL_PAGE = 'chrome.html';
/** The user has already chosen the tab in our own picker. */
const SHARE_SWITCH = '--auto-accept-this-tab-capture';
const APPS_MS = 10_000;
/** On Wayland, programs can't restore a minimized window, take the focus later, or find out where their windows are. */
export const CAN_BRING_OUT = !process.env.WAYLAND_DISPLAY;

/** `early`: the engine that was started before us. */
export async function startAhead(given: HeadStartOptions, early: EngineProcess | null = null): Promise<HeadStart> {
  const {
    userData,
    dist,
    headless = false,
    hostRules = [],
    trustedKeys = [],
    switches = [],
    program,
    opensWindow = false,
  } = given;
  const profile = join(userData, 'engine');
  const last = lastStart(profile);
  const [server, lanes] = await Promise.all([
    startAppServer(join(dist, 'chrome'), portAfter(last, `MAP ${APP_HOST} 127.0.0.1:`)),
    startLaneServer(portAfter(last, LANE_RULE)),
  ]);
  const options: EngineOptions = {
    profile,
    headless,
    program,
    hostRules: [`MAP ${APP_HOST} 127.0.0.1:${server.port}`, ...hostRules],
    switches: [
      SHARE_SWITCH,
      `${LANE_RULE}${lanes.port}=public`,
      ...(trustedKeys.length ? [`--ignore-certificate-errors-spki-list=${trustedKeys.join(',')}`] : []),
      ...switches,
    ],
  };
  const origin = opensWindow ? knownOrigin(profile) : null;
  let window: HeadStart['window'] = null;
  const engine = startEngine(
    options,
    (connection) => {
      server.warmUp(SHELL_PAGE);
      if (!origin) return;
      prepareForPages(connection, origin);
      window = launchApp(connection, origin, SHELL_PAGE).then(
        () => true,
        () => false,
      );
    },
    early,
  );
  engine.catch(() => {}); // handled where the engine is taken over
  return {
    server,
    lanes,
    options,
    engine,
    get window() {
      return window;
    },
  };
}

/**
 * The port given to the engine last time. It must stay the same, or an engine that was started before us would look for us in the wrong
 * place.
 */
const portAfter = (lastStart: string, words: string): number =>
  Number(lastStart.split(words)[1]?.match(/^\d+/)?.[0] ?? 0);

/** The origin of the installed chrome page, for example "isolated-app://abc…"; null if the engine must be asked for it. */
export function knownOrigin(profile: string): string | null {
  try {
    return /^isolated-app:\/\/[a-z2-7]{56}$/.exec(readFileSync(originNote(profile), 'utf8'))?.[0] ?? null;
  } catch {
    return null;
  }
}

export const originNote = (profile: string): string => join(profile, 'vantle-app');

/** Pauses new pages before their first script until they have been set up. */
export function prepareForPages(connection: Connection, origin: string): void {
  // Excludes workers, which would otherwise all wait for us. A new window of ours is reported as a "page", or on a busy machine already as
  // an "app".
  void connection.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }, { type: 'app' }, { type: 'other' }, { type: 'webview' }],
  });
  for (const name of APP_PERMISSIONS)
    void connection.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin });
  for (const name of FREE_PERMISSIONS)
    void connection.send('Browser.setPermission', { permission: { name }, setting: 'granted' });
}

/**
 * Right after it starts, the engine has not loaded its apps yet and reports that an address belongs to none. The app's own start page needs
 * no address, and the engine opens it as soon as it can.
 */
export async function launchApp(connection: Connection, origin: string, path: string): Promise<void> {
  const manifestId = `${origin}/`;
  if (path === SHELL_PAGE) return void (await connection.send('PWA.launch', { manifestId }));
  const until = Date.now() + APPS_MS;
  while (true) {
    try {
      await connection.send('PWA.getOsAppState', { manifestId }).catch(() => {}); // the engine answers once its apps are loaded
      await connection.send('PWA.launch', { manifestId, url: `${origin}/${path}` });
      return;
    } catch (error) {
      if (!(error instanceof NoSuchApp) || Date.now() > until) throw error;
      await delay(30);
    }
  }
}
