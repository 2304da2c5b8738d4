/**
 * A separate program, `npm run project`: windows in which people build their apps. The browser never starts it, and shares nothing with
 * it except the user's folder.
 */
import { join, resolve } from 'node:path';
import { createPlatform } from '../../main/app/platform.ts';
import { Quit } from '../../main/app/quit.ts';
import { sanitizeDownloadFilename } from '../../main/base/file-name.ts';
import { lastWords } from '../../main/base/last-words.ts';
import {
  appName,
  appRoot,
  downloadsPath,
  iconPath,
  isPackaged,
  logsPath,
  quibDir,
  userDataPath,
} from '../../main/base/paths.ts';
import { reaper } from '../../main/base/reaper.ts';
import { connectTelemetry, installErrorTelemetry } from '../../main/base/telemetry.ts';
import { flushMainLog, log, openMainLog } from '../../main/base/ulog.ts';
import { ProviderPages, PUBLISH_PARTITION } from '../../main/publish/provider-pages.ts';
import { takeInstance } from '../../platform/desktop/single-instance.ts';
import type { Contents, KeyPress, Platform, Sender } from '../../platform/index.ts';
import { readLocalHosts, resolverRules } from '../../shared/local-hosts.ts';
import { readSettings } from '../../shared/settings.ts';
import { WISH_CHANNEL, type WindowWish } from '../window-wire.ts';
import { ACTION_KEYS, makeClientCalls, secretsFile } from './client-calls.ts';
import { type IpcServer, startIpcServer } from './ipc-server.ts';
import { Offscreen } from './offscreen.ts';
import { Hopeless, type ProjectWindow, ProjectWindows } from './project-windows.ts';
import { PublishSecrets } from './secrets.ts';
import { readProjectSettings } from './settings.ts';
import { Sidecar } from './sidecar.ts';

/**
 * Reaches the window inside a `Hopeless`, so the user reads it with no offer to try again.
 */
const NO_SIDECAR = 'No sidecar is set. Name its first script: QUIB_SIDECAR=/path/to/server.js npm run project';
const EVENT = 'quibNative:event';
const LONGEST_QUIT_MS = 20_000;
/** Permissions that the client's and the providers' pages get without a prompt; all others are denied. */
const ALLOWED = new Set(['clipboard-sanitized-write', 'fullscreen', 'clipboard-read']);

/**
 * The exit handler is registered before `run` starts, so it also covers a failed start. Listeners
 * for `exit` can do only synchronous work, hence `killAllSync`.
 */
export async function start(): Promise<void> {
  process.on('exit', () => {
    reaper.killAllSync();
    flushMainLog();
  });
  try {
    await run();
  } catch (error) {
    // Anything can be thrown, not just an `Error`: the string "x" has neither field, so message
    // and stack both become "x".
    const { message = String(error), stack = message } = error as Error;
    await lastWords(`Failed to start: ${message}`, stack);
    process.exit(1);
  }
}

async function run(): Promise<void> {
  const { env } = process;
  const args = process.argv.slice(2);
  const settings = readSettings(env);
  const { sidecar: entry, providerHosts } = readProjectSettings(env);
  const userData = `${userDataPath()}-project`;
  // Arguments and working folder go along so that a program already running can open the window in
  // our place, through `lock.onLaunch` below. Without the lock we leave before touching the log or
  // the engine.
  const lock = await takeInstance(userData, { args, cwd: process.cwd() }, { patience: LONGEST_QUIT_MS });
  if (!lock) return console.log('[project] the running program opens a window');
  // Exit listeners run in the order of their registration, so child processes are killed before
  // the lock is released to the next start.
  process.on('exit', () => lock.release());
  openMainLog(logsPath());
  installErrorTelemetry();
  const { serviceOrigin } = settings;
  if (env.QUIB_SERVICE_ORIGIN) connectTelemetry({ serviceOrigin, readToken: async () => '' });

  const hosts = readLocalHosts(env.QUIB_LOCAL_HOSTS);
  // Kept as a promise so that quitting while the engine still starts waits for it and then
  // disposes of it.
  let engine: Promise<Platform> | null = null;
  const quit = new Quit({
    reaper,
    refuseLaunches: () => lock.refuseLaunches(),
    disposeEngine: async () => (await engine)?.dispose(),
    makeRoom: () => {},
    exit: (code) => process.exit(code),
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void quit.onSignal());
  // The debugging port needs both QUIB_REMOTE_CONTROL=1 and a program that is not packaged.
  engine = createPlatform({
    userData,
    dist: join(appRoot(), 'dist/project'),
    headless: args.includes('--headless'),
    program: env.QUIB_CHROMIUM || undefined,
    hostRules: [...resolverRules(hosts), 'MAP *.invalid ~NOTFOUND'],
    trustedKeys: hosts.map(({ spki }) => spki).filter(Boolean),
    switches: env.QUIB_REMOTE_CONTROL === '1' && !isPackaged() ? ['--remote-debugging-port=0'] : [],
    shortcuts: false,
    opensWindow: true,
    settings,
    name: appName(),
    icon: iconPath(),
    launcher: { program: process.execPath, args: [join(appRoot(), 'dist/project/app/start.cjs')] },
  });
  const platform = await engine;

  const folder = quibDir();
  const secrets = new PublishSecrets(secretsFile(folder), platform.secrets);
  const offscreen = new Offscreen(platform.openUnseen);
  const session = platform.sessions.of(PUBLISH_PARTITION);
  for (const one of [session, platform.sessions.default]) {
    one.onPermissionRequest(({ permission }) => ALLOWED.has(permission));
    // A check answers "ask" for what is not listed; a request that follows is still denied by the
    // handler above.
    one.onPermissionCheck((permission) => (ALLOWED.has(permission) ? 'allow' : 'ask'));
    one.onDownload((item) => {
      item.savePath = join(downloadsPath(), sanitizeDownloadFilename(item.suggestedName));
    });
  }

  // The client's current port, shared by everything below that sends to the client or judges a
  // sender. It is read at each use, since a restart changes it; only `trust` may set it.
  let port = 0;
  const tell = ({ page }: ProjectWindow, event: string, data: unknown) =>
    page?.sendToOrigin(`http://localhost:${port}`, EVENT, { event, data });
  let forget = () => {};
  /** We trust pages on this port for as long as the sidecar serves them there; 0: it serves none. */
  const trust = (next: number) => {
    // Each window that connects calls this with the same port, and the script must not be added
    // again. A restart from 5000 to 5001 passes through 0: the script for 5000 is removed first,
    // then one for 5001 is added.
    if (next === port) return;
    forget();
    forget = () => {};
    port = next;
    if (next === 0) return;
    forget = platform.sessions.default.addScript('project-client', [], {
      world: 'page',
      match: [`http://localhost:${port}/*`],
    });
  };

  // These callbacks use constants declared further down, such as `sidecar` and `followKeys`. They
  // work because no window opens before the end of `run`.
  const windows = new ProjectWindows({
    platform,
    settings,
    folder,
    tell,
    // The port is trusted before it is returned, so the script is in place when the window loads
    // the client's address.
    async sidecar() {
      const next = await (await sidecar()).ensure();
      trust(next);
      return next;
    },
    clientCame: (one, page) => followKeys(one, page),
    isQuitting: () => quit.quitting,
    allClosed() {
      void stopSidecar();
      void quit.request();
    },
  });

  /** Sidecar and IPC server run from the first window that needs them until the last one closes. */
  let behind: Promise<{ ipc: IpcServer; sidecar: Sidecar }> | null = null;
  // The promise is stored before anything is awaited, so windows that connect at the same time
  // share one IPC server and one sidecar.
  const sidecar = async () => {
    if (!entry) throw new Hopeless(NO_SIDECAR);
    behind ??= startIpcServer({
      secrets,
      offscreen,
      capture: () => windows.front()?.page?.capture({ format: 'png' }) ?? null,
      pages() {
        const all = platform.contents.all();
        return { all, providers: all.filter(isProviders) };
      },
    }).then((ipc) => ({
      ipc,
      sidecar: new Sidecar({
        entry: resolve(entry),
        ipc,
        isLocal: args.includes('--local'),
        isEnding: () => quit.quitting,
        tell(progress) {
          windows.progress(progress);
          for (const one of windows.all()) tell(one, 'startup-progress', progress);
        },
        // Another sidecar may already serve on a new port when an old one's exit is reported; only
        // the exit of the current one ends the trust.
        gone: (left) => left === port && trust(0),
        cameBack(next) {
          trust(next);
          windows.moveTo(next);
        },
        gaveUp: (problem) => windows.lostSidecar(problem),
        signedIn: () => windows.front()?.window.show(),
      }),
    }));
    return (await behind).sidecar;
  };
  // Waits for a pair that is still starting, so that it is stopped too. Clearing `behind` lets a
  // later window start a new pair.
  const stopSidecar = async () => {
    const last = await behind;
    behind = null;
    last?.ipc.close();
    await Promise.all([last?.sidecar.stop(), offscreen.end()]);
  };
  // The host must match exactly: a subdomain of a listed host does not count, nor does a listed
  // host over http or in the client's session. An address that can't be parsed has no protocol and
  // fails as well.
  const isProviders = ({ url, session: own }: Contents) => {
    const { protocol, hostname = '' } = URL.parse(url) ?? {};
    return own === session && protocol === 'https:' && providerHosts.includes(hostname);
  };

  const calls = makeClientCalls({
    platform,
    settings,
    windows,
    secrets,
    tell,
    providers: {
      session,
      pages: new ProviderPages({ contents: platform.contents, session, attach: () => {}, allow: () => {} }),
    },
    sidecarPort: () => port,
    isTest: !isPackaged() && env.VANTLE_TEST_PUBLISH === '1',
  });
  const followKeys = (one: ProjectWindow, page: Contents) =>
    page.on('input', ({ type, key }) => {
      // A key held down repeats its event, but acts only once.
      const action = type === 'keyDown' && key && !key.repeat ? ACTION_KEYS[nameOf(key)] : undefined;
      if (action) void Promise.resolve(calls['menu-action-invoke']!(one, { id: action })).catch(console.warn);
    });
  // Refuses frames embedded in the client, and pages of the same origin that are not the current
  // page of a project window.
  const isClient = ({ contents, frame }: Sender) =>
    frame.top && frame.origin === `http://localhost:${port}` && windows.ofPage(contents) !== undefined;
  platform.channels.handle('quibNative:invoke', { pages: isClient }, ({ contents }, request) => {
    // `Object` turns null or undefined into an empty object, so a malformed request ends in the
    // error below instead of failing here.
    const { channel, payload } = Object(request) as { channel?: unknown; payload?: unknown };
    // Looks only at own members, or a channel named "toString" would find an inherited function.
    const call = typeof channel === 'string' && Object.hasOwn(calls, channel) ? calls[channel] : undefined;
    if (!call) throw new Error(`NativeUnavailable: ${channel}`);
    return call(windows.ofPage(contents)!, Object(payload) as Record<string, unknown>);
  });
  platform.channels.listen(WISH_CHANNEL, 'chrome', ({ contents }, wish) => {
    const one = windows.ofWindow(contents.window);
    if (one) windows.wished(one, wish as WindowWish);
  });

  quit.onBeforeQuit(() => {
    // `all` returns a new array, so windows that leave the map as they close don't disturb the
    // loop.
    for (const { window } of windows.all()) window.close();
  });
  quit.onWillQuit(() => void stopSidecar());
  platform.engine.on('lost', ({ reason }) => void lastWords(reason).then(() => quit.exitNow(1)));
  // A relative path is resolved against the folder of the launch that named it, not against ours.
  lock.onLaunch((launch) => void windows.open(paramsOf(launch.args, launch.cwd)));
  log('[project] opens its first window');
  windows.open(paramsOf(args, process.cwd()));
}

/** A folder on the command line is the project to open first. */
function paramsOf(args: readonly string[], cwd: string) {
  // The first argument without a leading dash counts: `--local app` started in /home/me opens
  // /home/me/app.
  const path = args.find((one) => !one.startsWith('-'));
  return path === undefined ? {} : { initialUrlParams: { openProject: resolve(cwd, path) } };
}

/**
 * The modifiers have a fixed order, which the keys of `ACTION_KEYS` must follow. Ctrl, Shift and
 * "K" give "ctrl+shift+k"; lower case is needed because Shift changes the letter.
 */
const nameOf = ({ key, control, shift, alt, meta }: KeyPress): string =>
  `${control ? 'ctrl+' : ''}${alt ? 'alt+' : ''}${meta ? 'meta+' : ''}${shift ? 'shift+' : ''}${key.toLowerCase()}`;
