/*
 * Runs the release feed against a local HTTPS server, real signatures, real archives and a
 * temporary folder for installed versions. Each test signs entries into the list that the server
 * hands out. The feed then picks one and downloads it, and the test compares the error, the
 * requests and the folder's content with what it expects. The server reads the shared archive and
 * list at the moment of a request, so what a test changes after signing no longer matches the
 * signature's promise.
 */
import { execFileSync } from 'node:child_process';
import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { zstdCompressSync } from 'node:zlib';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { setLocalHosts } from '../base/http.ts';
import { authority, certificate, key } from '../base/testing/certificate.ts';
import { Installation } from './installation.ts';
import { type Release, ReleaseFeed } from './releases.ts';

/**
 * The feed under test is given the public half, so an entry passes only if it was signed with this
 * private key.
 */
const { publicKey, privateKey } = generateKeyPairSync('ed25519');
const trusted = publicKey.export({ type: 'spki', format: 'pem' }) as string;

let home: string;
let archive: Buffer;
let list: unknown[];
/** The connection is cut once, after this many bytes. */
let cutAfter = 0;
/**
 * The Range header of each archive request in order, undefined where the whole archive was asked
 * for.
 */
const asked: (string | undefined)[] = [];

const server = createServer({ key, cert: certificate }, (request, response) => {
  if (request.url === '/releases') return response.end(JSON.stringify(list));
  const { range } = request.headers;
  asked.push(range);
  // Without a Range header this is 0, and "bytes=500-" gives 500.
  const start = Number(/\d+/.exec(range ?? '')?.[0] ?? 0);
  if (range) response.writeHead(206, { 'content-range': `bytes ${start}-${archive.length - 1}/${archive.length}` });
  if (!cutAfter) return response.end(archive.subarray(start));
  response.write(archive.subarray(start, start + cutAfter));
  const looking = setInterval(() => {
    const place = join(home, 'versions');
    const part = existsSync(place) && readdirSync(place).find((name) => name.endsWith('.part'));
    if (part && statSync(join(place, part)).size > 0) response.destroy(); // before that, nothing has been written to disk
  }, 5);
  response.on('close', () => clearInterval(looking));
  // Reset as soon as the cut is arranged, so that the following request gets the rest in one
  // piece.
  cutAfter = 0;
});

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  // Port 0 lets the system choose a free port, so the name can be mapped only once the server
  // listens.
  setLocalHosts([{ name: 'site.test', address: '127.0.0.1', port, ca: authority, spki: '' }]);
});
afterAll(() => {
  setLocalHosts([]);
  server.closeAllConnections();
  server.close();
});
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'updates-'));
  mkdirSync(join(home, 'versions/1.9'), { recursive: true });
  // Version 1.9 counts as the running one in every test; here it also becomes the current one on
  // disk.
  new Installation(home).use('1.9');
  archive = pack('1.10');
  list = [];
  asked.length = 0;
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

/**
 * Random bytes hardly compress, so the archive stays well above the 500 bytes of the cut and the
 * 200 that one test overwrites.
 */
function pack(version: string): Buffer {
  const folder = mkdtempSync(join(tmpdir(), 'pack-'));
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ version }));
  writeFileSync(join(folder, 'program'), randomBytes(5000));
  const content = execFileSync('tar', ['-c', '-C', folder, '.'], { maxBuffer: 1e9 });
  rmSync(folder, { recursive: true });
  return zstdCompressSync(content);
}

/**
 * Size and hash are taken from the archive as it is now. Change the archive before this call to
 * get a consistent offer of bad content, or after it to get a mismatch.
 */
function offer(change: Partial<Release> = {}, by = privateKey): void {
  const release: Release = {
    kind: 'release',
    version: '1.10',
    platform: process.platform,
    arch: process.arch,
    url: 'program.tar.zst',
    size: archive.length,
    unpacked: 1000,
    sha256: createHash('sha256').update(archive).digest('hex'),
    ...change,
  };
  const payload = Buffer.from(JSON.stringify(release));
  // Ed25519 does its own hashing, so no digest is named. The signature covers the same bytes that
  // are sent.
  const signature = sign(null, payload, by).toString('base64');
  list.push({ version: 1, payload: payload.toString('base64'), signature });
}

/**
 * Every call builds a new feed, so nothing carries over in memory between finding a release and
 * fetching it.
 */
const feed = () => new ReleaseFeed('https://site.test/releases', trusted, new Installation(home), '1.9');
async function update(): Promise<string | undefined> {
  const release = await feed().newest();
  if (release) await feed().fetch(release, () => {});
  return release?.version;
}
/**
 * Sorted as text, which puts 1.10 before 1.9.
 */
const installed = () => readdirSync(join(home, 'versions')).sort();

// Compared by number, 1.10 beats 1.9.5 because 10 is more than 9. Both 2.0 entries would win if
// platform or architecture were ignored.
test('the newest version for this platform is downloaded, and an interrupted download resumes', async () => {
  offer();
  offer({ version: '1.9.5' });
  offer({ version: '1.9' });
  offer({ version: '2.0', arch: 'other' });
  offer({ version: '2.0', platform: 'other' });
  cutAfter = 500;
  expect(await update()).toBe('1.10');
  // One call to update makes both requests, so the download itself reconnects, and asks only for
  // what follows the first 500 bytes.
  expect(asked).toEqual([undefined, 'bytes=500-']);
  expect(installed()).toEqual(['1.10', '1.9']);
  expect(new Installation(home).named('current')).toBe('1.9'); // until told to switch
});

test('older versions are not offered', async () => {
  offer({ version: '1.8' });
  expect(await update()).toBeUndefined();
});

const stranger = generateKeyPairSync('ed25519').privateKey;
// Each row has the words for the title, a step that prepares the fault, and part of the expected
// error. Zeroing bytes 100 to 199 after the offer keeps the size, so only the hash can reveal it.
// The 3000 letters are offered after the swap, so size and hash agree and unpacking has to fail.
test.each<[string, () => void, string]>([
  ['signed by someone else', () => offer({}, stranger), 'not signed by its publisher'],
  [
    'modified in transit',
    () => void (offer(), (archive = Buffer.from(archive).fill(0, 100, 200))),
    'damaged or altered',
  ],
  [
    'longer than announced',
    () => void (offer(), (archive = Buffer.concat([archive, archive]))),
    'longer than its publisher says',
  ],
  ['not an archive', () => void ((archive = Buffer.alloc(3000, 'x')), offer()), 'could not be unpacked'],
  ['not the announced version', () => void ((archive = pack('1.8')), offer()), 'contains version 1.8'],
  ['too large for the disk', () => offer({ unpacked: 2 ** 52 }), 'not enough disk space'],
  [
    'refused by a full disk',
    () => {
      offer();
      // Must be the name that fetch gives its partial file: the version and 16 digits of the hash.
      // Writes then go through the link to /dev/full, which reports a full disk for each one.
      const name = `1.10-${createHash('sha256').update(archive).digest('hex').slice(0, 16)}.part`;
      symlinkSync('/dev/full', join(home, 'versions', name));
    },
    'not enough disk space',
  ],
  ['named like a path to another folder', () => offer({ version: '../../2.0' }), 'unknown format'],
])('an update that is %s leaves nothing behind, and the running version stays', async (_, prepare, reason) => {
  prepare();
  await expect(update()).rejects.toThrow(reason);
  // The partial file lives in the same folder, so this also shows that it was removed.
  expect(installed()).toEqual(['1.9']);
});

test('if the installer is killed, the old version stays and the next attempt works', async () => {
  offer();
  const release = (await feed().newest())!;
  const path = process.env.PATH;
  mkdirSync(join(home, 'bin'));
  writeFileSync(join(home, 'bin/tar'), '#!/bin/sh\nhead -c 100 >/dev/null\nkill -9 $$\n', { mode: 0o755 });
  process.env.PATH = `${home}/bin:${path}`;
  try {
    await expect(feed().fetch(release, () => {})).rejects.toThrow('could not be unpacked: SIGKILL');
  } finally {
    // Restored even if the expectation fails, because the second attempt and the packing for later
    // tests need the real tar.
    process.env.PATH = path;
  }
  expect(installed()).toEqual(['1.9']);
  expect(await update()).toBe('1.10');
  expect(JSON.parse(readFileSync(join(home, 'versions/1.10/package.json'), 'utf8'))).toEqual({ version: '1.10' });
  expect(existsSync(join(home, 'versions/1.10/program'))).toBe(true);
});
