import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type Bus, connectBus } from './bus.ts';
import { installed, type PrivateBus, startPrivateBus } from './testing/private-bus.ts';
import { openSecrets, systemKeyring } from './secrets.ts';
import { whileBusy } from '../../shared/testing/while-busy.ts';

const missing = ['dbus-daemon', 'gnome-keyring-daemon'].filter((program) => !installed(program));

describe.skipIf(missing.length)(
  `secrets with a real keyring${missing.length ? ` (skipped: ${missing} not installed)` : ''}`,
  () => {
    let desktop: PrivateBus;
    beforeAll(async () => {
      desktop = await startPrivateBus();
    });
    afterAll(() => desktop.stop());
    const open = async (options = {}) => {
      const { secrets, ready } = openSecrets(
        systemKeyring('linux', () => connectBus(desktop.address)),
        options,
      );
      await ready;
      return secrets;
    };

    test('without a keyring nothing is encrypted, and with one, data can be decrypted after a restart', async () => {
      const without = await open();
      expect([without.available, without.backend]).toEqual([false, '']);
      expect(() => without.encrypt('x')).toThrow('not available');

      await desktop.startKeyring();
      const first = await open();
      expect([first.available, first.backend]).toEqual([true, 'secret-service']);
      const sealed = first.encrypt('Grüße 🔑');
      expect(Buffer.from(sealed).includes('Gr')).toBe(false);
      const later = await open();
      expect(later.decrypt(sealed)).toBe('Grüße 🔑');
      sealed[sealed.length - 1]! ^= 1;
      expect(() => later.decrypt(sealed)).toThrow();
    });
  },
);

describe.skipIf(missing.length)('secrets with a locked keyring', () => {
  test('an unanswered keyring prompt does not block the start', async () => {
    const desktop = await startPrivateBus();
    try {
      await desktop.startKeyring({ locked: true });
      const started = Date.now();
      const { secrets, ready } = openSecrets(
        systemKeyring('linux', () => connectBus(desktop.address)),
        { patience: 200 },
      );
      await ready;
      expect(Date.now() - started).toBeLessThan(whileBusy(1000));
      expect(secrets.available).toBe(false);
    } finally {
      desktop.stop();
    }
  });
});

test('a key that becomes visible only after unlocking the keyring is not replaced', async () => {
  const key = Buffer.alloc(32, 7).toString('base64');
  let isLocked = true;
  const answers: Record<string, () => unknown[]> = {
    OpenSession: () => ['', '/session'],
    SearchItems: () => [isLocked ? [] : ['/item'], []],
    ReadAlias: () => ['/collection'],
    Unlock: () => {
      isLocked = false;
      return [['/collection'], '/'];
    },
    GetSecret: () => [['/session', Buffer.alloc(0), Buffer.from(key)]],
  };
  const bus = {
    has: async () => true,
    call: async ({ member }: { member: string }) => answers[member]!(),
  } as unknown as Bus;
  const found = await systemKeyring('linux', async () => bus).fetch();
  expect(Buffer.from(found!).toString('base64')).toBe(key);
});

test('the first keyring is left to the engine if that creates one too', async () => {
  const called: string[] = [];
  let collection = '/';
  const answers: Record<string, () => unknown[]> = {
    OpenSession: () => ['', '/session'],
    SearchItems: () => [[], []],
    ReadAlias: () => [collection],
    Unlock: () => [[collection], '/'],
    CreateItem: () => ['/item', '/'],
  };
  const bus = {
    has: async () => true,
    async call({ member }: { member: string }) {
      called.push(member);
      return answers[member]!();
    },
  } as unknown as Bus;
  const engineReady = async () => void (collection = '/collection');
  expect(await systemKeyring('linux', async () => bus, engineReady).fetch()).toHaveLength(32);
  expect(called.at(-1)).toBe('CreateItem');
});

test.each([
  ['its owner', true, false, true],
  ['someone who does not know its password', true, true, false],
  ['a desktop where nothing can ask, and which keeps it open', false, false, null],
])('the keyring asks %s', async (_, canAsk, isDismissed, expected) => {
  const called: string[] = [];
  let completed = (_: { args: unknown[] }) => {};
  const answers: Record<string, () => unknown[]> = {
    StartServiceByName: () => {
      if (!canAsk) throw new Error('no display');
      return [1];
    },
    SearchItems: () => [['/login/1'], []],
    Lock: () => [['/login'], '/'],
    Unlock: () => [[], '/prompt'],
    Prompt: () => {
      setImmediate(() => completed({ args: [isDismissed, []] }));
      return [];
    },
  };
  const bus = {
    has: async () => true,
    async call({ member }: { member: string }) {
      called.push(member);
      return answers[member]!();
    },
    async listen(_: unknown, listener: typeof completed) {
      completed = listener;
      return () => {};
    },
  } as unknown as Bus;
  const answer = await systemKeyring('linux', async () => bus).askOwner!().catch(() => null);
  expect([answer, called.includes('Lock')]).toEqual([expected, canAsk]);
});
