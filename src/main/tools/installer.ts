/**
 * Command-line tools in a folder of ours: TOOL/VERSION/FOLDER/TOOL, or in a "bin" there. ".installed" next to the versions names the one
 * in use, and is written last: if anything goes wrong before that, the previous version still works.
 */
import { existsSync, lstatSync, readdirSync } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { delimiter, dirname, join } from 'node:path';
import type { ToolProgress } from '../../shared/bridge/tools.ts';
import type { Tool } from '../../shared/records.ts';
import { BUNDLED_TOOLS } from '../../shared/tools.ts';
import { unpack, withArchive } from '../base/archives.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { quibDir } from '../base/paths.ts';
import { resolveDescriptor } from './manifest.ts';

/** Programs that come with a tool and have no archive of their own. */
const COMPANIONS: Readonly<Record<string, string>> = { npx: 'node', npm: 'node', uvx: 'uv' };
type Installed = { version: string; sha256: string };

export const binariesRoot = (): string => join(quibDir(), 'binaries');

const running = new Map<string, { done: Promise<void>; listeners: Set<(progress: ToolProgress) => void> }>();

/**
 * Downloads tools that are missing or have a newer version. Requests for the same tool share one download. Without a network, an installed
 * tool is used as it is.
 */
export async function ensureTools(
  root: string,
  names: readonly string[],
  { manifest, onProgress }: { manifest: string; onProgress?: (progress: ToolProgress) => void },
): Promise<void> {
  await Promise.all(
    names.map((name) => {
      const place = join(root, name);
      let install = running.get(place);
      if (!install) {
        const listeners = new Set<(progress: ToolProgress) => void>();
        const tell = (progress: ToolProgress) => {
          for (const listener of listeners) listener(progress);
        };
        failures.delete(place);
        const done = ensure(root, name, manifest, tell)
          .catch((error: Error) => {
            const reason = reasonOf(name, error);
            failures.set(place, reason);
            throw new Error(reason, { cause: error });
          })
          .finally(() => running.delete(place));
        install = { listeners, done };
        running.set(place, install);
      }
      if (onProgress) install.listeners.add(onProgress);
      return install.done;
    }),
  );
}

/** Why the last attempt to download each tool failed. */
const failures = new Map<string, string>();

/** The tools to download before these programs can run. */
export const toolsFor = (programs: readonly string[]): string[] => [
  ...new Set(programs.map(toolOf).filter((name) => BUNDLED_TOOLS.some((tool) => tool.name === name))),
];

const toolOf = (program: string): string => COMPANIONS[program] ?? program;

/** The reason as a sentence for the user, who can't do much with the system's own connection errors. */
const reasonOf = (name: string, { message, name: kind, code }: NodeJS.ErrnoException): string =>
  code || kind === 'TimeoutError' ? `"${name}" could not be downloaded: the connection failed.` : message;

/**
 * Null as soon as the program can run, even if it is an older version or the system's own. Otherwise waits for the download, and returns
 * why it failed.
 */
export async function whenToolReady(root: string, program: string): Promise<string | null> {
  const name = toolOf(program);
  const place = join(root, name);
  if (isUsable(root, name)) return null;
  await running.get(place)?.done.catch(() => {});
  return isUsable(root, name) ? null : (failures.get(place) ?? null);
}

/** The path of the executable, or null if the tool is not installed. */
export function findTool(root: string, name: string, exe = exeOf(name)): string | null {
  const folder = join(root, name);
  const version = installed(root, name)?.version;
  for (const inside of version ? [join(folder, version), ...foldersIn(join(folder, version))] : [])
    for (const place of [inside, join(inside, 'bin')]) {
      const file = join(place, process.platform === 'win32' ? `${exe}.exe` : exe);
      if (existsSync(file)) return file;
    }
  return null;
}

export const toolDirs = (root: string): string[] =>
  BUNDLED_TOOLS.map(({ name }) => findTool(root, name))
    .filter((file) => file !== null)
    .map((file) => dirname(file));

/** Downloaded tools take precedence over the system's, also for what a shell starts. */
export const bundledEnv = (root: string, basePath = ''): { PATH: string } => ({
  PATH: [...toolDirs(root), ...(basePath ? [basePath] : [])].join(delimiter),
});

export const installedVersion = (root: string, name: string): string | null => installed(root, name)?.version ?? null;

/** Finds the program for a command given by an app or a server: a downloaded tool, a program that comes with one, or the system's own. */
export function resolveBundledBinary(name: string, root = binariesRoot()): string {
  if (BUNDLED_TOOLS.some((tool) => tool.name === name)) return findTool(root, name) ?? name;
  const host = COMPANIONS[name];
  const beside = host && findTool(root, host);
  const file = beside && join(dirname(beside), process.platform === 'win32' ? `${name}.cmd` : name);
  return file && existsSync(file) ? file : name;
}

/** `available`: what can be downloaded for this machine. If it is missing, that is unknown. */
export const listBundledTools = (root: string, available?: ReadonlySet<string>): Tool[] =>
  BUNDLED_TOOLS.map(({ name, category, description }) => {
    const version = findTool(root, name) && installedVersion(root, name);
    return {
      name,
      category,
      description,
      installed: version !== null,
      version,
      available: available?.has(name) ?? true,
      inSystem: isOnPath(exeOf(name)),
    };
  });

export async function deleteBundledTool(root: string, name: string): Promise<void> {
  if (!BUNDLED_TOOLS.some((tool) => tool.name === name)) throw new Error(`unknown tool: ${name}`);
  await running.get(join(root, name))?.done.catch(() => {});
  await rm(join(root, name), { recursive: true, force: true });
}

async function ensure(
  root: string,
  name: string,
  manifest: string,
  tell: (progress: ToolProgress) => void,
): Promise<void> {
  const has = installed(root, name);
  const isThere = findTool(root, name) !== null;
  const descriptor = await resolveDescriptor(manifest, name).catch((error) => {
    if (isUsable(root, name)) return null; // without a list, the installed version is kept
    throw error;
  });
  if (!descriptor) {
    if (isUsable(root, name)) return;
    throw new Error(`"${name}" is not available for this computer, and the system has none.`);
  }
  const { version, sha256 } = descriptor;
  if (isThere && has?.version === version && has.sha256 === sha256) return;

  const folder = join(root, name);
  const [part, aside] = [join(folder, `.${version}.part`), join(folder, `.new-${process.pid}`)];
  const progress = (received: number, total: number) =>
    tell({ name, phase: 'download', pct: Math.floor((received / total) * 100) });
  progress(0, 1); // the response may take a while
  await withArchive(descriptor, { part, what: `"${name}"`, progress }, async () => {
    tell({ name, phase: 'extract', pct: 100 });
    try {
      await rm(aside, { recursive: true, force: true });
      await mkdir(aside, { recursive: true });
      await unpack(part, aside);
      await rm(join(folder, version), { recursive: true, force: true });
      await rename(aside, join(folder, version));
    } finally {
      await rm(aside, { recursive: true, force: true });
    }
  });
  writeJsonAtomic(join(folder, '.installed'), { version, sha256 } satisfies Installed);
  tell({ name, phase: 'done', pct: 100 });
  // The previous version is kept, since it may still be running.
  const old = readdirSync(folder).filter((entry) => !entry.startsWith('.') && ![version, has?.version].includes(entry));
  for (const entry of old) await rm(join(folder, entry), { recursive: true, force: true });
}

const exeOf = (name: string): string => BUNDLED_TOOLS.find((tool) => tool.name === name)?.exe ?? name;

const installed = (root: string, name: string): Installed | null =>
  readJson(join(root, name, '.installed'), (value) => {
    const { version, sha256 } = value as Partial<Installed>;
    return typeof version === 'string' && typeof sha256 === 'string' ? { version, sha256 } : null;
  });

function foldersIn(folder: string): string[] {
  try {
    return readdirSync(folder)
      .map((name) => join(folder, name))
      .filter((path) => lstatSync(path).isDirectory());
  } catch {
    return [];
  }
}

const isUsable = (root: string, name: string): boolean => findTool(root, name) !== null || isOnPath(exeOf(name));

const isOnPath = (name: string): boolean =>
  (process.env.PATH ?? '').split(delimiter).some((folder) => folder !== '' && existsSync(join(folder, name)));
