/**
 * From the start of the process to a running engine. Everything that takes time runs in parallel: the engine needs four times as long to
 * start as this process, and in the meantime, everything that will use it is loaded.
 */
import { mkdtempSync, rmSync, statfsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { takeEarlyEngine } from '../../platform/chromium/early-engine.ts';
import { CAN_BRING_OUT, type HeadStartOptions, startAhead } from '../../platform/chromium/head-start.ts';
import { removeCaches } from '../../platform/chromium/partition-files.ts';
import { NO_BUS, silentBuses } from '../../platform/desktop/bus-address.ts';
import { FolderUnusable, ProfileInUse, takeInstance } from '../../platform/desktop/single-instance.ts';
import { EngineError } from '../../platform/errors.ts';
import type { Platform } from '../../platform/index.ts';
import { type LocalHost, readLocalHosts, resolverRules } from '../../shared/local-hosts.ts';
import { readSettings, type Settings } from '../../shared/settings.ts';
import { httpCacheSettingsFile, diskCacheSizeSwitchValue, readMaxHttpCacheMb } from '../base/http-cache.ts';
import { isBackgroundLaunch } from './launch-targets.ts';
import {
  appName,
  appRoot,
  appVersion,
  iconPath,
  isPackaged,
  isReplaced,
  launcher,
  logsPath,
  quibDir,
  START_OVER,
  userDataPath,
} from '../base/paths.ts';
import { Quit } from './quit.ts';
import { reaper } from '../base/reaper.ts';
import { installErrorTelemetry } from '../base/telemetry.ts';
import { isSignedIn } from './signed-in-note.ts';
import { flushMainLog, openMainLog } from '../base/ulog.ts';

/** The local service's interface. The main process may not import its types. */
type LocalService = { host: LocalHost; signIn(name: string): string; forget(userId: string): Promise<void> };

/** Covers the children's grace period and the engine's shutdown; a launch during a quit waits for it. */
const LONGEST_QUIT_MS = 20_000;
const LEAST_ROOM = 128 * 1024;

export async function start(): Promise<void> {
  process.on('exit', () => {
    reaper.killAllSync();
    flushMainLog();
  });
  try {
    await run();
  } catch (error) {
    await refuse(error);
  }
}

async function run(): Promise<void> {
  const early = takeEarlyEngine();
  const args = process.argv.slice(2);
  const env = { ...process.env };
  const settings = configured(() => readSettings(env));
  const silent = process.platform === 'linux' ? silentBuses(env) : [];
  const headless = args.includes('--headless');
  const userData = headless && !env.QUIB_USER_DATA ? temporaryUserData() : userDataPath();

  const lock = await takeInstance(userData, { args, cwd: process.cwd() }, { patience: LONGEST_QUIT_MS });
  if (!lock) {
    early?.kill();
    console.log('[launch] handed over to the running browser');
    return;
  }
  process.on('exit', () => lock.release());
  if (isReplaced()) {
    // The browser that this launch has waited for installed an update when it quit.
    early?.kill();
    process.exit(START_OVER);
  }
  const wasFull = makeRoom(userData);

  let engine: Promise<Platform> | null = null;
  const quit = new Quit({
    reaper,
    refuseLaunches: () => lock.refuseLaunches(),
    disposeEngine: async () => (await engine)?.dispose(),
    makeRoom: () => removeCaches(join(userData, 'engine')),
    exit: (code) => process.exit(code),
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void quit.onSignal());

  const { hosts, service } = await localHosts(settings, env, userData, headless);
  const background = isBackgroundLaunch(args);
  const options: HeadStartOptions = {
    userData,
    headless,
    program: env.QUIB_CHROMIUM || undefined,
    // Wherever possible, the window opens out of sight until it hears keys.
    opensWindow:
      !CAN_BRING_OUT && !background && (isSignedIn(userData) || (!isPackaged() && !!env.QUIB_TEST_AUTH_TOKEN)),
    dist: join(appRoot(), 'dist'),
    hostRules: [...resolverRules(hosts), 'MAP *.invalid ~NOTFOUND'], // our own names need no network lookup
    trustedKeys: hosts.map(({ spki }) => spki).filter(Boolean),
    switches: [
      `--disk-cache-size=${diskCacheSizeSwitchValue(readMaxHttpCacheMb(httpCacheSettingsFile(userData)))}`,
      ...(env.QUIB_DISABLE_GPU === '1' ? ['--disable-gpu'] : []),
      // Tests press keys and inspect pages over a port, in addition to our own pipe to the engine.
      ...(env.QUIB_REMOTE_CONTROL === '1' && !isPackaged() ? ['--remote-debugging-port=0'] : []),
    ],
  };
  const silentNames = await silent;
  for (const name of silentNames) process.env[name] = NO_BUS;
  const isFit = !wasFull && silentNames.length === 0; // the early engine started before either was known
  if (!isFit) early?.kill();
  const ahead = await startAhead(options, isFit ? early : null);
  installErrorTelemetry();
  openMainLog(logsPath());
  if (silentNames.length > 0)
    console.warn('[desktop] ignoring message buses that do not respond:', silentNames.join(', '));
  engine = import('./platform.ts').then(({ createPlatform }) =>
    createPlatform({
      ...options,
      ahead,
      settings,
      name: appName(),
      icon: iconPath(),
      launcher: launcher(),
    }),
  );
  engine.catch(() => {}); // awaited below
  (await import('../base/http.ts')).setLocalHosts(hosts);
  const { ready } = await import('./ready.ts');
  await ready({
    platform: await engine,
    settings,
    userData,
    env,
    args,
    lock,
    quit,
    version: appVersion(),
    packaged: isPackaged(),
    background,
    forgetPerson: service?.forget,
  });
}

/** The host names served on this machine: those from a test, and the local service unless another one is configured. */
async function localHosts(
  settings: Settings,
  env: NodeJS.ProcessEnv,
  userData: string,
  headless: boolean,
): Promise<{ hosts: LocalHost[]; service?: LocalService }> {
  const hosts = configured(() => readLocalHosts(env.QUIB_LOCAL_HOSTS));
  const name = new URL(settings.serviceOrigin).hostname;
  if (env.QUIB_SERVICE_ORIGIN || hosts.some((host) => host.name === name)) return { hosts };
  const { startService } = (await import(join(appRoot(), 'service/service.ts'))) as {
    startService(options: { name: string; file: string; releases: string }): Promise<LocalService>;
  };
  const service = await startService({
    name,
    file: join(userData, 'local-service.json'),
    releases: join(quibDir(), 'releases'),
  });
  // Unattended runs show the browser, not the sign-in page. An empty token shows the sign-in page.
  if (headless && env.QUIB_TEST_AUTH_TOKEN === undefined) env.QUIB_TEST_AUTH_TOKEN = service.signIn('Ada');
  return { hosts: [...hosts, service.host], service };
}

/** Frees disk space, because the engine starts without showing a window when there is too little. Returns true if there was too little. */
function makeRoom(userData: string): boolean {
  const isFull = () => {
    const { blocks, bavail, bsize } = statfsSync(userData);
    return blocks > 0 && bavail * bsize < LEAST_ROOM;
  };
  if (!isFull()) return false;
  removeCaches(join(userData, 'engine'));
  if (isFull()) throw FolderUnusable.full(userData);
  return true;
}

/** Headless runs are for inspecting the program, several at a time, and must not touch the user's own data. */
function temporaryUserData(): string {
  const folder = mkdtempSync(join(tmpdir(), 'quib-vantle-'));
  process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 3 }));
  return folder;
}

class Misconfigured extends Error {}

function configured<Value>(read: () => Value): Value {
  try {
    return read();
  } catch (error) {
    throw new Misconfigured((error as Error).message);
  }
}

/** One sentence if the user can fix the problem; the stack trace if only we can. */
async function refuse(error: unknown): Promise<void> {
  const { message = String(error), stack = message, syscall } = error as Partial<NodeJS.ErrnoException>;
  const known =
    error instanceof EngineError ||
    error instanceof ProfileInUse ||
    error instanceof FolderUnusable ||
    error instanceof Misconfigured ||
    syscall !== undefined;
  const { lastWords } = await import('../base/last-words.ts');
  await lastWords(`Failed to start: ${message}`, known ? message : stack);
  process.exit(1);
}
