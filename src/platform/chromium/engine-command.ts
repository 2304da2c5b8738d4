/**
 * How the engine is started: a text for the shell, since the launcher of an installed copy starts it before us, just as it was
 * started the last time (early-engine.ts).
 */
import { existsSync, readFileSync, statfsSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { EngineError } from '../errors.ts';
import { DESKTOP_FOLDER, NO_TOOLS_FOLDER } from './engine-profile.ts';

export type EngineOptions = {
  /** Folder of the engine's own profile. */
  profile: string;
  headless: boolean;
  /** "MAP name address:port" rules, for test sites and the local service. */
  hostRules: string[];
  switches: string[];
  /** Path of the program; found by itself when absent. */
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
          `export PATH=${quoted(join(profile, NO_TOOLS_FOLDER))}:"$PATH"`,
          // What the engine draws with the desktop's toolkit.
          ...(lastTheme(profile) === 'dark' ? ['export GTK_THEME="${GTK_THEME-Adwaita:dark}"'] : []),
        ]
      : []),
    // The engine follows the system's proxy, which knows nothing of names that are served on this machine.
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
    'UnframedIwa', // its windows have no title bar of the engine's
    'NetworkServiceInProcess2', // one process less to wait for at each start
    // Memory is kept for the next file instead of going back to the system each time: pages with hundreds of files load 10 % faster.
    'PartitionAllocLargeEmptySlotSpanRing',
    'PartitionAllocAdjustSizeWhenInForeground',
    'GlobalPrivacyControl',
    'GlobalPrivacyControlForce', // every request says "Sec-GPC: 1"
  ];
  const off = [
    'HardwareMediaKeyHandling',
    'GlobalMediaControls', // media keys and controls are ours
    'MediaRouter', // looks for devices in the network
    'NetworkTimeServiceQuerying', // asks its maker for the time, for a warning of its own that nobody sees here
    'IsolatedWebAppsWindowOpenPermissionServiceNotification', // it would tell of the first questions that the app opens windows
    'NetworkServiceDedicatedThread', // with a thread of its own in there, pages with hundreds of files load 7 % slower
    'SpareRendererForSitePerProcess', // a process kept ready, which no page in a partition of its own can take
    // An embedded page that asks for a wallet's papers brings the whole engine down (seen in 156).
    'WebIdentityDigitalCredentials',
    'WebIdentityDigitalCredentialsCreation',
    // The engine asks for an account or a payment in ordinary tabs alone. Without these, sites open a window or show a form instead.
    'FedCm',
    'WebPayments',
  ];
  return [
    '--remote-debugging-pipe', // the only way to talk to it, closed to other programs
    '--no-startup-window', // windows open when we say so, and it lives on without any
    `--user-data-dir=${profile}`,
    `--enable-features=${features.join(',')}`,
    `--disable-features=${off.join(',')}`,
    `--host-resolver-rules=${hostRules.join(',')}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--noerrdialogs', // no questions of its own
    '--disable-sync',
    '--disable-domain-reliability',
    '--disable-pings', // no traffic for accounts and statistics
    '--gaia-url=http://localhost:1', // else it asks its maker again and again who is signed in to the engine itself
    '--disable-blink-features=AutomationControlled', // the pipe would make pages take the user for a robot, and refuse to sign them in
    '--enable-gpu-rasterization',
    '--allow-pre-commit-input', // else a new document swallows keys until it is painted, for half a second, the browser's shortcuts too
    // The engine's windows are seen before the page in them. Pages are told of the theme one by one.
    ...(lastTheme(profile) === 'dark' ? ['--force-dark-mode'] : []),
    // Runs that nobody watches fetch nothing either; for people it brings lists of bad certificates and translation models.
    ...(headless
      ? [
          '--headless=new',
          '--screen-info={1920x1080}', // else no window would fit on the imagined screen
          '--disable-background-networking',
          '--disable-component-update',
        ]
      : []),
    ...switchesForMachine(),
    ...switches,
  ];
}

/** What any engine needs to run here at all. */
export const switchesForMachine = (): string[] => [
  ...(sharedMemoryIsSmall() ? ['--disable-dev-shm-usage'] : []), // as in containers, where the engine would crash
  ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []), // root cannot have the sandbox; the second hides the warning bar
];

/** The engine starts before anybody has asked the desktop for its theme, so the last one counts. */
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

/** The system's wrapper script costs 30 ms and adds switches of its own, so the program behind it is preferred. */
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
