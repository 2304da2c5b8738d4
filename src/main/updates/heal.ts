/**
 * On macOS and Windows, updates are installed by a helper next to the program. A helper that is stuck blocks all later updates, so
 * whatever it left behind is cleared. On Linux, the program installs updates itself and nothing can be left behind.
 */
import { execFile } from 'node:child_process';
import { readdir, rm } from 'node:fs/promises';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';

export type HealPaths = {
  launchdLabel: string;
  /** Text that occurs in the command line of our helper and of no other program. */
  shipItProcessMatch: string;
  shipItCacheDir: string;
  shipItStateFile: string;
  winUpdaterPendingDir: string;
};
export type HealProbe = {
  platform: string;
  isPackaged: boolean;
  fileExists(path: string): boolean;
  dirExists(path: string): boolean;
  launchdJobExists(label: string): Promise<boolean>;
};
export type HealStep =
  | { kind: 'launchctl-remove'; label: string }
  | { kind: 'kill-process'; match: string }
  | { kind: 'rm'; path: string }
  | { kind: 'rmdir-glob'; dir: string; pattern: string }
  | { kind: 'rmdir'; path: string };
export type HealIO = (step: HealStep) => Promise<unknown>;
export type HealResult = { platform: string; steps: HealStep[]; ranSteps: number };

type Healing = {
  probe: HealProbe;
  io: HealIO;
  paths: HealPaths;
  /** Whether the last update failed to start, or took too long. */
  reconcileFailed: boolean;
  log(line: string): void;
  onHealed(result: HealResult): void;
};

const COMMAND_MS = 4000;

/** Cleans up after a stuck helper. Never throws. */
export async function healWedgedUpdater({
  probe,
  io,
  paths,
  reconcileFailed,
  log,
  onHealed,
}: Healing): Promise<HealResult> {
  const { platform } = probe;
  const nothing: HealResult = { platform, steps: [], ranSteps: 0 };
  try {
    const steps = await planHeal(probe, paths, reconcileFailed);
    if (steps.length === 0) return nothing;
    for (const step of steps) await io(step).catch(() => {}); // the next step may still help
    const result = { platform, steps, ranSteps: steps.length };
    log(
      `[updater] ${JSON.stringify({ heal: platform, steps: steps.map(({ kind }) => kind), ranSteps: steps.length })}`,
    );
    onHealed(result);
    return result;
  } catch {
    return nothing;
  }
}

async function planHeal(probe: HealProbe, paths: HealPaths, reconcileFailed: boolean): Promise<HealStep[]> {
  const { platform, isPackaged } = probe;
  const { launchdLabel, shipItProcessMatch, shipItCacheDir, shipItStateFile, winUpdaterPendingDir } = paths;
  if (!isPackaged) return [];
  if (platform === 'win32' && reconcileFailed && probe.dirExists(winUpdaterPendingDir))
    return [{ kind: 'rmdir', path: winUpdaterPendingDir }];
  if (platform !== 'darwin') return [];
  if (!probe.fileExists(shipItStateFile) && !(await probe.launchdJobExists(launchdLabel))) return [];
  return [
    { kind: 'launchctl-remove', label: launchdLabel },
    { kind: 'kill-process', match: shipItProcessMatch },
    { kind: 'rm', path: shipItStateFile },
    { kind: 'rmdir-glob', dir: shipItCacheDir, pattern: 'update.*' },
  ];
}

export function defaultHealPaths(homeDir: string, localAppData: string): HealPaths {
  const label = 'quibnet.vantle.ShipIt';
  const cache = join(homeDir, 'Library/Caches', label);
  return {
    launchdLabel: label,
    shipItProcessMatch: label,
    shipItCacheDir: cache,
    shipItStateFile: join(cache, 'ShipItState.plist'),
    winUpdaterPendingDir: join(localAppData, 'quib-vantle-updater/pending'),
  };
}

export const defaultHealProbe = (isPackaged: boolean): HealProbe => ({
  platform: process.platform,
  isPackaged,
  fileExists: (path) => statSync(path, { throwIfNoEntry: false })?.isFile() === true,
  dirExists: (path) => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true,
  launchdJobExists: (label) =>
    run('launchctl', 'list').then(
      ({ stdout }) => stdout.includes(label),
      () => false,
    ),
});

export const healIO: HealIO = async (step) => {
  switch (step.kind) {
    case 'launchctl-remove':
      await run('launchctl', 'remove', step.label).catch(() => {});
      return run('launchctl', 'bootout', `gui/${process.getuid?.() ?? ''}/${step.label}`);
    case 'kill-process':
      return run('pkill', '-9', '-f', step.match.replaceAll('.', '\\.'));
    case 'rm':
      return rm(step.path, { force: true });
    case 'rmdir':
      return rm(step.path, { recursive: true, force: true });
    case 'rmdir-glob': {
      const [start = '', end = ''] = step.pattern.split('*');
      const names = (await readdir(step.dir)).filter((name) => name.startsWith(start) && name.endsWith(end));
      return Promise.all(names.map((name) => rm(join(step.dir, name), { recursive: true, force: true })));
    }
  }
};

const run = (command: string, ...args: string[]) => promisify(execFile)(command, args, { timeout: COMMAND_MS });
