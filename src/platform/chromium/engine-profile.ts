/** The engine's profile: who is using it, and what has to be in it before the engine starts. */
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
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { WINDOW_COLOR } from '../../shared/window-color.ts';
import { EngineError } from '../errors.ts';
import { placeModule } from './toolkit-module.ts';

/**
 * When asked to exit, the engine writes pending data, which takes seconds on a busy machine. After this time it is considered hung and
 * killed.
 */
export const LEAVING_MS = 8000;
/** A folder with the desktop settings for the engine, and tools that do nothing. */
export const DESKTOP_FOLDER = 'desktop-config';
/** In that folder: where the engine finds the desktop's settings under Wayland. */
export const WAYLAND_SETTINGS = 'vantle-dconf';
/** In that folder: what keeps the desktop from bringing the engine's window buttons back on X11. */
export const TOOLKIT_MODULE = 'vantle-buttons.so';
export const NO_TOOLS_FOLDER = 'no-tools';

/** The steps needed before the engine may start; empty if it has run before and nothing has changed. */
export function preparations(profile: string): (() => void)[] {
  return [...preferences(profile), ...harmlessTaskManager(profile), ...placesForAddresses(profile)];
}

/** Engine settings that have no switch. The engine reads them from a file at startup. */
function preferences(profile: string): (() => void)[] {
  const file = join(profile, 'Default/Preferences');
  const known = settingsIn(file);
  const languages = languagesOf(process.env);
  const wanted = {
    ...known,
    enable_do_not_track: true, // every request says "DNT: 1"
    credentials_enable_service: false, // passwords are ours
    incognito: { mode_availability: 1 }, // we handle private windows too
    // Otherwise the engine asks its vendor's server about each certificate that it rejects, and its error page waits for the answer.
    alternate_error_pages: { enabled: false },
    extensions: inside(known.extensions, { theme: inside((known.extensions as Known)?.theme, { system_theme: 1 }) }),
    // With stricter settings, two windows on this machine could not connect to each other, as screen sharing does. Pages without camera
    // access still get made-up names instead of local addresses.
    webrtc: { ip_handling_policy: 'default' },
    // Engines on some systems refuse cookies to frames of other sites, and embedded pages can't request them, so signing in through such a
    // frame would fail silently.
    profile: { ...(known.profile as object), cookie_controls_mode: 0 },
    ...(languages &&
      (known.intl as Known)?.selected_languages !== languages && {
        intl: inside(known.intl, { selected_languages: languages, accept_languages: languages }),
      }),
    ...withoutZoomedSites(known.partition as Known),
  };
  return change(file, known, wanted);
}

/**
 * The engine's own task manager, in the menu of the window's edge, lists the pages of all accounts. It can't end them, and shows no titles
 * unless someone brings that column back until the next start.
 */
function harmlessTaskManager(profile: string): (() => void)[] {
  const file = join(profile, 'Local State');
  const known = settingsIn(file);
  const columns = (known.task_manager as Known)?.column_visibility;
  const wanted = {
    end_process_enabled: false,
    column_visibility: inside(columns, { IDS_TASK_MANAGER_TASK_COLUMN: false }),
  };
  return change(file, known, { ...known, task_manager: inside(known.task_manager, wanted) });
}

function settingsIn(file: string): Record<string, unknown> {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return {}; // a new profile, or one the engine would not read either
  }
}

function change(file: string, known: object, wanted: object): (() => void)[] {
  if (isDeepStrictEqual(wanted, known)) return []; // so starting on a full disk needs no space for it
  return [
    () => {
      mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
      writeFileSync(`${file}.new`, JSON.stringify(wanted), { mode: 0o600 });
      renameSync(`${file}.new`, file); // holds all the engine remembers, so never leave it half-written
    },
  ];
}

/**
 * The languages in which pages should come: the desktop's; null if it names none. On its own, the engine keeps asking for the language of its
 * first start, and for English if its language pack was missing at that time.
 */
export function languagesOf({ LANGUAGE = '', LC_ALL, LC_MESSAGES, LANG }: NodeJS.ProcessEnv): string | null {
  const locale = LC_ALL || LC_MESSAGES || LANG || '';
  const tags = [...LANGUAGE.split(':'), locale].flatMap((name) => {
    const [, language, region] = /^([a-z]{2,3})(?:_([A-Z]{2}))?(?:[.@]|$)/.exec(name) ?? [];
    return language ? [...(region ? [`${language}-${region}`] : []), language] : [];
  });
  if (tags.length === 0 || !/^[a-z]/.test(locale)) return null;
  return [...new Set([...tags.filter((tag) => tag !== 'en'), 'en-US', 'en'])].join();
}

/** The partition of our own pages, as the engine writes it. */
const OWN_PAGES = 'x';

type Known = Record<string, unknown> | undefined;
const inside = (known: unknown, wanted: object) => ({ ...(known as object), ...wanted });

/** Earlier versions let the engine zoom the pages. It remembers the sites, and would still enlarge them. */
function withoutZoomedSites(partition: Known): object {
  const zoomed = Object.entries((partition?.per_host_zoom_levels ?? {}) as Record<string, object>);
  const kept = zoomed.filter(([name, sites]) => name === OWN_PAGES || Object.keys(sites).length === 0);
  return kept.length === zoomed.length
    ? {}
    : { partition: inside(partition, { per_host_zoom_levels: Object.fromEntries(kept) }) };
}

/**
 * The engine's profile stores the icons of visited pages, all downloads with their addresses, and the titles of closed windows, even from
 * private windows. We have our own lists, so we put a folder in place of each file, and a file in place of the folder.
 */
function placesForAddresses(profile: string): (() => void)[] {
  const at = (name: string) => join(profile, 'Default', name);
  const kindOf = (place: string) => lstatSync(place, { throwIfNoEntry: false });
  const titles = at('Sessions');
  const withoutTitles = () => {
    rmSync(titles, { recursive: true, force: true });
    mkdirSync(dirname(titles), { recursive: true, mode: 0o700 });
    writeFileSync(titles, '');
  };
  return [
    ...(kindOf(titles)?.isFile() ? [] : [withoutTitles]),
    ...['Favicons', 'History']
      .map(at)
      .filter((place) => !kindOf(place)?.isDirectory())
      .map((place) => () => {
        // The last of these contains everything the others did. No download would start without it, so the engine may create it again.
        for (const old of [place, `${place}-journal`, at('shared_proto_db')])
          rmSync(old, { recursive: true, force: true });
        mkdirSync(join(place, 'not used'), { recursive: true });
      }),
  ];
}

/**
 * The engine floats its own window buttons over the page unless the desktop's button layout is empty. We make it look empty to the engine
 * alone, through a configuration folder whose other entries are links to the user's.
 */
export function linkDesktop(profile: string, theme: string): void {
  if (process.platform !== 'linux') return;
  const own = join(profile, DESKTOP_FOLDER);
  const users = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  mkdirSync(own, { recursive: true });
  // Without input methods, the engine has made an empty folder for them, and would never find those that the user installs later.
  const inputMethods = join(own, 'ibus');
  if (lstatSync(inputMethods, { throwIfNoEntry: false })?.isDirectory()) rmSync(inputMethods, { recursive: true });
  linkEntries(users, own, ['gtk-3.0', 'gtk-4.0']);
  for (const toolkit of ['gtk-3.0', 'gtk-4.0']) {
    mkdirSync(join(own, toolkit), { recursive: true });
    linkEntries(join(users, toolkit), join(own, toolkit), ['settings.ini', 'gtk.css']);
    const file = join(own, toolkit, 'settings.ini');
    if (!statSync(file, { throwIfNoEntry: false })?.size) writeFileSync(file, '[Settings]\ngtk-decoration-layout=:\n');
    colorWindows(join(own, toolkit, 'gtk.css'), theme);
  }
  settleWayland(own);
  placeModule(join(own, TOOLKIT_MODULE));
  // With these tools, the engine would add the chrome page to the desktop's menu as a separate app, which also takes seconds.
  withoutTools(join(profile, NO_TOOLS_FOLDER), ['xdg-desktop-menu', 'xdg-icon-resource']);
}

/**
 * Under Wayland, the toolkit ignores its settings file and asks the desktop, so our settings come before the user's there. A right click on
 * the window's edge does nothing then: the engine's own menu leads to its task manager, which lists the pages of all accounts.
 */
function settleWayland(folder: string): void {
  const profile = join(folder, WAYLAND_SETTINGS);
  const name = process.env.DCONF_PROFILE || 'user';
  const users = name.startsWith('/') ? name : join('/etc/dconf/profile', name);
  const sources = existsSync(users) ? readFileSync(users, 'utf8') : 'user-db:user\n';
  const wanted = `file-db:${profile}.db\n${sources}`;
  if (existsSync(profile) && readFileSync(profile, 'utf8') === wanted) return; // the disk may be full
  writeFileSync(`${profile}.db`, EDGE_SETTINGS);
  writeFileSync(profile, wanted);
}

/**
 * Written by "dconf compile" from this text. A window can't be lowered under Wayland, so nothing happens.
 *
 *     [org/gnome/desktop/wm/preferences]
 *     button-layout=':'
 *     action-right-click-titlebar='lower'
 */
const EDGE_SETTINGS = Buffer.from(
  'R1ZhcmlhbnQAAAAAAAAAABgAAAAAAQAAAAAAKAgAAAAAAAAAAQAAAAIAAAACAAAAAwAAAAYAAAAIAAAACAAAALC3JDACAAAAAAEA' +
    'AAYATAAIAQAADAEAALmI/doAAAAADAEAAAgATAAUAQAAGAEAAEtQkAsEAAAAGAEAAAQATAAcAQAAIAEAANSYqU4GAAAAIAEAAA0A' +
    'dgAwAQAANAEAANS1AgD/////NAEAAAEATAA4AQAAPAEAAIwC2KABAAAAPAEAAAMATABAAQAARAEAAC2uZQsFAAAARAEAAAwATABQ' +
    'AQAAWAEAAE01zMEGAAAAWAEAABsAdgB4AQAAgAEAAGdub21lLwAAAQAAAGRlc2t0b3AvBQAAAG9yZy8AAAAAYnV0dG9uLWxheW91' +
    'dAAAADoAAHMvAAAAAgAAAHdtLwAGAAAAcHJlZmVyZW5jZXMvBwAAAAMAAABhY3Rpb24tcmlnaHQtY2xpY2stdGl0bGViYXIAAAAA' +
    'AGxvd2VyAABz',
  'base64',
);

/**
 * A new window has the color of the desktop's toolkit until its page is drawn; on the first start, that is the desktop's own color.
 * Tooltips, including those of pages, and the selection in a file chooser keep their colors because their text is white. The desktop itself
 * may be dark while we are light.
 */
function colorWindows(file: string, theme: string): void {
  if (theme !== 'light' && theme !== 'dark') return;
  const content = '.view:not(:selected), entry, textview, text';
  const ink = theme === 'dark' ? 'white' : 'black';
  const style = `.background:not(tooltip), ${content} { background: ${WINDOW_COLOR[theme]}; }\n${content} { color: ${ink}; }\n`;
  if (lstatSync(file, { throwIfNoEntry: false })?.isFile() && readFileSync(file, 'utf8') === style) return;
  writeFileSync(`${file}.new`, style);
  renameSync(`${file}.new`, file); // it may be a link to the user's own file
}

/** If this folder comes first in the engine's path, it calls programs that do nothing. */
export function withoutTools(folder: string, names: string[]): void {
  mkdirSync(folder, { recursive: true });
  for (const name of names) {
    if (!lstatSync(join(folder, name), { throwIfNoEntry: false })) symlinkSync('/bin/true', join(folder, name));
  }
}

function linkEntries(from: string, to: string, except: string[]): void {
  if (!existsSync(from)) return;
  for (const name of readdirSync(from)) {
    if (except.includes(name) || lstatSync(join(to, name), { throwIfNoEntry: false })) continue;
    symlinkSync(join(from, name), join(to, name));
  }
}

/**
 * A second engine on the same profile would hand its work to the first and exit, so we check the lock first. If its main process was
 * killed, an engine needs a moment to notice and exit.
 */
export async function waitForProfile(profile: string): Promise<void> {
  const until = Date.now() + LEAVING_MS;
  for (let holder = holderOf(profile); holder !== null; holder = holderOf(profile)) {
    if (Date.now() > until)
      throw new EngineError(`The profile in ${profile} is in use by another running browser (process ${holder}).`);
    await delay(20);
  }
  clearRemains(profile);
}

/** Whether the last engine is still running or was killed. */
export const hasRemains = (profile: string): boolean =>
  lstatSync(join(profile, 'SingletonLock'), { throwIfNoEntry: false }) !== undefined;

/**
 * A killed engine leaves behind its lock and a folder with a socket among the system's temporary files, which a link in the profile points
 * to. The next engine would take whichever process now has the pid in the lock for a hung engine, and kill it.
 */
export function clearRemains(profile: string): void {
  if (holderOf(profile) !== null) return;
  try {
    rmSync(join(profile, 'SingletonLock'), { force: true });
    const folder = dirname(readlinkSync(join(profile, 'SingletonSocket')));
    for (const name of ['SingletonCookie', 'SingletonSocket']) rmSync(join(folder, name), { force: true });
    rmdirSync(folder);
  } catch {
    /* it ended in order, or the folder went with a restart of the system */
  }
}

/**
 * The pid of the engine that uses the profile, or null. It runs on this machine, because our main process has locked the folder around the
 * profile.
 */
function holderOf(profile: string): number | null {
  try {
    const [, pid] = /-(\d+)$/.exec(readlinkSync(join(profile, 'SingletonLock'))) ?? []; // after the host name
    return isEngineOf(profile, Number(pid)) ? Number(pid) : null;
  } catch {
    return null;
  }
}

/** After a crash, and especially after a reboot, the pid in the lock may belong to any program, or to one of its threads. */
function isEngineOf(profile: string, pid: number): boolean {
  if (process.platform !== 'linux') return pid > 0 && isRunning(pid);
  return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(`--user-data-dir=${profile}`);
}

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
