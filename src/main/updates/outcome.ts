/** Whether the last update worked. The version that installs an update leaves a note, and the next start checks it. */
import { readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomic } from '../base/files.ts';
import { mainLogFile } from '../base/ulog.ts';
import { compareVersions } from './version.ts';

export type UpdateTrigger = 'idle-auto' | 'user-restart';
export type UpdateSentinel = {
  fromVersion: string;
  targetVersion: string;
  /** When the update was installed; 0 if unknown. */
  at: number;
  trigger: UpdateTrigger;
  /** The log file of the last run, and its length when this note was written. */
  logFile?: string;
  logBytes?: number;
};
export type UpdateOutcome = { kind: 'failed' | 'slow-recovery'; reason: string } | { kind: 'success' };

const FILE = 'pending-update-relaunch';
const SLOW_RECOVERY_MS = 15 * 60 * 1000;
const TAIL_LINES = 400;
const TAIL_LENGTH = 32_000;

export function writeUpdateSentinel(
  userData: string,
  { fromVersion, targetVersion, trigger }: Pick<UpdateSentinel, 'fromVersion' | 'targetVersion' | 'trigger'>,
): void {
  const logFile = mainLogFile();
  const logBytes = statSync(logFile, { throwIfNoEntry: false })?.size ?? 0;
  const note: UpdateSentinel = { fromVersion, targetVersion, at: Date.now(), trigger, logFile, logBytes };
  writeFileAtomic(join(userData, FILE), JSON.stringify(note));
}

/** Reads the note and deletes it, whatever it contains, so that each is read once. */
export function takeSentinel(userData: string): UpdateSentinel | null {
  const file = join(userData, FILE);
  try {
    const text = readFileSync(file, 'utf8');
    rmSync(file, { force: true });
    return parseSentinel(text);
  } catch {
    return null;
  }
}

/** Older versions wrote only the expected version. */
export function parseSentinel(raw: string): UpdateSentinel | null {
  const text = raw.trim();
  if (!text) return null;
  if (!text.startsWith('{')) return { fromVersion: '', targetVersion: text, at: 0, trigger: 'idle-auto' };
  try {
    const { fromVersion, targetVersion, at, trigger, logFile, logBytes } = JSON.parse(text) as Record<string, unknown>;
    if (typeof targetVersion !== 'string' || !targetVersion) return null;
    return {
      fromVersion: typeof fromVersion === 'string' ? fromVersion : '',
      targetVersion,
      at: typeof at === 'number' ? at : 0,
      trigger: trigger === 'user-restart' ? trigger : 'idle-auto',
      ...(typeof logFile === 'string' && { logFile }),
      ...(typeof logBytes === 'number' && { logBytes }),
    };
  } catch {
    return null;
  }
}

export function classifyUpdateOutcome(
  { targetVersion, trigger, at }: UpdateSentinel,
  running: string,
  now: number,
): UpdateOutcome {
  if (compareVersions(running, targetVersion) < 0)
    return { kind: 'failed', reason: `stayed on ${running || 'unknown'}, expected ${targetVersion}` };
  if (trigger === 'user-restart' && at > 0 && now - at > SLOW_RECOVERY_MS)
    return { kind: 'slow-recovery', reason: `reached ${targetVersion} only after ${Math.round((now - at) / 60_000)}m` };
  return { kind: 'success' };
}

/** The end of the log as it was when the note was written. */
export function readPreQuitLogTail({ logFile, logBytes }: Pick<UpdateSentinel, 'logFile' | 'logBytes'>): string {
  if (!logFile) return '';
  try {
    const content = readFileSync(logFile);
    const isPart = logBytes !== undefined && logBytes >= 0 && logBytes <= content.length;
    return tail((isPart ? content.subarray(0, logBytes) : content).toString());
  } catch {
    return '';
  }
}

const tail = (text: string): string => text.split('\n').slice(-TAIL_LINES).join('\n').slice(-TAIL_LENGTH);
