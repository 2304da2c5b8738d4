/** Encrypts texts with one random key that only the system's keyring keeps. Without a keyring, nothing can be encrypted. */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { Secrets } from '../desktop.ts';
import { type Bus, Variant } from './bus.ts';

/** Reads the key from the keyring, creating one on first use. Null: this system has no keyring. */
export type KeySource = { name: string; fetch(): Promise<Uint8Array | null>; askOwner?(): Promise<boolean | null> };

const LABEL = 'Quib Vantle';
/** After typing the password, the user is not asked again for this long. */
const KNOWN_MS = 5 * 60_000;

/**
 * The keyring may have to ask the user for its password, so the wait is limited: `ready` resolves then, and the secrets become available
 * whenever the answer arrives.
 */
export function openSecrets(
  source: KeySource,
  { patience = 1500, report = (_problem: string) => {} } = {},
): { secrets: Secrets; ready: Promise<void> } {
  let key: Uint8Array | null = null;
  const { promise: opened, resolve: open } = Promise.withResolvers<void>();
  const fetched = source
    .fetch()
    .then((found) => {
      if (found && found.length !== 32) throw new Error('the stored key is damaged');
      key = found;
      if (key) open();
    })
    .catch((error: Error) => report(`The keyring gave no key: ${error.message}`));
  const usable = () => {
    if (!key) throw new Error('The system keyring is not available');
    return key;
  };
  let known = Number.NEGATIVE_INFINITY;
  let asking: Promise<boolean | null> | null = null;
  const ask = async () => {
    const isOwner = key ? ((await source.askOwner?.()) ?? null) : null;
    if (isOwner) known = performance.now();
    return isOwner;
  };
  const secrets: Secrets = {
    opened,
    async askOwner() {
      if (performance.now() - known < KNOWN_MS) return true;
      asking ??= ask().finally(() => (asking = null));
      return asking;
    },
    get available() {
      return key !== null;
    },
    get backend() {
      return key ? source.name : '';
    },
    encrypt(text) {
      const nonce = randomBytes(12);
      const cipher = createCipheriv('aes-256-gcm', usable(), nonce);
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([Buffer.of(FORMAT), nonce, cipher.getAuthTag(), sealed]);
    },
    decrypt(sealed) {
      const secret = usable();
      if (sealed[0] !== FORMAT || sealed.length < 29) throw new Error('This text is not encrypted');
      const decipher = createDecipheriv('aes-256-gcm', secret, sealed.subarray(1, 13), {
        authTagLength: 16,
      }).setAuthTag(sealed.subarray(13, 29));
      return Buffer.concat([decipher.update(sealed.subarray(29)), decipher.final()]).toString('utf8');
    },
  };
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, patience);
  });
  return { secrets, ready: Promise.race([fetched, limit]).finally(() => clearTimeout(timer)) };
}

const FORMAT = 1;

/** `othersReady` resolves once the other programs of ours that use the keyring have it open. */
export function systemKeyring(
  platform: NodeJS.Platform,
  bus: () => Promise<Bus | null>,
  othersReady = async (): Promise<void> => {},
): KeySource {
  return platform === 'linux'
    ? {
        name: 'secret-service',
        fetch: async () => fetchFromSecretService(await bus(), othersReady),
        askOwner: async () => askSecretService(await bus()),
      }
    : { name: platform === 'darwin' ? 'keychain' : 'credential-manager', fetch: fetchFromNativeStore };
}

const SERVICE = 'org.freedesktop.secrets';
const ROOT = '/org/freedesktop/secrets';
const IFACE = 'org.freedesktop.Secret';
const ATTRIBUTES = { application: 'quib-vantle', purpose: 'storage-key' };
/** The desktop's password prompt. */
const PROMPTER = 'org.gnome.keyring.SystemPrompter';
const BUS = { to: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', iface: 'org.freedesktop.DBus' };

const speakTo =
  (bus: Bus) =>
  (path: string, iface: string, member: string, signature: string, ...args: unknown[]) =>
    bus.call({ to: SERVICE, path, iface: `${IFACE}.${iface}`, member, signature, args, timeout: 30_000 });

/**
 * Makes the keyring ask for its password, which it does only when locked. If nothing can prompt, as on a desktop that gives its programs no
 * display, it would stay locked.
 */
async function askSecretService(bus: Bus | null): Promise<boolean | null> {
  if (!bus || !(await bus.has(SERVICE)) || !(await bus.has(PROMPTER))) return null;
  await bus.call({ ...BUS, member: 'StartServiceByName', signature: 'su', args: [PROMPTER, 0], timeout: 5000 });
  const call = speakTo(bus);
  const [open, locked] = (await call(ROOT, 'Service', 'SearchItems', 'a{ss}', ATTRIBUTES)) as [string[], string[]];
  const item = open[0] ?? locked[0];
  if (!item) return null;
  if (open[0]) {
    const [, prompt] = (await call(ROOT, 'Service', 'Lock', 'ao', [item.slice(0, item.lastIndexOf('/'))])) as [
      string[],
      string,
    ];
    await answered(bus, prompt);
  }
  const [, prompt] = (await call(ROOT, 'Service', 'Unlock', 'ao', [item])) as [string[], string];
  if (prompt === '/') return null; // the keyring has no password
  return answered(bus, prompt).then(
    () => true,
    () => false,
  );
}

/** Uses our own bus connection, so a keyring that hangs or waits for a password blocks nothing. */
async function fetchFromSecretService(bus: Bus | null, othersReady: () => Promise<void>): Promise<Uint8Array | null> {
  if (!bus || !(await bus.has(SERVICE))) return null;
  const call = speakTo(bus);
  const [, session] = (await call(ROOT, 'Service', 'OpenSession', 'sv', 'plain', new Variant('s', ''))) as [
    unknown,
    string,
  ];

  const unlock = async (object: string) => {
    const [, prompt] = (await call(ROOT, 'Service', 'Unlock', 'ao', [object])) as [string[], string];
    await answered(bus, prompt);
  };
  const stored = async () => {
    const [open, locked] = (await call(ROOT, 'Service', 'SearchItems', 'a{ss}', ATTRIBUTES)) as [string[], string[]];
    const item = open[0] ?? locked[0];
    if (!item) return null;
    if (!open.length) await unlock(item);
    const [[, , value]] = (await call(item, 'Item', 'GetSecret', 'o', session)) as [[string, Uint8Array, Uint8Array]];
    return Buffer.from(Buffer.from(value).toString(), 'base64');
  };
  // Other programs of ours ask for the password too, and the user may have typed it there.
  const found = await stored().catch(async (error: Error) => {
    await othersReady();
    const [open] = (await call(ROOT, 'Service', 'SearchItems', 'a{ss}', ATTRIBUTES)) as [string[]];
    if (open.length === 0) throw error;
    return stored();
  });
  if (found) return found;

  const readDefault = async () => ((await call(ROOT, 'Service', 'ReadAlias', 's', 'default')) as [string])[0];
  let collection = await readDefault();
  if (collection === '/') {
    // If two programs create the first keyring at once, some keyrings never answer the second one.
    await othersReady().catch(() => {});
    collection = await readDefault();
  }
  if (collection === '/') {
    const [made, prompt] = (await call(
      ROOT,
      'Service',
      'CreateCollection',
      'a{sv}s',
      { [`${IFACE}.Collection.Label`]: new Variant('s', 'Login') },
      'default',
    )) as [string, string];
    collection = made === '/' ? ((await answered(bus, prompt)) as string) : made;
  } else {
    await unlock(collection);
    const foundNow = await stored(); // some keyrings don't search locked collections
    if (foundNow) return foundNow;
  }
  const key = randomBytes(32);
  const mayReplace = false; // everything encrypted with a lost key is lost too
  const [, prompt] = (await call(
    collection,
    'Collection',
    'CreateItem',
    'a{sv}(oayays)b',
    {
      [`${IFACE}.Item.Label`]: new Variant('s', LABEL),
      [`${IFACE}.Item.Attributes`]: new Variant('a{ss}', ATTRIBUTES),
    },
    [session, Buffer.alloc(0), Buffer.from(key.toString('base64')), 'text/plain'],
    mayReplace,
  )) as [string, string];
  await answered(bus, prompt);
  return key;
}

/** Waits for the user's answer in the keyring's own window; "/" means that there is no prompt. */
async function answered(bus: Bus, prompt: string): Promise<unknown> {
  if (prompt === '/') return null;
  const { promise, resolve, reject } = Promise.withResolvers<unknown>();
  const off = await bus.listen(
    { from: SERVICE, path: prompt, iface: `${IFACE}.Prompt`, member: 'Completed' },
    ({ args: [dismissed, result] }) => (dismissed ? reject(new Error('it stayed locked')) : resolve(result)),
  );
  try {
    await bus.call({
      to: SERVICE,
      path: prompt,
      iface: `${IFACE}.Prompt`,
      member: 'Prompt',
      signature: 's',
      args: [''],
    });
    return await promise;
  } finally {
    off();
  }
}

async function fetchFromNativeStore(): Promise<Uint8Array> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  const entry = new AsyncEntry(LABEL, ATTRIBUTES.purpose);
  const stored = await entry.getPassword();
  if (stored) return Buffer.from(stored, 'base64');
  // A locked store has no password entry either, but throws when asked for the secret.
  if (await entry.getSecret()) throw new Error('the stored key is damaged');
  const key = randomBytes(32);
  await entry.setPassword(key.toString('base64'));
  return key;
}
