/*
 * Checks the program's helpers on small inputs and its sidecar on real child processes. Stored
 * looks and window places are written to a temporary folder and read back, to see which values
 * survive and which fall back to defaults. The sidecar tests generate a small Node script, let
 * `Sidecar` run it with shortened waits, and watch the callbacks and the port. Because real
 * processes and ports are involved, these tests depend on timing, and one needs root.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { readLooks, stepZoomLevel, zoomFactor } from './looks.ts';
import { isOwnPort } from '../../main/base/own-port.ts';
import { classifySidecarLine, Sidecar } from './sidecar.ts';
import { loadWindowPlace } from './window-place.ts';

const folder = mkdtempSync(join(tmpdir(), 'project-'));
afterAll(() => rmSync(folder, { recursive: true }));
/**
 * The name comes from the length of the content, so two texts of equal length share a file. That
 * works as long as each is read before the next is written.
 */
const file = (content: string) => {
  const path = join(folder, `file${content.length}`);
  writeFileSync(path, content);
  return path;
};

test.each([
  ['[2026-01-01T10:00:00.5Z] PostgreSQL 17', 'postgres'],
  ['NATS is listening', 'nats'],
  [' [10:00] uv pip install', 'python'],
  ['Started', 'ready'],
  ['Listening', undefined],
  ['[10:00:00]', undefined],
])('"%s" belongs to the stage %s', (line, stage) => expect(classifySidecarLine(line)?.stage).toBe(stage));

const screen = { id: 1, scale: 1, primary: true, workArea: { x: 0, y: 0, width: 1, height: 1 } };
// The screen is 1920 wide, so x = 5000 loses the position but keeps the size. In the last case the
// position is text, the width tiny and the height an object, so everything falls back.
test.each([
  ['{"x": 10, "y": 20, "width": 900, "height": 700}', { x: 10, y: 20, width: 900, height: 700 }],
  ['{"x": 5000, "y": 20, "width": 900, "height": 700}', { width: 900, height: 700 }],
  ['{"x": "10", "y": 20, "width": 9, "height": {}}', { width: 800, height: 600 }],
])('a window that was at %s opens at %s', (stored, place) => {
  const displays = [{ ...screen, bounds: { x: 0, y: 0, width: 1920, height: 1080 } }];
  expect(loadWindowPlace(file(stored), displays)).toEqual({ ...place, isMaximized: false, isFullScreen: false });
});

test('unknown themes and zoom levels fall back to the defaults, and zoom changes in fixed steps', () => {
  // "toString" exists on every object by inheritance, so it shows that only own theme names count;
  // 6.5 lies just above the highest zoom level.
  expect(readLooks(file('{"theme": "toString", "uiZoomLevel": 6.5}'))).toEqual({ theme: 'auto', zoom: 0 });
  expect(readLooks(file('{"theme": "vim", "uiZoomLevel": 6}'))).toEqual({ theme: 'vim', zoom: 6 });
  expect(readLooks(join(folder, 'none'))).toEqual({ theme: 'auto', zoom: 0 });
  const percent = (level: number) => Math.round(zoomFactor(level) * 100);
  // Level 6 is about 298.6 percent, so the next step up is 300. Level -3 is about 57.9, below the
  // lowest step, so even stepping down gives 60.
  expect([stepZoomLevel(0, 1), stepZoomLevel(0, -1), stepZoomLevel(6, 1), stepZoomLevel(-3, -1)].map(percent)).toEqual([
    110, 90, 300, 60,
  ]);
});

/** Serves its page unless the given script exits first. */
function sidecar(script: string, waits = {}) {
  const entry = join(folder, `${script.length}.mjs`);
  writeFileSync(
    entry,
    `import { createServer } from 'node:http';
    ${script}
    createServer((_, response) => response.end('ok')).listen(Number(process.env.PORT), '127.0.0.1');`,
  );
  const parts = {
    tell: vi.fn(),
    gone: vi.fn(),
    cameBack: vi.fn(),
    gaveUp: vi.fn(),
    signedIn: vi.fn(),
    isEnding: () => false,
  };
  const one = new Sidecar(
    { ...parts, entry, ipc: { port: 1, token: 'T' }, isLocal: false },
    { poll: 50, again: 10, grace: 500, ...waits },
  );
  return { one, ...parts };
}

test('callers share one start, and after a failure or timeout the next call starts again', async () => {
  const { one } = sidecar('');
  const ports = await Promise.all([one.ensure(), one.ensure()]);
  expect(ports[0]).toBe(ports[1]);
  await one.stop();
  await expect(fetch(`http://127.0.0.1:${ports[0]}`)).rejects.toThrow();
  // The process kills itself before it listens, so the start must fail with the signal's name
  // instead of waiting on.
  await expect(sidecar("process.kill(process.pid, 'SIGKILL');").one.ensure()).rejects.toThrow('was ended by SIGKILL');
  // The script stalls for a minute against a start limit of 300, so the limit strikes first. The
  // expected message speaks of 15 minutes regardless of the shortened limit.
  const slow = sidecar('await new Promise((resolve) => setTimeout(resolve, 60_000));', { start: 300 }).one;
  await expect(slow.ensure()).rejects.toThrow('within 15 minutes');
});

test('a crashed sidecar restarts, but only a few times', async () => {
  // The delay lets the page be served first, so this counts as a crash after a good start.
  const { one, cameBack, gaveUp, gone } = sidecar('setTimeout(() => process.exit(1), 300);');
  await one.ensure();
  await vi.waitFor(
    () => expect(gaveUp).toHaveBeenCalledWith('The sidecar has crashed 3 times within a minute.'),
    20_000,
  );
  // The first two crashes are each followed by a return; the third ends the attempts, hence three
  // losses but two returns.
  expect(cameBack).toHaveBeenCalledTimes(2);
  expect(gone).toHaveBeenCalledTimes(3);
});

/** Only root can switch to another user. */
test.skipIf(process.getuid?.() !== 0)('no other user can serve the client in its place', async () => {
  const { one } = sidecar('');
  const port = await one.ensure();
  // The user id changes for the whole process, so `finally` must restore it even on failure. The
  // attempt is awaited inside the `try`, so the id stays switched until the outcome is known.
  const asStranger = async (host: string, at: number) => {
    process.seteuid!(65534);
    try {
      const server = createServer().listen(at, host);
      const event = await Promise.race([once(server, 'listening').then(() => 'listens'), once(server, 'error')]);
      return { server, event };
    } finally {
      process.seteuid!(0);
    }
  };
  expect(isOwnPort(port)).toBe(true);
  const other = await asStranger('::1', port);
  expect(other.event).not.toBe('listens');
  await one.stop();
  // Once the sidecar has stopped, its port is free, and the other user can take it.
  const next = await asStranger('127.0.0.1', port);
  expect([next.event, isOwnPort(port)]).toEqual(['listens', false]);
  next.server.close();
});
