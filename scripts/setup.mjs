// Gets a fresh clone ready to run: packages, Chromium, built pages. Must work on plain Node 20 with nothing installed.
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));
const nodeFolder = join(root, 'node_modules/node/bin');
/** The Node that runs all our code; systems ship older ones. */
export const node = join(nodeFolder, 'node');

/** An error that the user can fix. Shown as a plain message without a stack trace. */
export class Missing extends Error {}

/** Installs packages if they differ from the lock file. */
export function installPackages() {
  if (packagesFit()) return;
  console.log('Installing packages…');
  // "ci" empties the folder first, which would break a program that is running from it.
  const command = existsSync(join(root, 'node_modules/.package-lock.json')) ? 'install' : 'ci';
  run(
    'npm',
    [command, '--no-audit', '--no-fund', '--loglevel=error'],
    'The packages could not be installed. See the message from npm above.',
  );
  // This package needs its install script even where those are disabled globally.
  if (!existsSync(node))
    run(
      'npm',
      ['rebuild', 'node', '--ignore-scripts=false'],
      'Node 24 could not be installed. See the message from npm above.',
    );
  if (!existsSync(node)) throw new Missing('The package "node" does not support this computer.');
}

/** Chromium draws every window. If we are root and apt-get exists, we install and update it; otherwise we print instructions. */
export function installChromium() {
  if (process.env.QUIB_CHROMIUM) return; // the browser reports problems with that program when it starts
  const command = 'On Debian, run "sudo apt-get update && sudo apt-get install chromium".';
  const installed = chromiumVersion();
  if (installed === null) installSystemPackages(['chromium'], `Chromium is missing: please install it. ${command}`);
  else if (installed < oldest)
    installSystemPackages(['chromium'], `${tooOld(installed)} Please bring it up to date. ${command}`);
  const version = installed >= oldest ? installed : chromiumVersion();
  if (version < oldest) throw new Missing(`${tooOld(version)} The package sources of this system offer no newer one.`);
}

const { oldest } = JSON.parse(readFileSync(join(root, 'src/platform/chromium/versions.json'), 'utf8'));
const tooOld = (version) => `Chromium ${version} is too old: version ${oldest} or newer is needed.`;

/**
 * The version of the installed Chromium, or null. If a program does not report its version, it counts as new enough: starting it shows what
 * is wrong.
 */
function chromiumVersion() {
  const program = findOnPath('chromium') ?? findOnPath('chromium-browser');
  if (!program) return null;
  // Checking takes up to half a second, so a version that was new enough is only checked again after the program changes.
  const note = join(root, '.cache/chromium');
  const state = `${oldest} ${program} ${statSync(program).mtimeMs}`;
  if (existsSync(note) && readFileSync(note, 'utf8') === state) return oldest;
  const { stdout } = spawnSync(program, ['--version'], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] });
  const version = Number(/(\d+)\.\d+\.\d+/.exec(stdout ?? '')?.[1] ?? oldest);
  if (version >= oldest) {
    mkdirSync(dirname(note), { recursive: true });
    writeFileSync(note, state);
  }
  return version;
}

/** A message bus with a keyring, for tests of desktop integration, and an unprivileged user, for tests with other accounts. */
export function installTestPrograms() {
  const isRoot = process.getuid?.() === 0; // only root can create accounts, and those tests say so
  const needed = { 'dbus-daemon': 'dbus', 'gnome-keyring-daemon': 'gnome-keyring', Xvfb: 'xvfb' };
  const missing = Object.entries({ ...needed, ...(isRoot && { sudo: 'sudo', setfacl: 'acl' }) })
    .filter(([program]) => !findOnPath(program))
    .map(([, name]) => name);
  if (missing.length) installSystemPackages(missing, `The tests need ${missing.join(', ')}. Please install them.`);
  if (isRoot && spawnSync('id', ['-u', 'quib-tests'], { stdio: 'ignore' }).status !== 0)
    spawnSync('useradd', ['--create-home', 'quib-tests'], { stdio: 'inherit' });
}

let listsAreFresh = false;

function installSystemPackages(names, otherwise) {
  if (process.getuid?.() !== 0 || !findOnPath('apt-get')) throw new Missing(otherwise);
  console.log(`Installing ${names.join(', ')}…`);
  const apt = (...args) =>
    spawnSync('apt-get', ['-qq', '-o', 'Dpkg::Use-Pty=0', ...args], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    }).status === 0;
  // Stale package lists install old versions. If one source fails, another may still have the packages.
  if (!listsAreFresh) apt('update');
  listsAreFresh = true;
  if (!apt('install', '-y', '--no-install-recommends', ...names)) throw new Missing(otherwise);
}

const findOnPath = (program) =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .map((folder) => join(folder, program))
    .find((path) => existsSync(path)) ?? null;

/** The environment for our programs, in which `node` and `npx` are the newer Node. */
export const environment = (more = {}) => ({
  ...process.env,
  ...more,
  PATH: `${nodeFolder}${delimiter}${process.env.PATH ?? ''}`,
});

/** Runs a TypeScript file, forwards signals to it, and exits with its exit code. */
export function runFile(file, args = [], env = {}) {
  const child = spawn(node, ['--disable-warning=ExperimentalWarning', join(root, file), ...args], {
    stdio: 'inherit',
    env: environment(env),
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal));
  return new Promise((resolve, reject) => {
    child.on('error', reject);
    child.on('exit', (code, signal) => resolve(code ?? (signal === 'SIGINT' ? 130 : 143)));
  });
}

/** Runs a script's main function and reports a missing dependency in one sentence. */
export async function main(work) {
  try {
    process.exitCode = (await work()) ?? 0;
  } catch (error) {
    if (!(error instanceof Missing)) throw error;
    console.error(error.message);
    process.exitCode = 1;
  }
}

function packagesFit() {
  const packages = (file) => {
    try {
      return JSON.parse(readFileSync(join(root, file), 'utf8')).packages;
    } catch {
      return null;
    }
  };
  const installed = packages('node_modules/.package-lock.json');
  const wanted = packages('package-lock.json');
  if (!installed || !wanted || !existsSync(node)) return false;
  // After an interrupted install, or in a shared folder, packages that are listed may be missing.
  const { dependencies, devDependencies } = wanted[''];
  const own = Object.keys({ ...dependencies, ...devDependencies });
  if (!own.every((name) => existsSync(join(root, 'node_modules', name, 'package.json')))) return false;
  // Optional packages for other systems are never installed.
  return Object.entries(wanted).every(
    ([path, { version, optional }]) =>
      path === '' || (installed[path] ? installed[path].version === version : optional === true),
  );
}

function run(command, args, problem) {
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });
  if (status !== 0) throw new Missing(problem);
}
