import { expect, test } from 'vitest';
import type { Cookie } from '../../platform/index.ts';
import {
  answerJar,
  captureJar,
  cookieToSet,
  foundJar,
  type Jar,
  type JarState,
  type JarUpload,
  jarOf,
  joinJar,
  keyOf,
  receiveJar,
  restartJar,
} from './cookie-jar.ts';
import { firstLoss, type Step } from './testing/hostile.ts';

const NOW = 1_000_000_000_000;
const cookie = (name: string, value: string, more: Partial<Cookie> = {}): Cookie => ({
  name,
  value,
  domain: 'site.example',
  path: '/',
  secure: true,
  httpOnly: true,
  sameSite: 'lax',
  ...(name === 'keeps' && { expirationDate: NOW / 1000 + 9_000_000 }),
  ...more,
});

type Device = { cookies: Cookie[]; onDisk: Cookie[]; state: JarState; isLeft?: boolean };

/** Runs the steps with three devices on one site, which has a persistent cookie and a session cookie. */
function play(steps: readonly Step[]): string | undefined {
  let count = 0;
  let jar: Jar | null = null;
  const took: Record<number, string> = {};
  const wire: { upload: JarUpload; from: number }[] = [];
  const made: Cookie[] = [];
  /** Values that must not come back, because their user replaced them or signed out. */
  const dead = new Set<string>();
  const signOuts = new Set<string>();
  const devices: Device[] = [0, 1, 2].map(() => ({ cookies: [], onDisk: [], state: joinJar([]) }));

  const untouched = new Map(devices.map((device) => [device, device.state]));
  const store = (upload: JarUpload, from: number): boolean => {
    if (took[from] === upload.id) return true;
    if (jar && upload.version <= jar.version) return false;
    took[from] = upload.id;
    jar = { version: upload.version, cookies: upload.cookies };
    return true;
  };
  const look = (device: Device) => {
    const { state, next } = captureJar(device.state, device.cookies, NOW);
    device.state = state;
    return next;
  };
  const fetch = (device: Device) => {
    const { state, set, remove } = receiveJar(device.state, device.cookies, jar, NOW);
    const changed = new Set([...set, ...remove].map(keyOf));
    device.state = state;
    device.cookies = [...device.cookies.filter((one) => !changed.has(keyOf(one))), ...set];
  };
  const send = (device: Device, from: number, isLost = false) => {
    for (let next = look(device); next !== 'nothing'; next = look(device)) {
      if (next === 'fetch') fetch(device);
      else if (isLost) return void wire.push({ upload: device.state.upload!, from });
      else {
        const taken = store(device.state.upload!, from);
        // What the engine lost was only in this upload, so values that it replaced here, which others still use, may come back.
        if (device.isLeft && !taken) {
          for (const name of ['keeps', 'ends']) signOuts.add(name);
          dead.clear();
        }
        device.isLeft = false;
        device.state = answerJar(device.state, taken);
      }
    }
  };
  const drop = (device: Device, name: string) => {
    device.state = foundJar(device.state); // with a page that was requested for this
    for (const gone of device.cookies.filter((one) => one.name === name)) dead.add(name + gone.value);
    device.cookies = device.cookies.filter((one) => one.name !== name);
  };
  const act: Record<string, (device: Device, step: Step) => void> = {
    bring: (device, step) => {
      if (device.state !== untouched.get(device) || device.cookies.length > 0) return;
      device.cookies = ['keeps', 'ends'].map((name) => cookie(name, `was ${step.device}`));
      device.state = joinJar(device.cookies);
    },
    signIn: (device, { pick }) => {
      const next = cookie(pick % 2 ? 'keeps' : 'ends', `in ${++count}`);
      drop(device, next.name);
      device.cookies = [...device.cookies, next];
      made.push(next);
    },
    signOut: (device, { pick }) => {
      const name = pick % 2 ? 'keeps' : 'ends';
      if (device.cookies.some((one) => one.name === name)) signOuts.add(name);
      drop(device, name);
      look(device);
    },
    send: (device, step) => send(device, step.device),
    lose: (device, step) => send(device, step.device, true),
    late: (_, { pick }) => {
      const [old] = wire.splice(pick % (wire.length || 1), 1);
      if (old) store(old.upload, old.from);
    },
    visit: fetch,
    engineSaves: (device) => (device.onDisk = device.cookies),
    crash: (device) => {
      const next = look(device);
      // Any browser can lose a last-moment change that is in no upload yet.
      if (next === 'fetch' || (next === 'send' && device.state.upload?.cookies !== device.cookies)) return;
      device.isLeft ||= next === 'send';
      device.cookies = device.onDisk.filter(({ name }) => name !== 'ends');
      // The engine itself restored these, and no other device knows about the site.
      if (!jar) for (const { name, value } of device.cookies) dead.delete(name + value);
      device.state = restartJar(structuredClone(device.state), device.cookies);
    },
    quit: (device, step) => {
      device.onDisk = device.cookies;
      act.crash!(device, step);
    },
  };
  for (const step of steps) act[step.op]!(devices[step.device]!, step);
  for (let round = 0; round < 3; round++)
    for (const [index, device] of devices.entries()) {
      send(device, index);
      fetch(device);
      send(device, index);
    }

  const brought = new Set(devices[0]!.cookies.map(({ value }) => value).filter((value) => value.startsWith('was')));
  if (brought.size > 1) return 'the sign-ins of two devices are mixed';
  for (const name of ['keeps', 'ends']) {
    const values = devices.map(({ cookies }) => cookies.find((one) => one.name === name)?.value);
    if (values.some((value) => value && dead.has(name + value))) return 'what was signed out of or replaced is back';
    if (new Set(values).size > 1) return 'the devices stay apart';
    if (!values[0] && made.some((one) => one.name === name) && !signOuts.has(name)) return 'a sign-in is lost';
  }
  return undefined;
}

test('after any failure, a sign-in reaches all devices and a sign-out is never undone', () => {
  const ops = [
    'bring',
    'bring',
    'signIn',
    'signIn',
    'signOut',
    'send',
    'send',
    'send',
    'visit',
    'visit',
    'quit',
    'engineSaves',
    'crash',
    'lose',
    'late',
  ];
  expect(firstLoss({ ops, devices: 3, play }, 20_000)).toBe('');
});

const agreedOn = (...cookies: Cookie[]): JarState => receiveJar(joinJar([]), [], { version: 7, cookies }, NOW).state;

test('an expired cookie is not a sign-out, and a renewed one is sent at most once a day', () => {
  const signIn = cookie('keeps', 'in', { expirationDate: NOW / 1000 + 100_000 });
  const later = NOW + 100_001_000;
  expect(captureJar(agreedOn(signIn), [], later).next).toBe('fetch');
  expect(captureJar(agreedOn(signIn), [], NOW).next).toBe('send');

  const putOff = (seconds: number) => ({ ...signIn, expirationDate: signIn.expirationDate! + seconds });
  expect(captureJar(agreedOn(signIn), [putOff(3600)], NOW).next).toBe('nothing');
  expect(captureJar(agreedOn(signIn), [putOff(90_000)], NOW).next).toBe('send');
});

test('a device whose clock is ahead does not sign out the others', () => {
  const signIn = cookie('keeps', 'in', { expirationDate: NOW / 1000 + 3600 });
  const choice = cookie('language', 'en');
  const ahead = (hours: number) => {
    const now = NOW + hours * 3_600_000;
    const { state, set } = receiveJar(joinJar([]), [], { version: 7, cookies: [signIn] }, now);
    return [set, captureJar(state, [choice], now).state.upload?.cookies];
  };
  expect(ahead(6)).toEqual([[], [choice, signIn]]);
  expect(ahead(24 * 5)).toEqual([[], [choice]]);
});

test('a service that lost its cookie jars gets the newest one again', () => {
  const signIn = cookie('keeps', 'in');
  for (const jar of [null, { version: 3, cookies: [cookie('keeps', 'old')] }]) {
    const { state, set, remove } = receiveJar(agreedOn(signIn), [signIn], jar, NOW);
    expect([set, remove]).toEqual([[], []]);
    expect(captureJar(state, [signIn], NOW).state.upload).toMatchObject({ version: 8, cookies: [signIn] });
  }
});

test('each cookie is synced for the site it was set for, or not at all', () => {
  const of = (more: Partial<Cookie>) => jarOf(cookie('sid', '1', more), 'service.example');
  expect(of({ domain: '.site.example' })).toBe('site.example');
  expect(of({ domain: 'www.site.example' })).toBe('www.site.example');
  expect(of({ domain: 'myservice.example' })).toBe('myservice.example');
  const staying = [{ domain: 'service.example' }, { domain: '.chat.service.example' }, { name: '_GA_X' }];
  for (const more of [...staying, { partitioned: true as const }]) expect(of(more)).toBeNull();

  const forOneHost = cookieToSet(cookie('sid', '1', { domain: 'site.example', path: '/in' }));
  expect(forOneHost).toMatchObject({ url: 'https://site.example/in', path: '/in' });
  expect(forOneHost).not.toHaveProperty('domain');
  expect(cookieToSet(cookie('sid', '1', { domain: '.site.example' }))).toHaveProperty('domain', '.site.example');
});
