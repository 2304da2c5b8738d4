/**
 * How the engine is started: a text for the shell, since the launcher of an installed copy starts it before us, just as it was
 * started the last time (early-engine.ts).
 */
import { existsSync, readFileSync, statfsSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { EngineError } from '../errors.ts';
import { DESKTOP_FOLDER, NO_TOOLS_FOLDER, TOOLKIT_MODULE, WAYLAND_SETTINGS } from './engine-profile.ts';
import { hasModule, MODULES } from './toolkit-module.ts';

export type EngineOptions = {
  /** Folder of the engine's own profile. */
  profile: string;
  headless: boolean;
  /** "MAP name address:port" rules, for test sites and the local service. */
  hostRules: string[];
  switches: string[];
  /** Path of the program; detected if absent. */
  program?: string;
};

const THEME_FILE = 'Last Theme';

export function startScript(options: EngineOptions): string {
  const { profile, hostRules } = options;
  const names = new Set(hostRules.flatMap((rule) => /^MAP (\S+):\d+ /.exec(rule)?.[1] ?? []));
  return [
    ...(process.platform === 'linux'
      ? [
          `export XDG_CONFIG_HOME=${quoted(join(profile, DESKTOP_FOLDER))}`,
          `export DCONF_PROFILE=${quoted(join(profile, DESKTOP_FOLDER, WAYLAND_SETTINGS))}`,
          ...(hasModule
            ? [
                `export ${MODULES}=${quoted(join(profile, DESKTOP_FOLDER, TOOLKIT_MODULE))}"\${${MODULES}:+:$${MODULES}}"`,
              ]
            : []),
          `export PATH=${quoted(join(profile, NO_TOOLS_FOLDER))}:"$PATH"`,
          // For what the engine draws with the desktop's toolkit.
          ...(lastTheme(profile) === 'dark' ? ['export GTK_THEME="${GTK_THEME-Adwaita:dark}"'] : []),
        ]
      : []),
    // The engine follows the system's proxy, which can't resolve names that are served on this machine.
    'no_proxy="${no_proxy-$NO_PROXY}"',
    `export no_proxy="\${no_proxy:+$no_proxy,}"${quoted([...names].join())}`,
    `exec ${[programFor(options), ...switchesFor(options)].map(quoted).join(' ')}`,
    '',
  ].join('\n');
}

export const quoted = (text: string): string => `'${text.replaceAll("'", "'\\''")}'`;

function switchesFor({ profile, headless, hostRules, switches }: EngineOptions): string[] {
  const features = [
    'IsolatedWebApps',
    'IsolatedWebAppDevMode', // the chrome page is an installed app
    'ControlledFrame', // tabs are embedded pages in it
    'UnframedIwa', // its windows have no title bar from the engine
    // Keeps memory for the next file instead of returning it to the system each time: pages with hundreds of files load 10 % faster.
    'PartitionAllocLargeEmptySlotSpanRing',
    'PartitionAllocAdjustSizeWhenInForeground',
    'GlobalPrivacyControl',
    'GlobalPrivacyControlForce', // every request says "Sec-GPC: 1"
  ];
  const off = [
    'HardwareMediaKeyHandling',
    'GlobalMediaControls', // we handle media keys and controls
    'MediaRouter', // searches the network for devices
    'NetworkTimeServiceQuerying', // asks its vendor for the time, for a warning that is never shown here
    'IsolatedWebAppsWindowOpenPermissionServiceNotification', // would notify the user the first few times the app opens a window
    'SpareRendererForSitePerProcess', // a spare process that pages in their own partition can't use
    // An embedded page that requests digital credentials crashes the whole engine (seen in 156).
    'WebIdentityDigitalCredentials',
    'WebIdentityDigitalCredentialsCreation',
    // The engine shows account and payment prompts only in ordinary tabs. Without these features, sites open a window or show a form
    // instead.
    'FedCm',
    'WebPayments',
    'EyeDropper', // its button in color fields would do nothing, and sites would hear that the user canceled
  ];
  return [
    '--remote-debugging-pipe', // the only way to control it, closed to other programs
    '--no-startup-window', // windows open only on request, and it keeps running without any
    `--user-data-dir=${profile}`,
    `--enable-features=${features.join(',')}`,
    `--disable-features=${off.join(',')}`,
    `--host-resolver-rules=${hostRules.join(',')}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--noerrdialogs', // no prompts of its own
    '--disable-sync',
    '--disable-domain-reliability',
    '--disable-pings', // no account or statistics traffic
    '--gaia-url=http://localhost:1', // else it keeps asking its vendor who is signed in to the engine itself
    '--disable-blink-features=AutomationControlled', // because of the pipe, pages would take the user for a bot and refuse sign-in
    '--enable-gpu-rasterization',
    '--allow-pre-commit-input', // else a new document swallows keys, even the browser's shortcuts, for half a second until it is painted
    // The engine's windows appear before their page does. Pages are told the theme individually.
    ...(lastTheme(profile) === 'dark' ? ['--force-dark-mode'] : []),
    // Unattended runs download nothing either; for users, this fetches lists of bad certificates and translation models.
    ...(headless
      ? [
          '--headless=new',
          '--screen-info={1920x1080}', // else no window would fit on the virtual screen
          '--disable-background-networking',
          '--disable-component-update',
        ]
      : []),
    ...switchesForMachine(),
    ...switches,
  ];
}

/** What any engine needs to run on this machine at all. */
export const switchesForMachine = (): string[] => [
  ...(sharedMemoryIsSmall() ? ['--disable-dev-shm-usage'] : []), // in containers, where the engine would crash
  ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []), // root can't use the sandbox; the second switch hides the warning bar
];

/** The engine starts before the desktop's theme is known, so it uses the last one. */
export function rememberTheme(profile: string, theme: string): void {
  if (lastTheme(profile) === theme) return;
  try {
    writeFileSync(join(profile, THEME_FILE), theme);
  } catch {
    /* a full disk: the next start flashes */
  }
}

export function lastTheme(profile: string): string {
  try {
    return readFileSync(join(profile, THEME_FILE), 'utf8');
  } catch {
    return ''; // the first start
  }
}

export function programFor({ program = findProgram() }: { program?: string | undefined }): string {
  if (program.includes('/') && !existsSync(program)) throw new EngineError(`Chromium at ${program} does not exist.`);
  return program;
}

/** The system's wrapper script costs 30 ms and adds its own switches, so we prefer the program behind it. */
function findProgram(): string {
  const places = [
    '/usr/lib/chromium/chromium',
    '/usr/lib64/chromium-browser/chromium-browser',
    '/usr/lib/chromium-browser/chromium-browser',
  ];
  for (const folder of (process.env.PATH ?? '').split(delimiter))
    for (const name of ['chromium', 'chromium-browser']) places.push(join(folder, name));
  if (process.platform === 'darwin') places.push('/Applications/Chromium.app/Contents/MacOS/Chromium');
  const found = places.find((path) => existsSync(path));
  if (!found)
    throw new EngineError('Chromium is not installed; on Debian and Ubuntu "apt-get install chromium" installs it.');
  return found;
}

function sharedMemoryIsSmall(): boolean {
  try {
    const { bavail, bsize } = statfsSync('/dev/shm');
    return bavail * bsize < 4e9;
  } catch {
    return false;
  }
}
