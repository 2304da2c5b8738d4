/**
 * Installs the chrome page as an app, once per profile. Only the engine's own developer page can do that, so everything
 * tied to that page stays in this file. Never uninstall: all cookies and storage of all tabs go with the app.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { userFolder } from '../desktop/user-folders.ts';
import { EngineError } from '../errors.ts';
import { APP_HOST } from './app-server.ts';
import type { Connection } from './connection.ts';
import { knownOrigin, originNote } from './head-start.ts';

const OPEN_MS = 60_000;
const INSTALL_TRIES = 3;

/** The origin of the installed app, for example "isolated-app://abc…". */
export async function appOrigin(connection: Connection, profile: string, version: string): Promise<string> {
  const known = knownOrigin(profile);
  const origin = known ?? (await install(connection, version));
  void removeIcon(profile).catch(() => {}); // tried again at the next start
  if (known) return known;
  try {
    rmSync(originNote(profile), { recursive: true, force: true }); // the note may be unreadable
    writeFileSync(originNote(profile), origin);
  } catch {
    /* a full disk: the next start asks the engine again */
  }
  return origin;
}

/**
 * The engine puts an icon of the app on the user's desktop. It would open the engine without the browser, and the browser could not start
 * until that was closed.
 */
async function removeIcon(profile: string): Promise<void> {
  if (process.platform !== 'linux') return;
  const folder = userFolder('Desktop');
  for (const name of await readdir(folder)) {
    if (!name.endsWith('.desktop')) continue;
    const entry = await readFile(join(folder, name), 'utf8').catch(() => '');
    const isOwn = [' ', '"'].some((end) => entry.includes(`--user-data-dir=${profile}${end}`));
    if (isOwn && entry.includes('--app-id=')) await rm(join(folder, name));
  }
}

/**
 * A window that the engine needs for a second and nobody should see. It is minimized as well, because some desktops keep every window on
 * screen.
 */
export const OFF_SCREEN = {
  newWindow: true,
  windowState: 'minimized',
  background: true,
  left: -4000,
  top: 0,
  width: 200,
  height: 100,
} as const;

/** Minimizes a window, for desktops that keep every window on screen. */
export function putAway(connection: Connection, targetId: string): void {
  void connection
    .send('Browser.getWindowForTarget', { targetId })
    .then(({ windowId }) =>
      connection.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } }),
    )
    .catch(() => {}); // closed already
}

async function install(connection: Connection, version: string): Promise<string> {
  // The developer page needs a loaded profile, and opening a window loads one.
  const opener = await connection.send('Target.createTarget', { url: 'about:blank', ...OFF_SCREEN });
  putAway(connection, opener.targetId);
  const tool = await connection.send('Target.createTarget', { url: 'chrome://iwa-dev/', hidden: true });
  try {
    const { sessionId } = await connection.send('Target.attachToTarget', { targetId: tool.targetId, flatten: true });
    const run = async (expression: string) => {
      const { result, exceptionDetails } = await connection.send(
        'Runtime.evaluate',
        { expression, awaitPromise: true, returnByValue: true },
        sessionId,
      );
      if (exceptionDetails)
        throw new Error(
          exceptionDetails.exception?.value ?? exceptionDetails.exception?.description ?? exceptionDetails.text,
        );
      return result.value;
    };
    const deadline = Date.now() + OPEN_MS;
    while (!(await run(`!!document.querySelector('iwa-dev-app')?.shadowRoot`).catch(() => false))) {
      if (await run(`location.protocol === 'chrome-error:'`).catch(() => false))
        throw new Error('it has no developer page for apps');
      if (Date.now() > deadline) throw new Error('its developer page did not open in time');
      await delay(30);
    }
    const bundle = await run(`(async () => {
      const service = await import('chrome://iwa-dev/iwa_dev.mojom-webui.js');
      const page = new service.PageCallbackRouter(), handler = new service.PageHandlerRemote();
      service.PageHandlerFactory.getRemote().createPageHandler(page.$.bindNewPipeAndPassRemote(), handler.$.bindNewPipeAndPassReceiver());
      const known = async () => (await handler.getInstalledAppsInfo()).apps[0]?.webBundleId;
      let refusal = 'it refused the app';
      for (let tries = 0; tries <= ${INSTALL_TRIES}; tries++) { // on a busy machine the engine gives up on the first one
        const bundle = await known();
        if (bundle) return bundle;
        await handler.installAppFromDevProxy('http://${APP_HOST}').catch((error) => { refusal = error.message; });
      }
      throw refusal;
    })()`);
    return `isolated-app://${bundle}`;
  } catch (error) {
    throw new EngineError(
      `Chromium ${version} could not install the browser's window page: ${(error as Error).message.replace(/\.$/, '')}.`,
    );
  } finally {
    void connection.send('Target.closeTarget', { targetId: tool.targetId });
    void connection.send('Target.closeTarget', { targetId: opener.targetId });
  }
}
