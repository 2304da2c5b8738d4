/*
 * Runs the installer against a local HTTPS server that answers as site.test and serves both the
 * list of tools and the archive. The variables `offered`, `archive`, `downloads` and `isDown` are
 * shared between server and tests: `offer` fills the first two with a freshly packed tool, and the
 * tests read or set the others. Before each test there is a new root folder and version 1.0 is on
 * offer. Installed tools are really executed, so the tests cover the path from download to running
 * program.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { zstdCompressSync } from 'node:zlib';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { ToolProgress } from '../../shared/bridge/tools.ts';
import { setLocalHosts } from '../base/http.ts';
import { authority, certificate, key } from '../base/testing/certificate.ts';
import {
  bundledEnv,
  ensureTools,
  findTool,
  installedVersion,
  resolveBundledBinary,
  whenToolReady,
} from './installer.ts';
import { clearManifestCache } from './manifest.ts';

const manifest = 'https://site.test/tools.json';
const offered: Record<string, { version: string; archives: Record<string, object> }> = {};
let archive: Buffer;
let downloads = 0;
let isDown = false;

/**
 * Any address other than the list counts as a download of the archive, whatever its name.
 * Destroying the response makes the client see a broken connection rather than an HTTP error.
 */
const server = createServer({ key, cert: certificate }, (request, response) => {
  if (isDown) return void response.destroy();
  if (request.url === '/tools.json') return void response.end(JSON.stringify({ tools: offered }));
  downloads++;
  response.end(archive);
});

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  const { port } = server.address() as AddressInfo;
  setLocalHosts([{ name: 'site.test', address: '127.0.0.1', port, ca: authority, spki: '' }]);
});
afterAll(() => {
  setLocalHosts([]);
  // Connections kept open for reuse would otherwise delay the closing of the server.
  server.closeAllConnections();
  server.close();
});

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'tools-'));
  [downloads, isDown] = [0, false];
  offer('1.0');
});

/**
 * Packs a script that prints its version. `sha256` replaces the true hash to imitate an altered
 * archive, and `tarArgs` come before the folder name so that they can change the stored paths.
 */
function offer(version: string, { tarArgs = [] as string[], sha256 = '' } = {}): void {
  const folder = mkdtempSync(join(tmpdir(), 'pack-'));
  const bin = join(folder, `gh-${version}/bin`);
  mkdirSync(bin, { recursive: true });
  writeFileSync(join(bin, 'gh'), `#!/bin/sh\necho ${version}\n`);
  chmodSync(join(bin, 'gh'), 0o755);
  archive = zstdCompressSync(execFileSync('tar', ['-c', '-C', folder, ...tarArgs, `gh-${version}`]));
  rmSync(folder, { recursive: true });
  offered.gh = {
    version,
    archives: {
      [`${process.platform}-${process.arch}`]: {
        url: 'gh.tar.zst',
        size: archive.length,
        unpacked: 1000,
        sha256: sha256 || createHash('sha256').update(archive).digest('hex'),
      },
    },
  };
  // The list is cached for an hour, so without this the installer would not see the new version.
  clearManifestCache();
}

const ensure = (onProgress?: (progress: ToolProgress) => void) =>
  ensureTools(root, ['gh'], { manifest, ...(onProgress && { onProgress }) });
const run = () => execFileSync(findTool(root, 'gh')!).toString().trim();

test("a tool is downloaded once for all callers, updated, and preferred over the system's version", async () => {
  const phases: string[] = [];
  // The first call registers its download before the others run, so they join it and the count
  // stays at 1.
  await Promise.all([ensure(({ phase }) => phases.push(phase)), ensure(), ensure()]);
  expect([run(), downloads, phases.at(-1)]).toEqual(['1.0', 1, 'done']);
  await ensure();
  expect(downloads).toBe(1);
  offer('1.1');
  await ensure();
  expect([run(), installedVersion(root, 'gh')]).toEqual(['1.1', '1.1']);
  // Just gh is installed, so one folder precedes the given path. npx belongs to node, which isn't
  // there, so its bare name comes back.
  expect(bundledEnv(root, '/bin').PATH).toBe(`${join(root, 'gh/1.1/gh-1.1/bin')}:/bin`);
  expect(resolveBundledBinary('npx', root)).toBe('npx');
});

// Each entry prepares a faulty version 1.1 while 1.0 is installed. In the last one the archive is
// emptied after `offer`, so the listed size and hash still describe the full one.
test.each<[string, () => void, string]>([
  ['modified', () => offer('1.1', { sha256: 'a'.repeat(64) }), 'damaged or altered'],
  [
    'unpacked outside its folder',
    () => offer('1.1', { tarArgs: ['-P', '--transform=s,^,../../../,'] }),
    'could not be unpacked',
  ],
  [
    'too large for the disk',
    () => {
      offer('1.1');
      // The download is written to this path, and /dev/full answers writes with "no space left".
      // The gh folder already exists because 1.0 was installed first.
      symlinkSync('/dev/full', join(root, 'gh/.1.1.part'));
    },
    'not enough disk space',
  ],
  ['empty', () => void (offer('1.1'), (archive = Buffer.alloc(0))), 'incomplete'],
])(
  'a download that is %s is reported in one sentence, and the old version stays',
  async (_, prepare, reason) => {
    await ensure();
    prepare();
    await expect(ensure()).rejects.toThrow(reason);
    // The exact listing also proves that no partial download or temporary folder is left behind.
    expect([run(), readdirSync(join(root, 'gh')).sort()]).toEqual(['1.0', ['.installed', '1.0']]);
    // Three levels up from the temporary folder in ROOT/gh is the parent of ROOT, where the
    // transformed paths would have landed.
    expect(existsSync(join(root, '../gh-1.1'))).toBe(false);
  },
  60_000,
);

test('offline, an installed tool works and a missing one reports the reason', async () => {
  await ensure();
  isDown = true;
  // With the cached list gone, the next call has to use the broken connection and fall back to the
  // installed version.
  clearManifestCache();
  await ensure();
  // The reason for this failure is remembered, and `whenToolReady` returns it below.
  await expect(ensureTools(root, ['cloudflared'], { manifest })).rejects.toThrow();
  expect(await whenToolReady(root, 'gh')).toBeNull();
  expect(await whenToolReady(root, 'cloudflared')).toBe(
    '"cloudflared" could not be downloaded: the connection failed.',
  );
});
