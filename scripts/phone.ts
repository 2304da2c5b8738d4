/**
 * npm run phone: builds the frame for phones, and opens it on the screen of an imitated one, with the mouse as a finger. The
 * service's address is fixed in the build: VITE_SERVICE_ORIGIN.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import react from '@vitejs/plugin-react';
import { build, type InlineConfig, type Plugin } from 'vite';
import { startService } from '../service/service.ts';
import { Connection } from '../src/platform/chromium/connection.ts';
import { programFor, switchesForMachine } from '../src/platform/chromium/engine-command.ts';
import { resolverRules } from '../src/shared/local-hosts.ts';
import { DEFAULT_SERVICE_ORIGIN } from '../src/shared/settings.ts';
import { buildIfNeeded, setMode } from './build.ts';
import { root } from './setup.mjs';

const sources = join(root, 'src/chrome/phone');
/**
 * Both builds write here at the same time, so their file names must differ and neither may empty
 * the folder.
 */
const dist = join(root, 'dist/phone');
const TYPES: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' };

/** Builds the phone's page: a self-contained document that the app loads from its own files. Returns the size of its script in bytes. */
async function buildPhone(): Promise<number> {
  // Writes phone.js and phone.css, which the next steps read, put into the page and delete.
  await build(single('main.tsx', 'phone'));
  const [style, code] = ['css', 'js'].map((kind) => readFileSync(join(dist, `phone.${kind}`), 'utf8')) as [
    string,
    string,
  ];
  // The replacements are functions because `$&` or `$1` within the code would be expanded in a
  // replacement string. A literal `</script` in the code would end the element early; `<\/script`
  // means the same inside a JavaScript string.
  const page = readFileSync(join(sources, 'phone.html'), 'utf8')
    .replace('<style>', () => `<style>${style}`)
    .replace('<script>', () => `<script>${code.replaceAll('</script', '<\\/script')}`);
  writeFileSync(join(dist, 'phone.html'), page);
  for (const kind of ['css', 'js']) rmSync(join(dist, `phone.${kind}`));
  return Buffer.byteLength(code);
}

/**
 * Unlike the phone's page, this one stays in separate files, which the server in `openPhone`
 * delivers. Its index.html answers requests for "/".
 */
async function buildStandIn(): Promise<void> {
  await build(single('stand-in/main.ts', 'stand-in'));
  writeFileSync(join(dist, 'index.html'), readFileSync(join(sources, 'stand-in/index.html')));
}

/**
 * Removes ":hover" styles. After a touch, the last element stays "hovered": it would remain gray, and buttons shown only on hover would
 * take the tap meant for the row.
 */
const withoutHover: Plugin = {
  name: 'without-hover',
  enforce: 'pre',
  // `:not(*)` matches no element, so `.row:hover` becomes a valid selector that never applies, and
  // other selectors in the same list keep working. Running before Vite's own plugins means that it
  // sees the CSS as written.
  transform: (code, id) => (id.endsWith('.css') ? code.replaceAll(':hover', ':not(*)') : undefined),
};

/**
 * Bundles one entry into a single classic script and one style sheet, with assets inlined, so that
 * the result can be embedded in a page. It ignores the project's Vite configuration; what the
 * phone needs must be set here. The `phone` condition lets package maps offer a file of their own
 * for phones.
 */
const single = (entry: string, name: string): InlineConfig => ({
  configFile: false,
  root,
  publicDir: false,
  logLevel: 'warn',
  plugins: [react(), withoutHover],
  resolve: { conditions: ['phone', 'module', 'browser', 'production'] },
  define: {
    'process.env.NODE_ENV': '"production"',
    'import.meta.env.VITE_SERVICE_ORIGIN': JSON.stringify(process.env.VITE_SERVICE_ORIGIN ?? ''),
  },
  build: {
    outDir: dist,
    emptyOutDir: false,
    target: 'esnext',
    reportCompressedSize: false,
    assetsInlineLimit: Number.POSITIVE_INFINITY,
    lib: {
      entry: join(sources, entry),
      formats: ['iife'],
      name: 'page',
      // A function gives the exact name; for a plain string, Vite would add the format to it.
      fileName: () => `${name}.js`,
      cssFileName: name,
    },
    rollupOptions: { output: { codeSplitting: false } },
  },
});

/**
 * Adds up the scripts that the desktop's page loads at the start, following static imports from
 * chrome.html. Gives 0 if the desktop's page has not been built.
 */
function desktopScript(): number {
  const folder = join(root, 'dist/chrome');
  if (!existsSync(folder)) return 0;
  const seen = new Set<string>();
  let size = 0;
  const add = (file: string) => {
    // Counts shared files once and ends the walk when imports form a circle.
    if (seen.has(file)) return;
    seen.add(file);
    const code = readFileSync(join(folder, file), 'utf8');
    size += Buffer.byteLength(code);
    // Dynamic imports do not match, because a parenthesis stands before their quote. The one for
    // start-frame is added below, since the frame is needed at the start.
    for (const [, name] of code.matchAll(/(?:from|import)\s*["']\.\/([^"']+\.js)["']/g)) add(`assets/${name}`);
    const frame = /import\(["'`]\.\/(start-frame[^"'`]+\.js)["'`]\)/.exec(code)?.[1];
    if (frame) add(`assets/${frame}`);
  };
  for (const [, file] of readFileSync(join(folder, 'chrome.html'), 'utf8').matchAll(/src="\/([^"]+\.js)"/g)) add(file!);
  return size;
}

/**
 * `ended` resolves when the engine exits, whether through `close` or because someone closed the
 * window.
 */
export type Phone = { readonly profile: string; readonly ended: Promise<unknown>; close(): Promise<void> };

/** Opens the phone in an ordinary window of the engine, with the mouse acting as a finger. */
export async function openPhone({
  profile,
  switches = [],
  query = '',
}: {
  profile: string;
  switches?: string[];
  query?: string;
}): Promise<Phone> {
  // Must run before the engine starts, whose switches need the service's host and key hash.
  const service = await startService({ file: join(profile, 'service.json') });
  const server = createServer((request, response) => {
    const file = join(dist, URL.parse(request.url ?? '/', 'http://phone')!.pathname.replace(/^\/$/, '/index.html'));
    if (!file.startsWith(dist) || !existsSync(file)) return void response.writeHead(404).end();
    response
      .writeHead(200, { 'content-type': TYPES[extname(file)] ?? 'application/octet-stream' })
      .end(readFileSync(file));
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  const origin = process.env.VITE_SERVICE_ORIGIN || DEFAULT_SERVICE_ORIGIN;
  // With `--remote-debugging-pipe` the engine reads commands from descriptor 3 and writes answers
  // to descriptor 4, the last two entries of `stdio`.
  const engine = spawn(
    programFor({ program: process.env.QUIB_CHROMIUM }),
    [
      '--remote-debugging-pipe',
      `--user-data-dir=${join(profile, 'engine')}`,
      `--host-resolver-rules=${resolverRules([service.host]).join(',')}`,
      `--ignore-certificate-errors-spki-list=${service.host.spki}`,
      '--no-first-run',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--window-size=900,960',
      ...switchesForMachine(),
      ...switches,
      `--app=http://127.0.0.1:${port}/?service=${encodeURIComponent(origin)}${query}`,
    ],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
  );
  const ended = new Promise((resolve) => engine.once('exit', resolve));
  const connection = new Connection(engine.stdio[3] as Writable, engine.stdio[4] as Readable);
  // Listens before auto-attach is switched on below, so that no page is missed. Touch emulation
  // belongs to a session, so each attached one gets its own commands.
  connection.listen('', (method, params) => {
    if (method !== 'Target.attachedToTarget') return;
    void connection.send('Emulation.setTouchEmulationEnabled', { enabled: true }, params.sessionId);
    void connection.send(
      'Emulation.setEmitTouchEventsForMouse',
      { enabled: true, configuration: 'mobile' },
      params.sessionId,
    );
  });
  await connection.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true });
  return {
    profile,
    ended,
    // Also works after the engine has exited: a failed command is ignored, and `ended` has already
    // resolved. The server and the service stop only after the engine no longer needs them.
    async close() {
      void connection.send('Browser.close').catch(() => {});
      await ended;
      server.close();
      server.closeAllConnections();
      await service.close();
    },
  };
}

/** Builds the phone's pages. Returns the script size in bytes of the phone's page, and of the desktop's page before its frame is drawn. */
export async function buildPhonePages(): Promise<{ phone: number; desktop: number }> {
  mkdirSync(dist, { recursive: true });
  // `setMode` returns the function that undoes it, which must run even if a build fails.
  const restoreMode = setMode();
  try {
    const [phone] = await Promise.all([buildPhone(), buildStandIn()]);
    return { phone, desktop: desktopScript() };
  } finally {
    restoreMode();
  }
}

// The desktop's build comes first because `buildPhonePages` measures its scripts for comparison.
if (import.meta.main) {
  await buildIfNeeded();
  const { phone: own, desktop } = await buildPhonePages();
  console.log(`Script at the start: ${Math.round(own / 1000)} KB, on the desktop ${Math.round(desktop / 1000)} KB.`);
  const profile = join(root, '.cache/phone');
  mkdirSync(profile, { recursive: true });
  const phone = await openPhone({ profile, switches: process.argv.slice(2) });
  console.log(`The frame is in ${join(dist, 'phone.html')}. Close the window to quit.`);
  await phone.ended;
  // The window is gone by now, but the server and the service still run until this call.
  await phone.close();
  process.exit();
}
