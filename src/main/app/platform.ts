/** Puts the engine and the desktop's services together. They come up side by side. */
import { type ChromiumOptions, createChromium } from '../../platform/chromium/index.ts';
import { type Bus, connectBus, sessionAddress } from '../../platform/desktop/bus.ts';
import { createShortcuts } from '../../platform/desktop/media-keys.ts';
import { createMetrics } from '../../platform/desktop/metrics.ts';
import { createNotifications } from '../../platform/desktop/notifications.ts';
import { createPowerSaver } from '../../platform/desktop/power-saver.ts';
import { openSecrets, systemKeyring } from '../../platform/desktop/secrets.ts';
import { createSystem } from '../../platform/desktop/system.ts';
import { createTheme, type DesktopTheme } from '../../platform/desktop/theme.ts';
import { createTray } from '../../platform/desktop/tray.ts';
import type { Dialogs, Displays, Platform } from '../../platform/index.ts';

export type PlatformOptions = Omit<ChromiumOptions, 'theme'> & {
  name: string;
  /** Path of the program's picture. */
  icon: string;
  launcher: { program: string; args: string[] };
};

export async function createPlatform(options: PlatformOptions): Promise<Platform> {
  const { name, icon, launcher } = options;
  const os = process.platform;
  let theme: DesktopTheme | null = null;
  const engine = createChromium({ ...options, theme: () => (theme?.dark ? 'dark' : 'light') });
  engine.catch(() => {}); // awaited below

  const address = os === 'linux' ? sessionAddress(process.env) : null;
  const bus: Bus | null = address ? await connectBus(address).catch(() => null) : null;
  const keyring = openSecrets(systemKeyring(os, async () => bus), { report: (problem) => console.warn('[secrets]', problem) });
  const [readyTheme, notifications, tray] = await Promise.all([
    createTheme(os, bus),
    createNotifications(bus, { name, icon }),
    createTray(bus, { name, decode: () => Promise.reject(new Error('not there yet')) }),
    keyring.ready,
  ]);
  theme = readyTheme;

  const chromium = await engine;
  return {
    windows: chromium.windows, contents: chromium.contents, sessions: chromium.sessions, channels: chromium.channels, pictures: chromium.pictures, engine: chromium.engine,
    dialogs: noDialogs, displays: oneDisplay, clipboard: { writeText: notYet, readText: notYet },
    secrets: keyring.secrets, notifications, tray, theme,
    shortcuts: createShortcuts(bus, { name }),
    powerSaver: createPowerSaver(os, bus, { name }),
    system: createSystem({ platform: os, bus, launcher, name, icon, metrics: createMetrics(async () => []) }),
    dispose: () => chromium.dispose(),
  };
}

const notYet = () => Promise.reject(new Error('This part of the desktop is not connected yet.'));
const noDialogs: Dialogs = {
  messageBox: notYet, openFile: notYet, saveFile: notYet, prompt: notYet,
  errorBox: async (title, message) => void process.stderr.write(`${title}: ${message}\n`),
};
const screen = { id: 1, bounds: { x: 0, y: 0, width: 1920, height: 1080 }, workArea: { x: 0, y: 0, width: 1920, height: 1080 }, scale: 1, primary: true };
const oneDisplay: Displays = { all: () => [screen], matching: () => screen, on: () => () => {}, once: () => () => {} };
