/*
 * Checks the rules that confine a project's programs to an account of their own: account names,
 * the folders that are opened, passed through or shut, the tools that stay readable, and the
 * variables a program receives. The first two tests work on plain strings. The other two build a
 * temporary folder and remove it in a finally block, so a failed expectation leaves nothing
 * behind. No test needs sudo or a real account.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { wrap } from './sudo.ts';
import { folderProblem, placesFor, usernameFor } from './model.ts';
import { toolPlaces } from './tool-places.ts';

test('only short names of plain characters become accounts', () => {
  // 20 characters, the longest id accepted for Linux; one more is refused. On Windows the limit is
  // 16, since "qvt-" brings the name to 20, the most a local account name can have there.
  const id = 'aB3_-678901234567890';
  expect(usernameFor(id, 'linux')).toBe(`qvt-${id}`);
  expect(usernameFor(id.slice(0, 16), 'win32')).toBe(`qvt-${id.slice(0, 16)}`);
  for (const [bad, platform] of [
    ...['', `${id}1`, 'a b', 'a.b', '../a', "a'b", 'a\n'].map((text) => [text, 'linux'] as const),
    [id.slice(0, 17), 'win32'] as const,
  ])
    expect(() => usernameFor(bad, platform)).toThrow('failed sanitization');
});

test("an account can pass through its project's parent folders, but cannot enter those with other data", () => {
  const own = ['/home/u', '/home/u/.quib-browser', '/data/browser'];
  const tools = ['/home/u/.quib-vantle/binaries/node/24', '/home/u/code/p/node_modules/.bin/x'];
  // The tool under node_modules is not listed, because opening the project already covers it.
  // `/home/u` is the user's own folder but also a passage, so it is missing from `shut`.
  expect(placesFor({ folder: '/home/u/code/p', tools, own })).toEqual({
    open: ['/home/u/code/p', '/home/u/.quib-vantle/binaries/node/24'],
    passages: [
      ...['/home/u/code', '/home/u', '/home', '/'],
      ...['/home/u/.quib-vantle/binaries/node', '/home/u/.quib-vantle/binaries', '/home/u/.quib-vantle'],
    ],
    shut: ['/home/u/.quib-browser', '/data/browser'],
  });
  // No path to `/srv/p` leads through the home folder, so here all three own folders are shut.
  expect(placesFor({ folder: '/srv/p', tools: [], own }).shut).toEqual(own);

  const others = ['/home/u/code/other'];
  const problem = (folder: string) => folderProblem(folder, { own, ours: ['/data/browser'], others });
  // The second folder lies inside one of `own` and is still accepted: only those in `ours` count
  // as the browser's.
  expect(['/home/u/code/p', '/home/u/.quib-browser/apps/notes/p'].map(problem)).toEqual([null, null]);
  for (const folder of ['/', '/home', '/home/u']) expect(problem(folder)).toContain('holds more than a project');
  expect(problem('/data/browser/x')).toContain('belongs to the browser');
  for (const folder of ['/home/u/code', '/home/u/code/other/in']) expect(problem(folder)).toContain('overlap');
});

test('for tools in the home folder, only their own files are made accessible', () => {
  const home = mkdtempSync(join(tmpdir(), 'quib-tools-'));
  try {
    for (const folder of ['.local/bin', '.local/lib/node_modules/npm/bin', 'own/node/24/dist/bin'])
      mkdirSync(join(home, folder), { recursive: true });
    for (const file of ['.local/bin/node', '.local/bin/mine', '.local/lib/node_modules/npm/bin/cli.js'])
      writeFileSync(join(home, file), '');
    // The target is relative to the link's folder. Both the link and the package it leads to must
    // be readable for npm to start.
    symlinkSync('../lib/node_modules/npm/bin/cli.js', join(home, '.local/bin/npm'));
    const path = ['own/node/24/dist/bin', '.local/bin'].map((name) => join(home, name)).join(':');
    const found = toolPlaces({
      home,
      path: `${path}:/usr/bin`,
      names: ['node', 'npm', 'git'],
      root: join(home, 'own'),
    });
    // The order follows PATH, then `names`. The downloaded tool is cut to TOOL/VERSION, `mine` was
    // not asked for, and `/usr/bin` is outside the home folder.
    const wanted = ['own/node/24', '.local/bin/node', '.local/bin/npm', '.local/lib/node_modules/npm'];
    expect(found).toEqual(wanted.map((name) => join(home, name)));
  } finally {
    rmSync(home, { recursive: true });
  }
});

test('environment variables are not passed on the command line, and arrive unchanged', () => {
  const folder = mkdtempSync(join(tmpdir(), 'quib-sudo-'));
  try {
    const env = { TOKEN: `a'b"c $(id)\n%/`, LD_X: '1', HOME: '/elsewhere', GONE: undefined };
    const given = { account: 'qvt-p', folder, mark: 'm', gitConfig: '' };
    const { argv, env: carried } = wrap(given, ['node', '-p', 'JSON.stringify(process.env)'], env);
    expect(argv.slice(0, 6)).toEqual(['/usr/bin/sudo', '-n', '--preserve-env=QUIB_ENV', '-u', 'qvt-p', '--']);
    expect(argv.join(' ')).not.toContain('$(id)');
    // Leaves out sudo and its five arguments, so the same shell script runs as the current user.
    const [program = '', ...rest] = argv.slice(6);
    const { stdout } = spawnSync(program, rest, { env: { PATH: process.env.PATH, ...carried }, encoding: 'utf8' });
    const seen = JSON.parse(stdout);
    // The project's HOME replaces the one passed in.
    expect(seen).toMatchObject({ TOKEN: env.TOKEN, LD_X: '1', HOME: `${folder}/.quib-vantle/home`, QUIB_RUN: 'm' });
    expect(Object.keys(seen)).not.toContain('QUIB_ENV');
    // Names go into the script unquoted, so this one would end the export and run `id`.
    expect(() => wrap(given, ['x'], { 'A;id': '' })).toThrow('is not a valid variable name');
  } finally {
    chmodSync(folder, 0o700);
    rmSync(folder, { recursive: true });
  }
});
