/** One run of the system's Chromium: finds it, starts it over a pipe, and ends it with all its processes. */
import { type ChildProcess, spawn } from 'node:child_process';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmdirSync,
  rmSync,
  statfsSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { homedir, hostname } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { EngineError } from '../errors.ts';
import { Connection } from './connection.ts';
import versions from './versions.json' with { type: 'json' };

/** An engine that is asked to end writes what it still holds back, which takes a busy machine seconds; one that hangs is killed then. */
const LEAVING_MS = 8000;

export type EngineOptions = {
  /** Folder of the engine's own profile. */
  profile: string;
  headless: boolean;
  /** "MAP name address:port" rules, for test sites and the local service. */
  hostRules: string[];
  switches: string[];
  /** Path of the program; found by itself when absent. */
  program?: string;
};

export type Engine = {
  connection: Connection;
  version: string;
  pid: number;
  /** Settles when the process has ended, with a short reason. */
  ended: Promise<string>;
  stop(): Promise<void>;
};

const THEME_FILE = 'Last Theme';

/** `started` may already talk to it: what is said before it is up waits in the pipe. */
export async function startEngine(
  options: EngineOptions,
  started: (connection: Connection) => void = () => {},
): Promise<Engine> {
  const program = options.program ?? findProgram();
  if (!options.headless && process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
    throw new EngineError('There is no display to open a window on.');
  }
  await waitForProfile(options.profile);
  writePreferences(options.profile);
  keepNoAddresses(options.profile);

  const child = spawn(program, switchesFor(options), {
    stdio: [
      'ignore',
      process.env.QUIB_DEBUG?.includes('engine') ? 'inherit' : 'ignore',
      process.env.QUIB_DEBUG?.includes('engine') ? 'inherit' : 'ignore',
      'pipe',
      'pipe',
    ],
    env: { ...environmentFor(options.profile), ...withoutProxy(options.hostRules) },
  });
  const connection = new Connection(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const ended = new Promise<string>((resolve) => {
    child.once('error', (error) => resolve(error.message));
    child.once('exit', (code, signal) => resolve(signal ? `signal ${signal}` : `exit code ${code}`));
  });
  void ended.then((reason) => {
    connection.close(`the engine ended (${reason})`);
    clearRemains(options.profile);
  });
  const greeting = connection.send('Browser.getVersion');
  started(connection);

  let product: string;
  try {
    product = (await greeting).product;
  } catch {
    throw new EngineError(`Chromium at ${program} ended right after its start (${await ended}).`);
  }
  const version = product.split('/')[1] ?? '';
  if (Number.parseInt(version, 10) < versions.oldest) {
    await stop(child, connection, ended);
    throw new EngineError(`Chromium ${version} is too old: version ${versions.oldest} or newer is needed.`);
  }
  return { connection, version, pid: child.pid ?? 0, ended, stop: () => stop(child, connection, ended) };
}

function switchesFor({ profile, headless, hostRules, switches }: EngineOptions): string[] {
  const features = [
    'IsolatedWebApps',
    'IsolatedWebAppDevMode', // the chrome page is an installed app
    'ControlledFrame', // tabs are embedded pages in it
    'UnframedIwa', // its windows have no title bar of the engine's
    'GlobalPrivacyControl',
    'GlobalPrivacyControlForce', // every request says "Sec-GPC: 1"
  ];
  const off = [
    'HardwareMediaKeyHandling',
    'GlobalMediaControls', // media keys and controls are ours
    'MediaRouter', // looks for devices in the network
    'NetworkTimeServiceQuerying', // asks its maker for the time, for a warning of its own that nobody sees here
    'SpareRendererForSitePerProcess', // a process kept ready, which no page in a partition of its own can take
  ];
  return [
    '--remote-debugging-pipe', // the only way to talk to it, closed to other programs
    '--no-startup-window', // windows open when we say so, and it lives on without any
    `--user-data-dir=${profile}`,
    `--enable-features=${features.join(',')}`,
    `--disable-features=${off.join(',')}`,
    `--host-resolver-rules=${hostRules.join(',')}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--noerrdialogs', // no questions of its own
    '--disable-sync',
    '--disable-domain-reliability',
    '--disable-pings', // no traffic for accounts and statistics
    '--gaia-url=http://localhost:1', // else it asks its maker again and again who is signed in to the engine itself
    '--disable-blink-features=AutomationControlled', // the pipe would make pages take the user for a robot, and refuse to sign them in
    '--enable-gpu-rasterization',
    '--allow-pre-commit-input', // else a new document swallows keys until it is painted, for half a second, the browser's shortcuts too
    // Its windows are seen before the page in them. Pages are told of the theme one by one.
    ...(lastTheme(profile) === 'dark' ? ['--force-dark-mode'] : []),
    ...(sharedMemoryIsSmall() ? ['--disable-dev-shm-usage'] : []), // containers; it would crash there
    // Runs that nobody watches fetch nothing either; for people it brings lists of bad certificates and translation models.
    ...(headless
      ? [
          '--headless=new',
          '--screen-info={1920x1080}', // else no window would fit on it
          '--disable-background-networking',
          '--disable-component-update',
        ]
      : []),
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []), // root cannot have the sandbox; the second hides the warning bar
    ...switches,
  ];
}

/** The engine starts before anybody has asked the desktop for its theme, so the last one counts. */
export function rememberTheme(profile: string, theme: string): void {
  if (lastTheme(profile) === theme) return;
  try {
    writeFileSync(join(profile, THEME_FILE), theme);
  } catch {
    /* a full disk: the next start flashes */
  }
}

function lastTheme(profile: string): string {
  try {
    return readFileSync(join(profile, THEME_FILE), 'utf8');
  } catch {
    return 'light'; // the first start
  }
}

/** Settings of the engine that no switch offers. It keeps them in a file that it reads at its start. */
function writePreferences(profile: string): void {
  const file = join(profile, 'Default/Preferences');
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  let known: Record<string, unknown> = {};
  try {
    known = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    /* a new profile, or one the engine would not read either */
  }
  const wanted = {
    ...known,
    enable_do_not_track: true, // every request says "DNT: 1"
    credentials_enable_service: false, // passwords are ours
    incognito: { mode_availability: 1 }, // so are private windows
    // Else it asks its maker's server at each certificate it refuses, and its page with the reason waits for the answer.
    alternate_error_pages: { enabled: false },
    // Stricter settings hide the machine from itself, and a shared screen comes from the window next door. Pages that may not
    // use the camera get made-up names in place of local addresses all the same.
    webrtc: { ip_handling_policy: 'default' },
    // Some systems' engines refuse cookies to frames of other sites, and embedded pages cannot ask for them: signing in through
    // such a frame would fail without a word.
    profile: { ...(known.profile as object), cookie_controls_mode: 0 },
  };
  if (isDeepStrictEqual(wanted, known)) return; // a start on a full disk needs no room for it
  writeFileSync(`${file}.new`, JSON.stringify(wanted), { mode: 0o600 });
  renameSync(`${file}.new`, file); // all that the engine remembers is in it: never half written
}

/**
 * The engine keeps the icons of visited pages and all downloads with their addresses in its profile, those of private windows
 * too. We have our own lists, so it finds a folder where it wants to put each file.
 */
function keepNoAddresses(profile: string): void {
  for (const name of ['Favicons', 'History']) {
    const place = join(profile, 'Default', name);
    if (lstatSync(place, { throwIfNoEntry: false })?.isDirectory()) continue;
    // The last one holds what the others have had; without it no download would begin, so the engine may make it anew.
    for (const old of [place, `${place}-journal`, join(profile, 'Default/shared_proto_db')])
      rmSync(old, { recursive: true, force: true });
    mkdirSync(join(place, 'not used'), { recursive: true });
  }
}

/**
 * The engine floats its own window buttons over the page unless the desktop's button layout is empty. It is told so alone,
 * through a configuration folder whose other entries are links to the user's.
 */
function environmentFor(profile: string): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return process.env;
  const own = join(profile, 'desktop-config');
  const users = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  mkdirSync(own, { recursive: true });
  linkEntries(users, own, ['gtk-3.0', 'gtk-4.0']);
  for (const toolkit of ['gtk-3.0', 'gtk-4.0']) {
    mkdirSync(join(own, toolkit), { recursive: true });
    linkEntries(join(users, toolkit), join(own, toolkit), ['settings.ini']);
    const file = join(own, toolkit, 'settings.ini');
    if (!statSync(file, { throwIfNoEntry: false })?.size) writeFileSync(file, '[Settings]\ngtk-decoration-layout=:\n');
  }
  return {
    // A new window has the colour of the desktop's toolkit until its page is drawn.
    ...(lastTheme(profile) === 'dark' && { GTK_THEME: 'Adwaita:dark' }),
    ...process.env,
    XDG_CONFIG_HOME: own,
    PATH: `${withoutDesktopTools(profile)}${delimiter}${process.env.PATH ?? ''}`,
  };
}

/** The engine follows the system's proxy, which knows nothing of names that are served on this machine. */
function withoutProxy(hostRules: string[]): NodeJS.ProcessEnv {
  const names = hostRules.flatMap((rule) => /^MAP (\S+):\d+ /.exec(rule)?.[1] ?? []);
  return { no_proxy: [process.env.no_proxy ?? process.env.NO_PROXY, ...new Set(names)].filter(Boolean).join(',') };
}

/** With these the engine would enter the chrome page in the desktop's menu as an app of its own, which also takes seconds. */
function withoutDesktopTools(profile: string): string {
  const folder = join(profile, 'no-tools');
  mkdirSync(folder, { recursive: true });
  for (const name of ['xdg-desktop-menu', 'xdg-icon-resource']) {
    if (!lstatSync(join(folder, name), { throwIfNoEntry: false })) symlinkSync('/bin/true', join(folder, name));
  }
  return folder;
}

function linkEntries(from: string, to: string, except: string[]): void {
  if (!existsSync(from)) return;
  for (const name of readdirSync(from)) {
    if (except.includes(name) || lstatSync(join(to, name), { throwIfNoEntry: false })) continue;
    symlinkSync(join(from, name), join(to, name));
  }
}

/** The system's wrapper script costs 30 ms and adds switches of its own, so the program behind it is preferred. */
function findProgram(): string {
  const places = [
    '/usr/lib/chromium/chromium',
    '/usr/lib64/chromium-browser/chromium-browser',
    '/usr/lib/chromium-browser/chromium-browser',
  ];
  for (const folder of (process.env.PATH ?? '').split(delimiter))
    for (const name of ['chromium', 'chromium-browser']) places.push(join(folder, name));
  if (process.platform === 'darwin') places.push('/Applications/Chromium.app/Contents/MacOS/Chromium');
  const found = places.find((path) => existsSync(path));
  if (!found)
    throw new EngineError('Chromium is not installed; on Debian and Ubuntu "apt-get install chromium" installs it.');
  return found;
}

/**
 * A second engine on one profile would hand its work to the first and leave, so the lock is looked at before. The engine of a
 * main process that was killed needs a moment to notice and to end.
 */
async function waitForProfile(profile: string): Promise<void> {
  const until = Date.now() + LEAVING_MS;
  for (let holder = holderOf(profile); holder !== null; holder = holderOf(profile)) {
    if (Date.now() > until)
      throw new EngineError(`The profile in ${profile} is in use by another running browser (process ${holder}).`);
    await delay(20);
  }
  clearRemains(profile);
}

/** An engine that was killed leaves a folder with a socket among the system's temporary files; a link in the profile leads there. */
function clearRemains(profile: string): void {
  if (holderOf(profile) !== null) return;
  try {
    const folder = dirname(readlinkSync(join(profile, 'SingletonSocket')));
    for (const name of ['SingletonCookie', 'SingletonSocket']) rmSync(join(folder, name), { force: true });
    rmdirSync(folder);
  } catch {
    /* it ended in order, or the folder went with a restart of the system */
  }
}

/** The process that uses the profile, or null. A lock that a crash left is taken over by the engine itself. */
function holderOf(profile: string): number | null {
  let lock: string;
  try {
    lock = readlinkSync(join(profile, 'SingletonLock')); // "host-pid"
  } catch {
    return null;
  }
  const end = lock.lastIndexOf('-');
  const pid = Number(lock.slice(end + 1));
  return lock.slice(0, end) === hostname() && pid > 0 && !isRunning(pid) ? null : pid;
}

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

function sharedMemoryIsSmall(): boolean {
  try {
    const { bavail, bsize } = statfsSync('/dev/shm');
    return bavail * bsize < 4e9;
  } catch {
    return false;
  }
}

async function stop(child: ChildProcess, connection: Connection, ended: Promise<string>): Promise<void> {
  void connection.send('Browser.close');
  const forced = setTimeout(() => child.kill('SIGKILL'), LEAVING_MS);
  await ended;
  clearTimeout(forced);
}
