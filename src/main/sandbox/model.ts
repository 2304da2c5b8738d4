/** What the accounts of projects have in common on every system. */
import { randomBytes } from 'node:crypto';
import { dirname, join } from 'node:path';
import { isInside } from '../base/paths.ts';

export type SandboxPlatform = 'linux' | 'macos' | 'windows' | 'unsupported';

export const SANDBOX_USER_PREFIX = 'qvt-';
export const QUIB_VANTLE_DIR = '.quib-vantle';

/** The longest id of a project. Windows cuts longer account names down, so that two projects could get the same one. */
const longest = (platform: NodeJS.Platform): number => (platform === 'win32' ? 16 : 20);

export const isProjectId = (text: string, platform: NodeJS.Platform = process.platform): boolean =>
  new RegExp(`^[A-Za-z0-9_-]{1,${longest(platform)}}$`).test(text);

/** The name of the project's account. It stands in scripts that root runs, so nothing but these characters gets through. */
export function usernameFor(projectId: string, platform: NodeJS.Platform = process.platform): string {
  if (isProjectId(projectId, platform)) return SANDBOX_USER_PREFIX + projectId;
  const expected = `[A-Za-z0-9_-]{1,${longest(platform)}}${platform === 'win32' ? ' on Windows' : ''}`;
  throw new Error(`sandbox: projectId '${projectId}' failed sanitization; expected ${expected}`);
}

/** The ids of projects among the names of accounts, one a line. */
export const projectsAmong = (names: string): string[] =>
  names.split(/\r?\n/).flatMap((line) => {
    const name = line.trim();
    return name.startsWith(SANDBOX_USER_PREFIX) ? [name.slice(SANDBOX_USER_PREFIX.length)] : [];
  });

export const projectTmpDir = (folder: string): string => join(folder, QUIB_VANTLE_DIR, 'tmp');
export const projectHomeDir = (folder: string): string => join(folder, QUIB_VANTLE_DIR, 'home');

/** Caches and settings of a project's programs stay in the project, whoever runs them: no account reads those of another. */
export function projectEnv(folder: string): Record<string, string> {
  const [tmp, home] = [projectTmpDir(folder), projectHomeDir(folder)];
  return {
    TMPDIR: tmp,
    TMP: tmp,
    TEMP: tmp,
    HOME: home,
    USERPROFILE: home,
    XDG_CONFIG_HOME: `${home}/.config`,
    XDG_CACHE_HOME: `${home}/.cache`,
    XDG_DATA_HOME: `${home}/.local/share`,
  };
}

/** A password for an account. Each is made anew, and only the system keeps it. */
export const randomPassword = (): string => randomBytes(24).toString('hex');

/** The text as one word of a shell. */
export const shellQuote = (text: string): string => `'${text.replaceAll("'", `'"'"'`)}'`;

/** The folders above a path, the nearest first and the root of the disk last. */
export function ancestorsOf(path: string): string[] {
  const found: string[] = [];
  for (let at = dirname(path); ; at = dirname(at)) {
    found.push(at);
    if (at === dirname(at)) return found;
  }
}

export type Places = {
  /** What the account may use. No path in the list lies in another one of it. */
  open: string[];
  /** Folders on the way there. The account may walk through them, and sees nothing in them but the next step. */
  passages: string[];
  /** What the account must not even enter, although everybody else may. */
  shut: string[];
};

/** `own`: the home folder and whatever else holds things of the user's, wherever that lies. */
export function placesFor({
  folder,
  tools,
  own,
}: {
  folder: string;
  tools: readonly string[];
  own: readonly string[];
}): Places {
  const all = [...new Set([folder, ...tools])];
  const open = all.filter((path) => !all.some((other) => other !== path && isInside(other, path)));
  const passages = [...new Set(open.flatMap(ancestorsOf))];
  const shut = own.filter((path) => !passages.includes(path) && !open.some((one) => isInside(one, path)));
  return { open, passages, shut: [...new Set(shut)] };
}

/** The reason why a folder cannot become a project's, or null. What the account may change must hold nothing that it may not see. */
export function folderProblem(
  folder: string,
  { own, ours, others }: { own: readonly string[]; ours: readonly string[]; others: readonly string[] },
): string | null {
  if (own.some((path) => isInside(folder, path)))
    return `${folder} holds more than a project. Choose a folder with nothing else in it.`;
  if (ours.some((path) => isInside(path, folder))) return `${folder} belongs to the browser. Choose another one.`;
  const other = others.find((path) => isInside(path, folder) || isInside(folder, path));
  if (other) return `${folder} and ${other} overlap, and the second one is already set up.`;
  return null;
}

/** How many paths go to one program: command lines have a longest length, and programs a highest number of open files. */
const AT_ONCE = 200;

export const chunks = <T>(all: readonly T[]): T[][] =>
  Array.from({ length: Math.ceil(all.length / AT_ONCE) }, (_, index) =>
    all.slice(index * AT_ONCE, (index + 1) * AT_ONCE),
  );
