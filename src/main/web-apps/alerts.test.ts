import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Caller } from '../calls/index.ts';
import { startMain } from '../shell/testing/main.ts';
import { type Alarm, Alarms } from './alarms.ts';
import { Speech } from './speech.ts';

let folder: string;
beforeEach(() => (folder = mkdtempSync(join(tmpdir(), 'alerts-'))));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

const DAY = 24 * 60 * 60;

test('alarms fire once and on time, even after months, a restart, or with a clock that is set back, and apps have separate ones', () => {
  vi.useFakeTimers({ now: 0 });
  const fired: string[] = [];
  const fire = ({ origin, id, title }: Alarm) => fired.push(`${new URL(origin).host} ${id} ${title}`);
  const file = join(folder, 'alarms.json');
  const alarms = new Alarms({ file, fire });
  const [notes, timer] = ['https://notes.test', 'https://timer.test'];
  alarms.schedule(notes, 'a', 60, 'Soon', '');
  alarms.schedule(notes, 'a', 90 * DAY, 'In spring', '');
  alarms.schedule(timer, 'a', 5, 'Tea', '');
  alarms.schedule(timer, 'b', 0, 'Now', '');
  expect(fired).toEqual(['timer.test b Now']);
  vi.advanceTimersByTime(5000);
  expect(fired.splice(0)).toEqual(['timer.test b Now', 'timer.test a Tea']);
  alarms.cancel(timer, 'a');
  alarms.cancel(timer, '');
  vi.advanceTimersByTime(89 * DAY * 1000);
  expect(fired).toEqual([]);
  vi.advanceTimersByTime(DAY * 1000);
  expect(fired.splice(0)).toEqual(['notes.test a In spring']);

  alarms.schedule(notes, 'b', 60, 'On time', '');
  vi.setSystemTime(0);
  alarms.schedule(timer, 'c', 120, 'Later', '');
  vi.advanceTimersByTime(90_000);
  expect(fired.splice(0)).toEqual(['notes.test b On time']);
  vi.advanceTimersByTime(30_000);
  expect(fired.splice(0)).toEqual(['timer.test c Later']);

  alarms.schedule(notes, 'c', 60, 'Missed', '');
  vi.clearAllTimers(); // the browser ends
  vi.setSystemTime(365 * DAY * 1000);
  new Alarms({ file, fire });
  new Alarms({ file, fire });
  expect(fired).toEqual(['notes.test c Missed']);
});

test.each([{}, { id: null }, { id: '' }])(
  "canceling without an alarm ID (%j) cancels all of the app's alarms",
  async (given) => {
    vi.stubEnv('QUIB_HOME', folder);
    await using main = startMain();
    const { calls, identities } = main.shell;
    const page = { url: 'https://notes.quibnet.test/' };
    const caller = { kind: 'page', page, identity: identities.default, origin: 'https://notes.quibnet.test' };
    const ask = (name: string, sent: object) => calls.call(caller as unknown as Caller, name, sent);
    const file = join(folder, '.quib-vantle/alarms.json');
    await ask('alarm.schedule', { id: 'a', delaySeconds: 60 });
    expect(readFileSync(file, 'utf8')).toContain('notes.quibnet.test a');
    await ask('alarm.cancel', given);
    expect(readFileSync(file, 'utf8').trim()).toBe('{}');
  },
);

test('speech treats its input as plain text, stops immediately, and reports only the current utterance', async () => {
  const states: string[] = [];
  const program = (name: string, script: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}`);
    chmodSync(join(folder, name), 0o755);
  };
  const said = join(folder, 'said');
  program('spd-say', 'exit 1'); // installed, but not the service behind it
  program('espeak-ng', `/bin/cat > '${said}'; [ "$(/bin/cat '${said}')" = long ] && exec /bin/sleep 1000; exit 0`);
  const speech = new Speech((state) => states.push(state), { env: { PATH: folder } });
  speech.start('long', '');
  await vi.waitFor(() => expect(existsSync(said) && readFileSync(said, 'utf8')).toBe('long'));
  speech.start('-w /tmp/x; $(id)', '');
  await vi.waitFor(() => expect(states).toEqual(['loading', 'playing', 'loading', 'playing', 'finished']));
  expect(readFileSync(said, 'utf8')).toBe('-w /tmp/x; $(id)');

  // A program that only passes the text to a service has to silence that too.
  program('spd-say', `echo "$@" >> '${said}'; [ "$1" = --stop ] || exec /bin/sleep 1000`);
  speech.start('--help', '');
  await vi.waitFor(() => expect(readFileSync(said, 'utf8')).toContain('-w -- --help\n'));
  speech.stop();
  await vi.waitFor(() => expect(readFileSync(said, 'utf8')).toContain('--stop\n'));
  expect(states.slice(5)).toEqual(['loading', 'playing', 'idle']);
});
