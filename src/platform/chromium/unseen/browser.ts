import { spawn } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import type { Cookie, CookieToSet } from '../../session.ts';
import type { UnseenBrowser, UnseenPage } from '../../unseen.ts';
import { Connection, type Fields } from '../connection.ts';
import { fromEngine, toEngine } from '../cookies.ts';
import { programFor, switchesForMachine } from '../engine-command.ts';
import { LEAVING_MS, NO_TOOLS_FOLDER, waitForProfile, withoutTools } from '../engine-profile.ts';
import type { ScriptText } from '../page-scripts.ts';
import { EnginePage } from './page.ts';

/** Programs through which a page could open the user's mail program, or any other. */
const OPENERS = ['xdg-open', 'xdg-email', 'gio', 'gvfs-open', 'kde-open', 'kde-open5'];

export type UnseenOptions = {
  /** A folder for this engine alone, deleted when it ends. */
  profile: string;
  program?: string | undefined;
  proxy: number | null;
  /** The user agent of the user's own pages. An engine without windows would reveal that it has none. */
  userAgent: string;
  /** Base64 SHA-256 of public keys whose certificates are trusted without an authority. */
  trustedKeys: string[];
  scriptText: ScriptText;
};

/** Resolves when the previous engine has ended and its folder is deleted. */
let before: Promise<unknown> = Promise.resolve();

export async function startUnseen(options: UnseenOptions): Promise<UnseenBrowser> {
  const { profile, proxy, userAgent, trustedKeys, scriptText } = options;
  await before;
  await waitForProfile(profile); // the profile may be left over from a killed browser
  await rm(profile, { recursive: true, force: true });
  const tools = join(profile, NO_TOOLS_FOLDER);
  withoutTools(tools, OPENERS);
  mkdirSync(join(profile, 'Default'));
  writeFileSync(join(profile, 'Default/Preferences'), '{"enable_do_not_track":true}');
  const child = spawn(
    programFor(options),
    [
      '--remote-debugging-pipe',
      '--no-startup-window',
      `--user-data-dir=${profile}`,
      '--headless=new',
      `--user-agent=${userAgent}`,
      // Everything else goes through the proxy.
      '--webrtc-ip-handling-policy=disable_non_proxied_udp',
      '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
      ...(proxy === null ? [] : [`--proxy-server=http://127.0.0.1:${proxy}`, '--proxy-bypass-list=<-loopback>']),
      '--enable-features=GlobalPrivacyControl,GlobalPrivacyControlForce', // as in the user's own pages
      '--disable-features=HardwareMediaKeyHandling,GlobalMediaControls,MediaRouter', // hidden pages must not get the user's media keys
      '--password-store=basic', // nor the keyring
      '--disable-quic',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--disable-domain-reliability',
      '--disable-pings',
      '--no-first-run',
      '--noerrdialogs',
      '--mute-audio',
      '--disable-blink-features=AutomationControlled',
      ...(trustedKeys.length ? [`--ignore-certificate-errors-spki-list=${trustedKeys.join(',')}`] : []),
      ...switchesForMachine(),
    ],
    {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env: { ...process.env, PATH: `${tools}${delimiter}${process.env.PATH}` },
    },
  );
  const pages = new Map<string, EnginePage>();
  const ended = new Promise<string>((resolve) => {
    child.once('error', (error) => resolve(error.message));
    child.once('exit', (code, signal) => resolve(signal ? `signal ${signal}` : `exit code ${code}`));
  });
  const connection = new Connection(child.stdio[3] as Writable, child.stdio[4] as Readable);
  before = ended.then((reason) => {
    connection.close(`the engine ended (${reason})`);
    for (const page of pages.values()) page.close();
    return rm(profile, { recursive: true, force: true, maxRetries: 5 }).catch(() => {}); // the next start tries again
  });
  const newContext = async () => {
    const { browserContextId } = await connection.send(
      'Target.createBrowserContext',
      proxy === null ? {} : { proxyServer: `http://127.0.0.1:${proxy}`, proxyBypassList: '<-loopback>' },
    );
    void connection.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId });
    return browserContextId as string;
  };
  const browserContextId = await newContext();
  connection.listen('', (method, params) => heard(connection, pages, method, params));
  void connection.send('Target.setDiscoverTargets', { discover: true });

  return {
    ended,
    async open({ apart, ...size } = { width: 1280, height: 800, apart: false }): Promise<UnseenPage> {
      const own = apart ? await newContext() : browserContextId;
      const { targetId } = await connection.send('Target.createTarget', {
        url: 'about:blank',
        browserContextId: own,
      });
      const { sessionId } = await connection.send('Target.attachToTarget', { targetId, flatten: true });
      const page = new EnginePage(connection, { targetId, sessionId }, size, scriptText);
      if (apart)
        page.gone.addEventListener(
          'abort',
          () => void connection.send('Target.disposeBrowserContext', { browserContextId: own }),
        );
      pages.set(targetId, page);
      return page;
    },
    async cookies(): Promise<Cookie[]> {
      const { cookies } = await connection.send('Storage.getCookies', { browserContextId });
      return cookies.map(fromEngine);
    },
    async setCookies(cookies: CookieToSet[]): Promise<void> {
      const set = (some: CookieToSet[]) =>
        connection.send('Storage.setCookies', { browserContextId, cookies: some.map(toEngine) });
      // The engine accepts either all cookies or none, and does not say which one it refuses.
      await set(cookies).catch(() => Promise.allSettled(cookies.map((cookie) => set([cookie]))));
    },
    async stop(): Promise<void> {
      void connection.send('Browser.close');
      const forced = setTimeout(() => child.kill('SIGKILL'), LEAVING_MS);
      await ended;
      clearTimeout(forced);
    },
  };
}

function heard(connection: Connection, pages: Map<string, EnginePage>, method: string, params: Fields): void {
  const { targetId, openerId } = params.targetInfo ?? params;
  if (method === 'Target.targetCreated' && openerId) void connection.send('Target.closeTarget', { targetId });
  if (method !== 'Target.targetCrashed' && method !== 'Target.targetDestroyed') return;
  pages.get(targetId)?.close();
  pages.delete(targetId);
}
