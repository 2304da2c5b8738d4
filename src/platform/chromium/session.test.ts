import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import { type AddressInfo, connect as connectPlain, createServer as createPlain } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { connect } from 'node:tls';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Contents } from '../contents.ts';
import type { CertificateProblem, DownloadItem, PermissionRequest } from '../session.ts';
import type { Window } from '../window.ts';
import { openGuest, serveSite, startTestPlatform, type TestPlatform } from './testing/site.ts';

const soon = { timeout: 20_000 };
const OPEN_FILES = [
  ['/plan.svg', 'image/svg+xml', 'plan.svg'],
  ['/notes.txt', 'text/plain', 'notes.txt'],
  ['/feed.xml', 'text/xml', 'feed.xml'],
  ['/totals', 'application/json', 'totals.json'],
] as const;
const contentOf = (type: string) =>
  type.endsWith('xml') ? '<svg xmlns="http://www.w3.org/2000/svg"><circle r="90"/></svg>' : '{}';
let platform: TestPlatform;
let window: Window;
let site: Awaited<ReturnType<typeof serveSite>>;
let files: string;
let theme: 'light' | 'dark' = 'dark';
type Identity = { key: string; certificate: string };
// The test service can create certificates; this folder must not depend on it otherwise.
const service = new URL('../../../service/certificate.ts', import.meta.url).href;
const { makeAuthority, makeCertificate } = (await import(service)) as {
  makeAuthority(name: string): Identity;
  makeCertificate(names: string[], authority: Identity & { name: string }): Identity;
};
const serveSecure = (issuer: string) => {
  const { key, certificate } = makeCertificate(['secure.quib.test'], { ...makeAuthority(issuer), name: issuer });
  return createServer({ key, cert: certificate }, (request, response) => {
    response
      .writeHead(200, { 'content-type': 'text/html' })
      .end(`<title>${request.url}</title><body style="background: #f00">${issuer}`);
  });
};
const [secure, stranger] = [serveSecure('Nobody'), serveSecure('Mallory')];
/** Simulates an interceptor that answers browsers itself and passes everything else through; only browsers ask for HTTP/2. */
let isIntercepted = false;
const way = createPlain((socket) => {
  socket.on('error', () => {});
  socket.once('data', (hello) => {
    const { port } = (isIntercepted && hello.includes('\x02h2') ? stranger : secure).address() as AddressInfo;
    const on = connectPlain(port, '127.0.0.1', () => on.write(hello));
    on.on('error', () => socket.destroy());
    socket.pipe(on).pipe(socket);
  });
});
const listen = (server: ReturnType<typeof createPlain>) =>
  new Promise<number>((resolve) =>
    server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port)),
  );

beforeAll(async () => {
  files = mkdtempSync(join(tmpdir(), 'downloads-'));
  site = await serveSite({
    '/page': '<title>Page</title><a id="link" href="/file">file</a>',
    '/file': (_request, response) =>
      void response.writeHead(200, { 'content-disposition': 'attachment; filename="report.pdf"' }).end('content'),
    ...Object.fromEntries(
      ['/plain.png', '/caf%C3%A9.png', '/100%.png', '/a%22b.png'].map((path) => [path, '<title>Page</title>']),
    ),
    ...Object.fromEntries(
      OPEN_FILES.map(([path, type]) => [
        path,
        (_request, response) =>
          void response.writeHead(200, { 'content-type': type, 'cache-control': 'no-store' }).end(contentOf(type)),
      ]),
    ),
    '/slow': (_request, response) => {
      response.writeHead(200, {
        'content-disposition': 'attachment; filename="slow.bin"',
        'content-length': '1000000',
      });
      response.write(Buffer.alloc(100_000));
    },
  });
  const [port] = await Promise.all([way, secure, stranger].map(listen));
  platform = await startTestPlatform({
    theme: () => theme,
    hostRules: [`MAP secure.quib.test 127.0.0.1:${port}`],
    switches: ['--use-fake-device-for-media-stream'],
  });
  window = platform.openWindow();
}, 90_000);
afterAll(async () => {
  await platform?.end();
  site?.close();
  for (const server of [way, secure, stranger]) server.close();
  rmSync(files, { recursive: true });
}, 30_000);

test('an untrusted certificate is rejected by default, and otherwise the user is asked once', async () => {
  const { default: session } = platform.sessions;
  const guest = await openGuest(platform, window, `${site.origin}/page`);
  await guest.settled();
  const load = async (path: string) =>
    (await guest.during(() => guest.view(`load('https://secure.quib.test${path}')`))).map(([event]) => event);
  expect(await load('/a')).toContain('load-failed');

  const asked: CertificateProblem[] = [];
  let verdict: boolean | Promise<boolean> = false;
  session.onCertificateError((problem) => {
    asked.push(problem);
    return verdict;
  });
  expect(await load('/a')).toContain('load-failed');
  const known = asked[0]!.certificate;
  expect(asked[0]).toMatchObject({ contents: guest.page, url: 'https://secure.quib.test/a' });
  expect(known).toMatchObject({ fingerprint: expect.stringMatching(/^sha256\/.{44}$/), issuer: 'Nobody' });
  expect(known.validExpiry).toBeGreaterThan(Date.now() / 1000);

  // If the answer takes long, the page has failed by then, and can still continue.
  const later = Promise.withResolvers<boolean>();
  verdict = later.promise;
  expect(await load('/a')).toContain('load-failed');
  later.resolve(true);
  await expect.poll(() => guest.page.title, soon).toBe('/a');
  expect(await load('/b')).not.toContain('load-failed');
  expect(asked).toHaveLength(2);

  // Trusting one certificate does not mean trusting someone who shows a different one only to the engine.
  isIntercepted = true;
  secure.closeAllConnections();
  const { port } = way.address() as AddressInfo;
  const seen = await new Promise<string>((resolve) => {
    const socket = connect(
      { port, host: '127.0.0.1', servername: 'secure.quib.test', rejectUnauthorized: false },
      () => {
        resolve(socket.getPeerX509Certificate()!.issuer);
        socket.destroy();
      },
    );
  });
  expect(seen).toContain('Nobody');
  session.onCertificateError((problem) => {
    asked.push(problem);
    return problem.certificate.fingerprint === known.fingerprint;
  });
  expect(await load('/c')).toContain('load-failed');
  expect(asked.at(-1)!.certificate.issuer).toBe('Mallory');
  isIntercepted = false;
  stranger.closeAllConnections();
}, 90_000);

test('permissions are denied without a handler, and otherwise follow its answer, even later', async () => {
  const { default: session } = platform.sessions;
  session.onCertificateError(() => true);
  const guest = await openGuest(platform, window, 'https://secure.quib.test/media');
  await guest.settled();
  const listen = () =>
    guest.page.run(
      `navigator.mediaDevices.getUserMedia({ audio: true }).then((stream) => stream.getTracks().length, (error) => error.name)`,
      { gesture: true },
    );
  expect(await listen()).toBe('NotAllowedError');

  const asked: PermissionRequest[] = [];
  session.onPermissionRequest(async (request) => {
    asked.push(request);
    await new Promise((resolve) => setTimeout(resolve, 200));
    return true;
  });
  expect(await listen()).toBe(1);
  expect(asked[0]).toMatchObject({ contents: guest.page, permission: 'media', mainFrame: true });
  session.onPermissionRequest(() => false);
  expect(await listen()).toBe('NotAllowedError');

  // A page that only queries a permission gets the earlier decision.
  const looks = () =>
    guest.page.run(
      `Promise.all(['microphone', 'geolocation'].map(async (name) => (await navigator.permissions.query({ name })).state))`,
    );
  expect(await looks()).toEqual(['prompt', 'prompt']);
  session.onPermissionCheck((permission, origin) =>
    permission === 'media' && origin === 'https://secure.quib.test'
      ? 'allow'
      : permission === 'geolocation'
        ? 'block'
        : 'ask',
  );
  expect(await looks()).toEqual(['granted', 'denied']);
  session.onPermissionCheck(null);
}, 90_000);

test('MIDI access needs permission, which applies only to the page that got it', async () => {
  const { default: session } = platform.sessions;
  session.onCertificateError(() => true);
  const guest = await openGuest(platform, window, 'https://secure.quib.test/music');
  await guest.settled();
  // Ignores whether this machine has MIDI at all.
  const isRefused = () =>
    guest.page.run(`navigator.requestMIDIAccess().then(() => false, ({ name }) => name === 'NotAllowedError')`);
  session.onPermissionRequest(() => false);
  expect(await isRefused()).toBe(true);
  session.onPermissionRequest(({ permission }) => permission === 'midi');
  expect(await isRefused()).toBe(false);
  session.onPermissionRequest(() => false);
  await guest.during(() => guest.view(`load('https://secure.quib.test/again')`));
  await expect.poll(isRefused, soon).toBe(true);
  expect(await guest.page.run('navigator.wakeLock.request().then(({ type }) => type)')).toBe('screen'); // harms nobody
}, 90_000);

test('a page can share itself, without the window around it, and is told when the user stops that', async () => {
  const { default: session } = platform.sessions;
  session.onCertificateError(() => true);
  session.onDisplayMedia(null);
  const guest = await openGuest(
    platform,
    window,
    'https://secure.quib.test/share',
    'position: fixed; inset: 100px 50px 50px 300px',
  );
  await guest.settled();
  const share = () =>
    guest.page.run(
      `(async () => {
    const stream = await navigator.mediaDevices.getDisplayMedia({ video: true });
    const film = Object.assign(document.createElement('video'), { srcObject: stream, muted: true });
    await film.play();
    const canvas = document.createElement('canvas');
    const brush = canvas.getContext('2d', { willReadFrequently: true });
    const corners = () => {
      [canvas.width, canvas.height] = [film.videoWidth, film.videoHeight];
      brush.drawImage(film, 0, 0);
      return [[4, canvas.height - 5], [canvas.width - 5, canvas.height - 5]].map(([x, y]) => brush.getImageData(x, y, 1, 1).data[1] < 80);
    };
    while (!corners().every(Boolean)) await new Promise((resolve) => setTimeout(resolve, 100));
    for (const track of stream.getTracks()) track.stop();
    return 'red to its corners';
  })().catch((error) => error.name)`,
      { gesture: true },
    );
  expect(await share()).toBe('NotAllowedError');
  session.onDisplayMedia(async ({ origin }) => (origin === 'https://secure.quib.test' ? 'this-tab' : null));
  expect(await share()).toBe('red to its corners');
  await expect.poll(() => window.contents.run('quibShares.size'), soon).toBe(0);

  const hold = `navigator.mediaDevices.getDisplayMedia().then((stream) => {
    document.title = 'live';
    stream.getTracks()[0].onended = ({ target }) => { document.title = target.readyState; };
  })`;
  await guest.page.run(hold, { gesture: true });
  await window.contents.run('for (const share of quibShares.values()) share.end()');
  await expect.poll(() => guest.page.run('document.title'), soon).toBe('ended');
}, 90_000);

test("pages follow the browser's theme, even when it changes", async () => {
  const guest = await openGuest(platform, window, `${site.origin}/page`);
  await guest.settled();
  const dark = () => guest.page.run(`matchMedia('(prefers-color-scheme: dark)').matches`);
  expect(await dark()).toBe(true);
  theme = 'light';
  platform.themeChanged();
  await expect.poll(dark, soon).toBe(false);
}, 90_000);

test('a popup can be closed by the main process', async () => {
  const guest = await openGuest(platform, window, `${site.origin}/page`);
  await guest.settled();
  const opened = new Promise<Contents>((resolve) => guest.page.setOpenPolicy(() => 'popup', resolve));
  await guest.page.run(`globalThis.popup = open('/page'); 0`, { gesture: true });
  const popup = await opened;
  await expect.poll(() => popup.title, soon).toBe('Page');
  popup.close();
  await expect.poll(() => popup.destroyed, soon).toBe(true);
  await expect.poll(() => guest.page.run('popup.closed'), soon).toBe(true);
}, 90_000);

test('downloads go where the listener says, never overwrite a file, and leave nothing if canceled', async () => {
  const { default: session } = platform.sessions;
  const guest = await openGuest(platform, window, `${site.origin}/page`);
  await guest.settled();
  const items: DownloadItem[] = [];
  const ends: string[] = [];
  const end = session.onDownload((item) => {
    items.push(item);
    if (item.cancelled) return;
    item.savePath = join(files, item.suggestedName);
    item.on('done', ({ state }) => ends.push(state));
  });
  const click = () => guest.page.run(`document.getElementById('link').click()`, { gesture: true });
  writeFileSync(join(files, 'report.pdf'), 'older');
  await click();
  await expect.poll(() => ends, soon).toEqual(['completed']);
  expect(items[0]).toMatchObject({
    contents: guest.page,
    url: `${site.origin}/file`,
    suggestedName: 'report.pdf',
    mimeType: 'application/pdf',
    received: 7,
    savePath: join(files, 'report (1).pdf'),
  });
  expect([readFileSync(join(files, 'report.pdf'), 'utf8'), readFileSync(items[0]!.savePath, 'utf8')]).toEqual([
    'older',
    'content',
  ]);

  const guard = session.onDownload((item) => item.cancel(), { first: true });
  await click();
  await expect.poll(() => items.length, soon).toBe(2);
  expect(items[1]!.cancelled).toBe(true);
  guard();

  await guest.page.run(`document.getElementById('link').href = '/slow'`);
  await click();
  await expect.poll(() => items[2]?.received, soon).toBeGreaterThan(0);
  items[2]!.cancel();
  await expect.poll(() => ends, soon).toEqual(['completed', 'cancelled']);
  expect(readdirSync(files).toSorted()).toEqual(['report (1).pdf', 'report.pdf']);
  expect(readdirSync(join(platform.userData, 'engine/vantle-downloads'))).toEqual([]);

  // Many sites start a download in a frame that never shows a document.
  await guest.page.run(
    `document.body.append(Object.assign(document.createElement('iframe'), { src: '/file', hidden: true })); 0`,
  );
  await expect.poll(() => items[3]?.contents, soon).toBe(guest.page);
  end();
}, 90_000);

test('an image saved from its page keeps its name, even with special characters', async () => {
  const guest = await openGuest(platform, window, `${site.origin}/page`);
  await guest.settled();
  const names: string[] = [];
  const end = platform.sessions.default.onDownload((item) => {
    names.push(item.suggestedName);
    item.cancel();
  });
  for (const path of ['/plain.png', '/caf%C3%A9.png', '/100%.png', '/a%22b.png']) {
    const { length } = names;
    guest.page.download(site.origin + path);
    await expect.poll(() => names.length, soon).toBeGreaterThan(length);
  }
  expect(names).toEqual(['plain.png', 'café.png', '100%.png', 'a_b.png']);
  expect(guest.page.url).toBe(`${site.origin}/page`);
  end();
}, 90_000);

test('a file that is open in place of a page is saved as it is', async () => {
  const guest = await openGuest(platform, window, `${site.origin}/page`);
  await guest.settled();
  const saved: unknown[] = [];
  const end = platform.sessions.default.onDownload((item) => {
    item.savePath = join(files, `open-${item.suggestedName}`);
    item.on('done', () => saved.push([item.suggestedName, readFileSync(item.savePath, 'utf8')]));
  });
  guest.page.downloadFile(); // a web page is no file
  const long = `data:image/svg+xml,${encodeURIComponent(contentOf('xml'))}${'%20'.repeat(40_000)}`;
  for (const [address, type, name] of [
    ...OPEN_FILES.map(([path, ...rest]) => [`${site.origin}${path}#part`, ...rest] as const),
    [long, 'xml', 'download.svg'] as const,
  ]) {
    await guest.during(() => guest.view(`load(${JSON.stringify(address)})`));
    guest.page.downloadFile();
    await expect.poll(() => saved.length, soon).toBe(1);
    expect(saved.splice(0)).toEqual([[name, expect.stringContaining(contentOf(type))]]);
  }
  end();
}, 90_000);

test('a page stays where it is if a file that should be saved from it never comes', async () => {
  const guest = await openGuest(platform, window, `${site.origin}/page`);
  await guest.settled();
  const problems: unknown[] = [];
  const end = platform.sessions.default.onDownload((item) => {
    item.savePath = join(platform.userData, item.suggestedName);
    item.on('done', () => problems.push(item.suggestedName, item.problem));
  });
  guest.page.download(`${site.origin}/missing/plan.pdf`);
  await expect.poll(() => problems, soon).toEqual(['plan.pdf', 'server']);
  guest.page.download('http://127.0.0.1:1/map.pdf');
  await expect.poll(() => problems.slice(2), soon).toEqual(['map.pdf', 'connection']);
  expect(await guest.page.run('location.href')).toBe(`${site.origin}/page`);
  end();
}, 90_000);

test("a hidden page uses its session's storage and lives until it is closed, even without a window", async () => {
  const session = platform.sessions.of('private-hidden');
  const page = await platform.contents.createHidden({ session, url: `${site.origin}/page` });
  await expect.poll(() => page.title, soon).toBe('Page');
  expect([page.kind, page.window]).toEqual(['hidden', null]);
  await page.run(`localStorage.kept = 'yes'`);
  const second = await platform.contents.createHidden({ session, url: `${site.origin}/page` });
  await expect.poll(() => second.run('localStorage.kept').catch(() => ''), soon).toBe('yes');
  second.close();
  await expect.poll(() => second.destroyed, soon).toBe(true);
  page.close();

  window.close();
  await expect.poll(() => window.destroyed, soon).toBe(true);
  const alone = await platform.contents.createHidden({ session, url: `${site.origin}/page` });
  await expect.poll(() => alone.title, soon).toBe('Page');
  expect(platform.windows.all()).toEqual([]);
  alone.close();
}, 90_000);
