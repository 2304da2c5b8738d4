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

/** An engine that is asked to end writes what it still holds back, which takes a busy machine seconds; one that hangs is killed then. */
export const LEAVING_MS = 8000;
/** A folder where the engine finds its desktop's settings, and tools that do nothing. */
export const DESKTOP_FOLDER = 'desktop-config';
export const NO_TOOLS_FOLDER = 'no-tools';

/** What has to be done before the engine may start: nothing, where it has run before and left all as it was. */
export function preparations(profile: string): (() => void)[] {
  return [...preferences(profile), ...placesForAddresses(profile)];
}

/** Settings of the engine that no switch offers. It keeps them in a file that it reads at its start. */
function preferences(profile: string): (() => void)[] {
  const file = join(profile, 'Default/Preferences');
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
    // Otherwise the engine asks its maker's server at each certificate that it refuses, and its page with the reason waits for the answer.
    alternate_error_pages: { enabled: false },
    extensions: inside(known.extensions, { theme: inside((known.extensions as Known)?.theme, { system_theme: 1 }) }),
    // Stricter settings hide the machine from itself, and a shared screen comes from the window next door. Pages that may not
    // use the camera get made-up names in place of local addresses all the same.
    webrtc: { ip_handling_policy: 'default' },
    // Some systems' engines refuse cookies to frames of other sites, and embedded pages cannot ask for them: signing in through
    // such a frame would fail without a word.
    profile: { ...(known.profile as object), cookie_controls_mode: 0 },
  };
  if (isDeepStrictEqual(wanted, known)) return []; // a start on a full disk needs no room for it
  return [
    () => {
      mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
      writeFileSync(`${file}.new`, JSON.stringify(wanted), { mode: 0o600 });
      renameSync(`${file}.new`, file); // all that the engine remembers is in it: never half written
    },
  ];
}

type Known = Record<string, unknown> | undefined;
const inside = (known: unknown, wanted: object) => ({ ...(known as object), ...wanted });

/**
 * The engine keeps the icons of visited pages and all downloads with their addresses in its profile, those of private windows
 * too. We have our own lists, so it finds a folder where it wants to put each file.
 */
function placesForAddresses(profile: string): (() => void)[] {
  return ['Favicons', 'History']
    .map((name) => join(profile, 'Default', name))
    .filter((place) => !lstatSync(place, { throwIfNoEntry: false })?.isDirectory())
    .map((place) => () => {
      // The last of these holds what the others have had. Without it no download would begin, so the engine may make it anew.
      for (const old of [place, `${place}-journal`, join(profile, 'Default/shared_proto_db')])
        rmSync(old, { recursive: true, force: true });
      mkdirSync(join(place, 'not used'), { recursive: true });
    });
}

/**
 * The engine floats its own window buttons over the page unless the desktop's button layout is empty. Only the engine is told that it is,
 * through a configuration folder whose other entries are links to the user's.
 */
export function linkDesktop(profile: string, theme: string): void {
  if (process.platform !== 'linux') return;
  const own = join(profile, DESKTOP_FOLDER);
  const users = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  mkdirSync(own, { recursive: true });
  linkEntries(users, own, ['gtk-3.0', 'gtk-4.0']);
  for (const toolkit of ['gtk-3.0', 'gtk-4.0']) {
    mkdirSync(join(own, toolkit), { recursive: true });
    linkEntries(join(users, toolkit), join(own, toolkit), ['settings.ini', 'gtk.css']);
    const file = join(own, toolkit, 'settings.ini');
    if (!statSync(file, { throwIfNoEntry: false })?.size) writeFileSync(file, '[Settings]\ngtk-decoration-layout=:\n');
    colorWindows(join(own, toolkit, 'gtk.css'), theme);
  }
  // With these the engine would enter the chrome page in the desktop's menu as an app of its own, which also takes seconds.
  withoutTools(join(profile, NO_TOOLS_FOLDER), ['xdg-desktop-menu', 'xdg-icon-resource']);
}

/**
 * A new window has the colour of the desktop's toolkit until its page is drawn. In the first start that is the desktop's own. Tips, also those
 * of pages, and what is selected in a file chooser keep theirs: their letters are white. The desktop itself may be dark where we are light.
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

/** An engine that finds this folder first calls programs that do nothing. */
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
 * A second engine on one profile would hand its work to the first and leave, so the lock is looked at before. The engine of a
 * main process that was killed needs a moment to notice and to end.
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

/**
 * An engine that was killed leaves its lock, and a folder with a socket among the system's temporary files; a link in the profile leads there.
 * The next engine would take whoever has the number in the lock by then for a hanging one, and end that.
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

/** The engine that uses the profile, or null. It runs on this machine, whose main process has locked the folder around the profile. */
function holderOf(profile: string): number | null {
  try {
    const [, pid] = /-(\d+)$/.exec(readlinkSync(join(profile, 'SingletonLock'))) ?? []; // after the name of the machine
    return isEngineOf(profile, Number(pid)) ? Number(pid) : null;
  } catch {
    return null;
  }
}

/** After a crash, and above all after a restart of the system, the number in the lock may be that of any program, or of a thread of one. */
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
