/** Running without a window: the tray icon, and starting with the user's session. */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { execLine } from '../../platform/desktop/system.ts';
import type { Platform, TrayItem } from '../../platform/index.ts';
import { homePath } from '../base/paths.ts';
import { BACKGROUND_FLAG } from '../base/switches.ts';

export type BackgroundOptions = {
  openUI: () => void;
  quit: () => void;
  openRemoteDesktops?: () => void;
  openBackgroundTasks?: () => void;
  openHttpCacheSettings?: () => void;
  /** Path of the icon; without one there is no tray. */
  trayIcon: string;
  platform: Pick<Platform, 'tray' | 'pictures'>;
  autostart: AutostartDeps;
};

export type AutostartDeps = {
  platform: NodeJS.Platform;
  setLoginItemSettings(settings: { openAtLogin: boolean; openAsHidden: true; args: string[] }): void;
  writeFile(path: string, text: string): void;
  remove(path: string): void;
  exists(path: string): boolean;
  /** The program that starts this browser. */
  execPath: string;
  /** Arguments that the program needs before ours; empty for an installed program. */
  execArgs: string[];
  linuxAutostartPath: string;
};

const TRAY_SIZE = 18;

/** Keeps the browser running without a window. There is no tray icon until `activate` is called. */
export class BackgroundMode {
  readonly #options: BackgroundOptions;
  #isOn = false;
  #hasIcon = false;

  constructor(options: BackgroundOptions) {
    this.#options = options;
  }

  /**
   * Whether the browser may keep running without a window. Without a tray icon, users would not know that it runs and could not quit it.
   */
  get active(): boolean {
    return this.#hasIcon && this.#options.platform.tray.supported;
  }

  activate(): void {
    if (this.#isOn) return;
    this.#isOn = true;
    makeTray(this.#options).then(
      (hasIcon) => {
        this.#hasIcon = hasIcon;
      },
      () => {}, // without a tray, the browser quits with its last window
    );
  }

  /** Disabling only removes the autostart entry; this process keeps running until it quits. */
  setEnabled(enabled: boolean): void {
    setAutostart(enabled, this.#options.autostart);
    if (enabled) this.activate();
  }
}

export function setAutostart(enabled: boolean, deps: AutostartDeps): void {
  if (deps.platform !== 'linux')
    deps.setLoginItemSettings({ openAtLogin: enabled, openAsHidden: true, args: [BACKGROUND_FLAG] });
  else if (enabled) deps.writeFile(deps.linuxAutostartPath, autostartEntry(deps));
  else if (deps.exists(deps.linuxAutostartPath)) deps.remove(deps.linuxAutostartPath);
}

export function realAutostartDeps(
  platform: Pick<Platform, 'system'>,
  launcher: { program: string; args: string[] },
): AutostartDeps {
  return {
    platform: process.platform,
    setLoginItemSettings: ({ openAtLogin, args }) =>
      void platform.system.setLoginItem({ openAtLogin, args }).catch(() => {}),
    writeFile: (path, text) => {
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, text);
    },
    remove: (path) => {
      try {
        rmSync(path, { force: true });
      } catch {
        /* a file that cannot be removed stays */
      }
    },
    exists: existsSync,
    execPath: launcher.program,
    execArgs: launcher.args,
    linuxAutostartPath: join(homePath(), '.config/autostart/quib-vantle.desktop'),
  };
}

async function makeTray({
  trayIcon,
  platform,
  openUI,
  quit,
  openRemoteDesktops,
  openBackgroundTasks,
  openHttpCacheSettings,
}: BackgroundOptions): Promise<boolean> {
  if (!trayIcon) return false;
  const icon = await platform.pictures
    .fromFile(trayIcon)
    .then((picture) => picture.resize(TRAY_SIZE))
    .then((picture) => picture.toPng())
    .catch(() => new Uint8Array());
  const optional = (label: string, run?: () => void): TrayItem[] => (run ? [{ label, run }] : []);
  await platform.tray.show({
    icon,
    tooltip: 'quibnet',
    menu: [
      { label: 'Open quibnet', run: openUI },
      ...optional('Remote desktops…', openRemoteDesktops),
      ...optional('Background tasks…', openBackgroundTasks),
      ...optional('HTTP cache size…', openHttpCacheSettings),
      { separator: true },
      { label: 'Quit quibnet', run: quit },
    ],
    click: openUI,
  });
  return true;
}

function autostartEntry({ execPath, execArgs }: AutostartDeps): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    'Name=quibnet',
    `Exec=${execLine([execPath, ...execArgs], [BACKGROUND_FLAG])}`,
    'X-GNOME-Autostart-enabled=true',
    'Terminal=false',
    '',
  ].join('\n');
}
