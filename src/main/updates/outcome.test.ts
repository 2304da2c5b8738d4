import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { classifyUpdateOutcome, parseSentinel, readPreQuitLogTail, takeSentinel } from './outcome.ts';

const note = (fields: object) =>
  JSON.stringify({ fromVersion: '1.9', targetVersion: '1.10', at: 1000, trigger: 'user-restart', ...fields });
const MINUTE = 60_000;

test.each([
  ['0.1.192', '0.1.191', 0, { kind: 'failed', reason: 'stayed on 0.1.191, expected 0.1.192' }],
  [note({}), '1.9', 0, { kind: 'failed', reason: 'stayed on 1.9, expected 1.10' }],
  [note({}), '1.10.0', 15 * MINUTE, { kind: 'success' }],
  [note({}), '1.11', 16.5 * MINUTE, { kind: 'slow-recovery', reason: 'reached 1.10 only after 17m' }],
  [note({ trigger: 'other' }), '1.10', 99 * MINUTE, { kind: 'success' }],
])('%s, and %s runs after %i ms', (raw, running, later, outcome) => {
  expect(classifyUpdateOutcome(parseSentinel(raw)!, running, 1000 + later)).toEqual(outcome);
});

test('an update note is read only once, even if invalid, and the log is cut off where the update began', () => {
  const folder = mkdtempSync(join(tmpdir(), 'outcome-'));
  try {
    for (const raw of ['', '{"targetVersion":""}', '{broken', note({})]) {
      writeFileSync(join(folder, 'pending-update-relaunch'), raw);
      expect(takeSentinel(folder)?.targetVersion).toBe(raw === note({}) ? '1.10' : undefined);
      expect(takeSentinel(folder)).toBeNull();
    }
    const logFile = join(folder, 'log');
    writeFileSync(logFile, `${'line\n'.repeat(500)}end and what came later`);
    const logBytes = 2503;
    expect(readPreQuitLogTail({ logFile, logBytes }).split('\n')).toHaveLength(400);
    expect(readPreQuitLogTail({ logFile, logBytes })).toMatch(/line\nend$/);
    expect([readPreQuitLogTail({ logFile, logBytes: 0 }), readPreQuitLogTail({ logFile: folder })]).toEqual(['', '']);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
