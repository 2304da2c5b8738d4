/** Puts the engine and the desktop's services together. They come up side by side. */
import { join } from 'node:path';
import { type ChromiumOptions, createChromium } from '../../platform/chromium/index.ts';
import type { ChooseFiles } from '../../platform/chromium/file-fields.ts';
import { type Bus, connectBus } from '../../platform/desktop/bus.ts';
import { sessionAddress } from '../../platform/desktop/bus-address.ts';
import { createDialogs } from '../../platform/desktop/dialogs.ts';
import { createFileChooser, type KeptFolders, type LastFolders } from '../../platform/desktop/file-chooser.ts';
import { createClipboard, EngineDisplays, pixelsOf, type RunOnPage } from '../../platform/desktop/engine-page.ts';
import { createShortcuts } from '../../platform/desktop/media-keys.ts';
import { createMetrics } from '../../platform/desktop/metrics.ts';
import { createNotifications } from '../../platform/desktop/notifications.ts';
import { createOwnWindows } from '../../platform/desktop/own-windows.ts';
import { createPageFiles, hasFileDialog } from '../../platform/desktop/page-files.ts';
import { createPointer } from '../../platform/desktop/pointer.ts';
import { createPowerSaver } from '../../platform/desktop/power-saver.ts';
import { openSecrets, systemKeyring } from '../../platform/desktop/secrets.ts';
import { createSystem } from '../../platform/desktop/system.ts';
import { createTheme, type DesktopTheme } from '../../platform/desktop/theme.ts';
import { createTray } from '../../platform/desktop/tray.ts';
import { createParents, hideWindow } from '../../platform/desktop/window-parents.ts';
import { keepRightClicks } from '../../platform/desktop/right-clicks.ts';
import { xServerOf } from '../../platform/desktop/x-server.ts';
import type { Display, Platform, SavePdf, Secrets, Session, SmallWindowOptions } from '../../platform/index.ts';
import { readBytes, readJson, writeFileAtomic, writeJsonAtomic } from '../base/files.ts';
import { partitionDataRoot } from '../identities/index.ts';
import { createPdfSaver } from './saved-pdf.ts';

/**
 * The omitted options are the ones `createPlatform` fills in itself, so a caller cannot pass them.
 */
export type PlatformOptions = Omit<
  ChromiumOptions,
  'theme' | 'secrets' | 'storedFile' | 'chooseFiles' | 'savePdf' | 'hideWindow' | 'hasFileDialog'
> & {
  name: string;
  /** Path of the program's icon. */
  icon: string;
  launcher: { program: string; args: string[] };
};

/**
 * The engine starts before the bus is connected, and the services come up while it starts. It
 * therefore gets callbacks that read the variables below at the time of the call, not finished
 * services. Each variable is filled as soon as its service exists.
 */
export async function createPlatform(options: PlatformOptions): Promise<Platform> {
  const { name, icon, launcher } = options;
  const os = process.platform;
  let theme: DesktopTheme | null = null;
  let secrets: Secrets | null = null;
  let chooseFiles: ChooseFiles | null = null;
  let savePdf: SavePdf | null = null;
  // On Linux this stays false until the bus answers; elsewhere it is true from the start.
  let isDialogThere = os !== 'linux';
  // Headless runs have no X server here, which also turns off window hiding, right-click handling
  // and quiet questions.
  const xServer = options.headless ? null : xServerOf();
  const engine = createChromium({
    ...options,
    hideWindow: xServer ? (title) => hideWindow(xServer, title) : undefined,
    // Answers 'light' as long as the desktop's theme is not known.
    theme: () => (theme?.dark ? 'dark' : 'light'),
    secrets: () => secrets,
    // A page that asks before `chooseFiles` is assigned gets null, as if nothing had been chosen;
    // `savePdf` likewise answers false.
    chooseFiles: async (wanted) => (await chooseFiles?.(wanted)) ?? null,
    savePdf: async (wanted) => (await savePdf?.(wanted)) ?? false,
    hasFileDialog: () => isDialogThere,
    storedFile: (path) => ({
      read: () => readBytes(path, (content) => content),
      write: (content) => writeFileAtomic(path, content, { secret: true }),
    }),
  });
  // Without this handler, an engine that fails while the bus is still connecting would be an
  // unhandled rejection. The later await still throws the error.
  engine.catch(() => {}); // awaited below

  const address = os === 'linux' ? sessionAddress(process.env) : null;
  // A failed connection counts the same as a missing address: the services get null for the bus.
  const bus: Bus | null = address ? await connectBus(address).catch(() => null) : null;
  if (bus)
    void hasFileDialog(bus).then(
      (there) => (isDialogThere = there),
      () => {}, // the desktop has no such service
    );
  // Both the bus and the engine's cookies are passed as functions, so the keyring can be created
  // before the engine is there.
  const keyring = openSecrets(
    systemKeyring(
      os,
      async () => bus,
      async () => (await engine).cookiesReady(),
    ),
    { report: (problem) => console.warn('[secrets]', problem) },
  );
  // Assigned before the engine is awaited, so that its callback finds the secrets during the
  // start, even before `keyring.ready` resolves.
  secrets = keyring.secrets;
  // Runs alongside the engine's start. The tray needs the engine only when it decodes a picture,
  // so creating it here does not wait. If one of the four rejects, `createPlatform` fails too.
  const services = Promise.all([
    createTheme(os, bus),
    createNotifications(bus, { name, icon }),
    createTray(bus, { name, decode: async (picture) => pixelsOf((await engine).runOnOwnPage, picture) }),
    keyring.ready,
  ]);
  // The engine is awaited first; a service that fails in the meantime must not become an unhandled
  // rejection.
  services.catch(() => {});
  // Takes out what only this function uses, so that the spread in the result does not hand it on.
  // `dispose` is replaced by a version that also aborts `ended`.
  const { runOnOwnPage: run, processes, cookiesReady: _, dispose, ...chromium } = await engine;
  const ended = new AbortController();
  const displays = rememberedDisplays(join(options.userData, 'displays.json'), run);
  const lookAtDisplays = () =>
    displays.start(ended.signal).catch((error) => {
      if (!ended.signal.aborted) console.warn('[displays]', error); // otherwise, the engine was shut down in the meantime
    });
  // Querying the displays keeps the engine busy, and the first page matters more.
  chromium.windows.once('opened', (window) =>
    window.contents.once('finished-load', () => {
      // Until then, `displays` holds what the last run stored. The timer is unref'd so that it
      // does not keep the process alive, and it does nothing after a shutdown.
      setTimeout(() => {
        if (!ended.signal.aborted) void lookAtDisplays();
      }, 2000).unref();
    }),
  );
  const [desktopTheme, notifications, tray] = await services;
  theme = desktopTheme;
  theme.on('changed', chromium.themeChanged);
  // X11 has one scale for all displays.
  const windows = Object.assign(chromium.windows, {
    cursor: createPointer(() => displays.all()[0]?.scale ?? 1, xServer),
  });
  if (xServer) windows.on('opened', (window) => keepRightClicks(xServer, window));
  const nameParent = createParents(xServer);
  // Opens every small window, including those of the dialogs and the file chooser. Without an X
  // server, a quiet question opens at once like any other.
  const openSmall = async (small: SmallWindowOptions) => {
    const isQuiet = small.manner === 'quiet' && xServer !== null;
    if (isQuiet) await windows.untilPause();
    // A quiet question waits until the user is back in one of our windows, so as not to interrupt work in another program.
    while (isQuiet && !windows.focused() && !small.signal?.aborted)
      await new Promise((resolve) => {
        // The loop checks again after each event, because a focus change can also mean that the
        // focus was lost. An abort ends the wait too; `windows.openSmall` is then still called,
        // with the aborted signal.
        windows.once('focus-changed', () => resolve(null));
        small.signal?.addEventListener('abort', resolve, { once: true });
      });
    // Read before the new window opens, because opening it moves the focus. It stays null for
    // windows that are not quiet, so these keep the focus.
    const typing = isQuiet ? windows.focused() : null;
    const window = await windows.openSmall(small);
    const { parent } = small;
    // Not awaited: the caller gets its window without waiting for the parent to be set.
    if (parent)
      void nameParent(window, parent).then(
        (stays) => {
          if (!stays) return;
          typing?.focus(); // the engine focuses each new window
          window.on('typed', () => parent.focus());
        },
        () => {}, // one of the windows was just closed
      );
    return window;
  };
  // The remaining services build on each other: `openWindow` on `openSmall`, the file chooser on
  // `openWindow`, and the page's file and PDF callbacks on the chooser and the message box.
  const openWindow = createOwnWindows(openSmall, options.dist);
  const files = createFileChooser(openWindow, { kept: keptFolders(options.userData) });
  const dialogs = createDialogs(openSmall, (title, message) => process.stderr.write(`${title}: ${message}\n`));
  chooseFiles = createPageFiles(files, dialogs.messageBox);
  savePdf = createPdfSaver(files.saveFile, dialogs.messageBox);
  return {
    ...chromium,
    windows,
    displays,
    notifications,
    tray,
    theme,
    openWindow,
    dialogs: { ...dialogs, openFile: files.openFile, saveFile: files.saveFile },
    clipboard: createClipboard(run),
    secrets: keyring.secrets,
    systemPasskeys: null,
    shortcuts: createShortcuts(bus, { name }),
    powerSaver: createPowerSaver(os, bus, { name }),
    system: createSystem({ platform: os, bus, launcher, name, icon, metrics: createMetrics(processes) }),
    // Aborts first, so that a display query that fails because the engine is going away is not
    // logged.
    async dispose() {
      ended.abort();
      await dispose();
    },
  };
}

/**
 * Starts with the list from the last run, or an empty one if the file does not hold an array. The
 * entries themselves are not checked. Every change writes the whole list back.
 */
function rememberedDisplays(file: string, run: RunOnPage): EngineDisplays {
  const displays = new EngineDisplays(
    run,
    readJson(file, (value) => (Array.isArray(value) ? (value as Display[]) : null)) ?? [],
  );
  displays.on('changed', () => writeJsonAtomic(file, displays.all()));
  return displays;
}

/** Each account's last folders are with its other data. Those of private windows are not kept. */
function keptFolders(userData: string): KeptFolders {
  // Without a data root for the partition there is no file: `read` then returns null and `write`
  // drops the folders.
  const fileFor = ({ partition }: Session) => {
    const root = partitionDataRoot(userData, partition);
    return root && join(root, 'last-folders.json');
  };
  return {
    read(session) {
      const file = fileFor(session);
      return file ? readJson(file, lastFoldersIn) : null;
    },
    write(session, folders) {
      const file = fileFor(session);
      if (file) writeJsonAtomic(file, folders);
    },
  };
}

/**
 * `Object` turns null into an empty object, so destructuring cannot throw. Fields that are not
 * strings are left out: `{ chosen: '/a', saved: 5 }` becomes `{ chosen: '/a' }`.
 */
function lastFoldersIn(value: unknown): LastFolders {
  const { chosen, saved } = Object(value) as Record<string, unknown>;
  return { ...(typeof chosen === 'string' && { chosen }), ...(typeof saved === 'string' && { saved }) };
}
