/** Whether the desktop is dark now. The user's choice in our own settings goes over it. */
import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Theme } from '../desktop.ts';
import { Emitter } from '../events.ts';
import type { Bus } from './bus.ts';

const PORTAL = {
  to: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  iface: 'org.freedesktop.portal.Settings',
};
const NAMESPACE = 'org.freedesktop.appearance';
/**
 * Values of the portal's `color-scheme` setting, where 0 means no preference.
 */
const DARK = 1,
  LIGHT = 2;

/**
 * Combines what the desktop says with the source the user chose. Both are stored separately, and
 * `changed` is emitted only when the resulting `dark` differs.
 */
export class DesktopTheme extends Emitter<{ changed: [] }> implements Theme {
  #system: boolean;
  #source: Theme['source'] = 'system';

  constructor(system: boolean) {
    super();
    this.#system = system;
  }

  get dark(): boolean {
    return this.#source === 'system' ? this.#system : this.#source === 'dark';
  }
  get source(): Theme['source'] {
    return this.#source;
  }
  set source(source: Theme['source']) {
    this.#change(() => {
      this.#source = source;
    });
  }
  /**
   * Stored even while the user's choice hides it, so that a return to `system` shows the desktop's
   * latest state.
   */
  setSystem(dark: boolean): void {
    this.#change(() => {
      this.#system = dark;
    });
  }

  /**
   * Compares the result on both sides of the update. With the source set to `dark`, for example,
   * `setSystem(true)` stores the value but emits nothing.
   */
  #change(apply: () => void): void {
    const before = this.dark;
    apply();
    if (this.dark !== before) this.emit('changed');
  }
}

/** Resolves within `patience`; if the desktop answers later, that is reported as a change. */
export async function createTheme(
  platform: NodeJS.Platform,
  bus: Bus | null,
  { env = process.env, patience = 200 } = {},
): Promise<DesktopTheme> {
  // The value until an answer comes: the toolkit's settings on Linux, light elsewhere.
  const theme = new DesktopTheme(platform === 'linux' && toolkitIsDark(env));
  const asked =
    platform === 'linux' ? followPortal(theme, bus) : askSystem(platform).then((dark) => theme.setSystem(dark));
  let timer: NodeJS.Timeout | undefined;
  // A failed query ends the wait and leaves the starting value. Its catch also covers a failure
  // after the timer has won, which would otherwise be an unhandled rejection.
  await Promise.race([
    asked.catch(() => {}),
    new Promise((resolve) => {
      timer = setTimeout(resolve, patience);
    }),
  ]);
  // A quick answer would otherwise leave the timer holding the process open for the rest of
  // `patience`.
  clearTimeout(timer);
  return theme;
}

async function followPortal(theme: DesktopTheme, bus: Bus | null): Promise<void> {
  if (!bus) return;
  const take = (value: unknown) => {
    // Values outside the three known ones are ignored. A 0 arriving as a change means light,
    // unlike in the first read below.
    if (value === DARK || value === LIGHT || value === 0) theme.setSystem(value === DARK);
  };
  // Listening comes before reading, so that a change between the two is not missed.
  await bus.listen(
    { from: PORTAL.to, iface: PORTAL.iface, member: 'SettingChanged' },
    ({ args: [namespace, key, value] }) => {
      if (namespace === NAMESPACE && key === 'color-scheme') take(value);
    },
  );
  // May take far longer than `patience`, since a late answer is still used.
  const [value] = await bus.call({
    ...PORTAL,
    member: 'Read',
    signature: 'ss',
    args: [NAMESPACE, 'color-scheme'],
    timeout: 25_000,
  });
  if (value !== 0) take(value); // 0: no preference, so the toolkit's own choice stays
}

/** Whether the toolkit's settings request dark windows, for desktops without a settings portal. */
function toolkitIsDark(env: Record<string, string | undefined>): boolean {
  // The variable overrides the settings file: `Adwaita:dark` and `Adwaita-dark` are dark, and any
  // other non-empty value is light.
  if (env.GTK_THEME) return /[:-]dark$/i.test(env.GTK_THEME);
  try {
    const settings = readFileSync(
      join(env.XDG_CONFIG_HOME || join(env.HOME || homedir(), '.config'), 'gtk-3.0/settings.ini'),
      'utf8',
    );
    return (
      /^gtk-application-prefer-dark-theme\s*=\s*(1|true)\s*$/m.test(settings) ||
      /^gtk-theme-name\s*=.*-dark\s*$/im.test(settings)
    );
  } catch {
    return false;
  }
}

function askSystem(platform: NodeJS.Platform): Promise<boolean> {
  // Pairs each system's command with the output that means dark. Windows stores whether apps use
  // the light theme, so there zero is the match.
  const [program, args, dark]: [string, string[], RegExp] =
    platform === 'darwin'
      ? ['defaults', ['read', '-g', 'AppleInterfaceStyle'], /Dark/]
      : [
          'reg',
          [
            'query',
            'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize',
            '/v',
            'AppsUseLightTheme',
          ],
          /0x0\b/,
        ];
  // The error needs no handling: macOS has no such key in light mode, so the command fails, the
  // pattern finds nothing and the answer is false.
  return new Promise((resolve) => execFile(program, args, (_error, output) => resolve(dark.test(output))));
}
