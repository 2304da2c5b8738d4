// Makes a fresh clone ready to run: packages, Chromium, the built pages. Plain Node 20 with nothing installed must do.
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));
const nodeFolder = join(root, 'node_modules/node/bin');
/** The Node that runs everything of ours; systems ship older ones. */
export const node = join(nodeFolder, 'node');

/** A reason that the person at the keyboard can act on. Shown as one plain line, without a stack. */
export class Missing extends Error {}

/** Installs packages when they differ from the lock file. */
export function installPackages() {
  if (packagesFit()) return;
  console.log('Installing packages …');
  // "ci" empties the folder first, which would pull the packages from under a program that runs from here.
  const command = existsSync(join(root, 'node_modules/.package-lock.json')) ? 'install' : 'ci';
  run(
    'npm',
    [command, '--no-audit', '--no-fund', '--loglevel=error'],
    'The packages could not be installed; npm says why above.',
  );
  // Where install scripts are switched off for the whole machine, this package still needs its own.
  if (!existsSync(node))
    run('npm', ['rebuild', 'node', '--ignore-scripts=false'], 'Node 24 could not be installed; npm says why above.');
  if (!existsSync(node)) throw new Missing('The package "node" has no program for this machine.');
}

/** Chromium draws every window. Root installs it where apt-get is; anybody else is told what to do. */
export function installChromium() {
  if (process.env.QUIB_CHROMIUM || onPath('chromium') || onPath('chromium-browser')) return;
  installSystemPackages(
    ['chromium'],
    'Chromium is missing. Please install it, on Debian with "sudo apt-get install chromium".',
  );
}

/** A message bus with a keyring, for the tests of what talks to the desktop. */
export function installTestPrograms() {
  const missing = Object.entries({ 'dbus-daemon': 'dbus', 'gnome-keyring-daemon': 'gnome-keyring', Xvfb: 'xvfb' })
    .filter(([program]) => !onPath(program))
    .map(([, name]) => name);
  if (missing.length)
    installSystemPackages(missing, `The tests need ${missing.join(', ')}; please install what is missing.`);
}

function installSystemPackages(names, otherwise) {
  if (process.getuid?.() !== 0 || !onPath('apt-get')) throw new Missing(otherwise);
  console.log(`Installing ${names.join(', ')} …`);
  const apt = (...args) =>
    spawnSync('apt-get', ['-qq', '-o', 'Dpkg::Use-Pty=0', ...args], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    }).status === 0;
  const install = () => apt('install', '-y', '--no-install-recommends', ...names);
  if (!install() && !(apt('update') && install())) throw new Missing(otherwise);
}

export const onPath = (program) =>
  (process.env.PATH ?? '').split(delimiter).some((folder) => folder && existsSync(join(folder, program)));

/** The environment for programs of ours: `node` and `npx` mean the newer Node there. */
export const environment = (more = {}) => ({
  ...process.env,
  ...more,
  PATH: `${nodeFolder}${delimiter}${process.env.PATH ?? ''}`,
});

/** Runs a TypeScript file and ends as it ends: signals go on to it, and its exit code comes back. */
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

/** Runs the work of a script and turns a missing piece into one sentence. */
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
  // Optional ones for other systems are never installed.
  return Object.entries(wanted).every(
    ([path, { version, optional }]) =>
      path === '' || (installed[path] ? installed[path].version === version : optional === true),
  );
}

function run(command, args, problem) {
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });
  if (status !== 0) throw new Missing(problem);
}
