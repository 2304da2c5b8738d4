/** What the accounts of projects have in common on every system. */
import { randomBytes } from 'node:crypto';
import { dirname, join } from 'node:path';
import { isInside } from '../base/paths.ts';

export type SandboxPlatform = 'linux' | 'macos' | 'windows' | 'unsupported';

export const SANDBOX_USER_PREFIX = 'qvt-';
export const QUIB_VANTLE_DIR = '.quib-vantle';

/** The maximum length of a project id. Windows truncates longer account names, so two projects could get the same one. */
const longest = (platform: NodeJS.Platform): number => (platform === 'win32' ? 16 : 20);

export const isProjectId = (text: string, platform: NodeJS.Platform = process.platform): boolean =>
  new RegExp(`^[A-Za-z0-9_-]{1,${longest(platform)}}$`).test(text);

/** The name of the project's account. It is used in scripts that run as root, so only these characters are allowed. */
export function usernameFor(projectId: string, platform: NodeJS.Platform = process.platform): string {
  if (isProjectId(projectId, platform)) return SANDBOX_USER_PREFIX + projectId;
  const expected = `[A-Za-z0-9_-]{1,${longest(platform)}}${platform === 'win32' ? ' on Windows' : ''}`;
  throw new Error(`sandbox: projectId '${projectId}' failed sanitization; expected ${expected}`);
}

/** Extracts project ids from a list of account names, one per line. */
export const projectsAmong = (names: string): string[] =>
  names.split(/\r?\n/).flatMap((line) => {
    const name = line.trim();
    return name.startsWith(SANDBOX_USER_PREFIX) ? [name.slice(SANDBOX_USER_PREFIX.length)] : [];
  });

export const projectTmpDir = (folder: string): string => join(folder, QUIB_VANTLE_DIR, 'tmp');
export const projectHomeDir = (folder: string): string => join(folder, QUIB_VANTLE_DIR, 'home');

/** Keeps the caches and settings of a project's programs in the project, so that no account reads another's. */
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

/** A password for an account. Each one is new, and only the system stores it. */
export const randomPassword = (): string => randomBytes(24).toString('hex');

/** Quotes text as a single shell word. */
export const shellQuote = (text: string): string => `'${text.replaceAll("'", `'"'"'`)}'`;

/** The folders above a path, from the nearest up to the root of the disk. */
export function ancestorsOf(path: string): string[] {
  const found: string[] = [];
  for (let at = dirname(path); ; at = dirname(at)) {
    found.push(at);
    if (at === dirname(at)) return found;
  }
}

export type Places = {
  /** What the account may use. No path in the list is inside another. */
  open: string[];
  /** The folders that lead there. The account can traverse them, but can't see anything else in them. */
  passages: string[];
  /** What the account can't even enter, although everyone else can. */
  shut: string[];
};

/** `own`: the home folder and any other folders with the user's files, wherever they are. */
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

/** Why a folder can't become a project's, or null. A folder that the account can change must not contain anything it may not see. */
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

/** How many paths to pass to one program. The lengths of command lines and the numbers of open files are limited. */
const AT_ONCE = 200;

export const chunks = <T>(all: readonly T[]): T[][] =>
  Array.from({ length: Math.ceil(all.length / AT_ONCE) }, (_, index) =>
    all.slice(index * AT_ONCE, (index + 1) * AT_ONCE),
  );
