/** The two browsers that are compared, started and used in the same way. */
import { type ChildProcess, spawn } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { install, makeRelease } from '../../scripts/release.ts';
import { resolverRules } from '../../src/shared/local-hosts.ts';
import { processesNaming, startApp } from '../harness/app.ts';
import { Page, until } from '../harness/page.ts';
import { Protocol } from '../harness/protocol.ts';
import { type Sites, startSites } from '../sites/sites.ts';
import { compiledLists } from './filter-lists.ts';

export type Browser = AsyncDisposable & {
  sites: Sites;
  /** Opens a page on the test sites. */
  start(path: string): Promise<void>;
  stop(): Promise<void>;
  page(address: string): Promise<Page>;
  /** Resolves when our browser has loaded its filter lists, which happens after the first page. */
  settled(): Promise<unknown>;
  processes(): number[];
};

const origin = 'https://alpha.test';

/** Starts the browser the way users do: the launcher of an installed copy starts the engine early. */
let launcher: Promise<string> | undefined;
/**
 * Empties the folder first, so what gets measured is a release made in this run and not one left
 * from an earlier run. The releases lie inside the same folder and go with it.
 */
async function installedLauncher(): Promise<string> {
  const home = join(import.meta.dirname, '../../.cache/bench/installed');
  rmSync(home, { recursive: true, force: true });
  await install(await makeRelease({ folder: join(home, 'releases'), packaged: false }), home);
  return join(home, 'quib-vantle');
}

/** Opens our browser with real filter lists, as on every start but the first. */
export async function openOurs({ adblock = true, modern = true, chats = true } = {}): Promise<Browser> {
  const env = { QUIB_MAX_LIVE_TABS: '0', QUIB_ADBLOCK: adblock ? '1' : '0', QUIB_ADBLOCK_REFRESH: '0' };
  const app = await startApp({ start: false, chats, env, sites: { modern } });
  // Keeps the promise and not the path, so one installation serves every later call in this
  // process, even one made while it is still running.
  launcher ??= installedLauncher();
  app.program = [await launcher];
  mkdirSync(join(app.userData, 'adblock'), { recursive: true });
  // Has to be in place before the first start, which is why the app is created with start: false.
  copyFileSync(await compiledLists(), join(app.userData, 'adblock/rules.bin'));
  return {
    // Without ad blocking there is nothing to wait for, and this resolves at once.
    settled: async () => adblock && (await (await app.window()).until('!!globalThis.quibAdRules?.match')),
    sites: app.sites,
    start: (path) => app.start([`--url=${origin}${path}`]),
    stop: () => app.stop(),
    page: (address) => app.tab(address),
    processes: () => app.processes(),
    [Symbol.asyncDispose]: () => app[Symbol.asyncDispose](),
  };
}

/**
 * Each call gets a profile folder of its own, which survives stop and start, so a second start
 * finds a profile that is already set up. Only disposal deletes it.
 */
export async function openStock({ modern = true } = {}): Promise<Browser> {
  const folder = mkdtempSync(join(tmpdir(), 'quib-stock-'));
  const sites = await startSites({ modern });
  let engine: ChildProcess | undefined;
  let protocol: Protocol | undefined;
  const stop = async () => {
    // The exit listener is attached before the command to close is sent, so the exit cannot slip
    // by. Without a running engine this is undefined, and awaiting it does nothing.
    const ended = engine && new Promise((resolve) => engine?.once('exit', resolve));
    // The engine may drop the connection before it answers; the exit is what counts.
    await protocol?.send('Browser.close').catch(() => {});
    await ended;
    // The next start reads this file to learn the port. A file left from the last run would send
    // it to a port that nobody listens on any more.
    rmSync(join(folder, 'DevToolsActivePort'), { force: true });
    engine = undefined;
  };
  return {
    settled: async () => {},
    sites,
    stop,
    start: async (path) => {
      engine = spawn(
        existsSync('/usr/lib/chromium/chromium') ? '/usr/lib/chromium/chromium' : 'chromium',
        [
          '--headless=new',
          '--remote-debugging-port=0',
          `--user-data-dir=${folder}`,
          '--no-first-run',
          '--disable-background-networking',
          '--disable-component-update',
          '--disable-sync',
          `--host-resolver-rules=${resolverRules(sites.hosts).join(',')}`,
          `--ignore-certificate-errors-spki-list=${sites.hosts[0]?.spki}`,
          ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
          `${origin}${path}`,
        ],
        { stdio: 'ignore', env: { ...process.env, TMPDIR: folder } },
      );
      protocol = await until(async () => {
        const [port, address] = readFileSync(join(folder, 'DevToolsActivePort'), 'utf8').split('\n');
        return await Protocol.connect(`ws://127.0.0.1:${port}${address}`);
      }, 'a running engine');
    },
    page: async (address) => {
      // The address must end the URL or be followed by &. So /measured?run=1 finds run=1 and
      // run=1&ads=0, but not run=10.
      const find = async () =>
        (await protocol!.send('Target.getTargets')).targetInfos.find(
          ({ url }: { url: string }) => url.endsWith(address) || url.includes(`${address}&`),
        )?.targetId as string;
      return Page.attach(protocol!, await until(find, `a tab with ${address}`));
    },
    // The folder's name is unique to this call and stands in the engine's command line as
    // --user-data-dir.
    processes: () => processesNaming(folder),
    [Symbol.asyncDispose]: async () => {
      // A measurement may have stopped the engine already. The folder goes last, with retries,
      // because processes that are still ending can write into it.
      if (engine) await stop();
      protocol?.close();
      await sites.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
    },
  };
}
