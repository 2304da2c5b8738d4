/*
 * Runs the Linux side of `createSystem` against a throwaway home folder. Shell scripts named
 * `xdg-open` and `xdg-mime` go first on the PATH, so opening and registering are recorded in files
 * there, and the assertions read those files back. `beforeEach` fills `home` and `env`, which
 * `create` then hands to the system, so a system must be created inside a test. No bus is passed,
 * which leaves `revealInFolder` with its fallback.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createSystem } from './system.ts';

let home: string;
let env: Record<string, string>;
/**
 * One entry per logged start of the `xdg-open` stub, oldest first, or an empty list while it has
 * written nothing.
 */
const opened = () =>
  existsSync(join(home, 'opened')) ? readFileSync(join(home, 'opened'), 'utf8').trim().split('\n') : [];
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'system-test-'));
  mkdirSync(join(home, 'bin'));
  const stub = (name: string, script: string) => {
    writeFileSync(join(home, 'bin', name), `#!/bin/sh\n${script}\n`);
    chmodSync(join(home, 'bin', name), 0o755);
  };
  // The number of arguments is logged with the first one, so `1:` in an expectation proves that
  // the address arrived in one piece. The path ending in `unknown.zzz` exits with 4 before
  // logging, which plays a failed open.
  stub('xdg-open', `[ "$1" = ${home}/unknown.zzz ] && exit 4; echo "$#:$1" >> ${home}/opened`);
  // Keeps each default in a file named after the last part of the type: `x-scheme-handler/meet`
  // lives in `meet` in the home folder. A query for a missing file prints nothing.
  stub(
    'xdg-mime',
    `if [ "$1" = query ]; then cat "${home}/$(basename "$3")" 2>/dev/null; else echo "$2" > "${home}/$(basename "$3")"; fi`,
  );
  // The stubs win over installed programs, while the rest of the PATH still provides `cat` and
  // `basename`.
  env = { PATH: `${home}/bin:${process.env.PATH}`, HOME: home };
});
afterEach(() => rmSync(home, { recursive: true }));

const create = (program = '/opt/quib') =>
  createSystem({
    platform: 'linux',
    bus: null,
    launcher: { program, args: [] },
    name: 'Test',
    icon: '/icon.png',
    metrics: async () => [],
    env,
  });

test('only safe addresses are opened, each as a single argument', async () => {
  const system = create();
  await system.openExternal('https://a.test/?q=$(touch x)&b;c');
  // Parsing the address as a URL changes the space to `%20`; the other signs arrive as they were.
  expect(opened()).toEqual(['1:https://a.test/?q=$(touch%20x)&b;c']);
  for (const address of ['file:///etc/passwd', 'javascript:1', '--help', ''])
    await expect(system.openExternal(address)).rejects.toThrow();

  await system.openContact('mailto:ada@a.test?subject=Hi&attach=/etc/passwd');
  expect(opened().at(-1)).toBe('1:mailto:ada@a.test?subject=Hi');
  await expect(system.openContact('ssh://a.test')).rejects.toThrow();
  await system.openOutside(`meet:join?a='b'\`id\`&c=1`);
  expect(opened().at(-1)).toBe('1:meet:join?a=%27b%27%60id%60&c=1');
  for (const address of ['https://a.test', 'file:///etc/passwd', 'view-source:x', 'shell:x', '--help'])
    await expect(system.openOutside(address)).rejects.toThrow();
  expect(await system.programFor('meet')).toBeNull();
  mkdirSync(join(home, '.local/share/applications/sub'), { recursive: true });
  writeFileSync(
    join(home, '.local/share/applications/sub/a.desktop'),
    '[Desktop Entry]\nName=Meetings\nExec=meet %u\n',
  );
  // The id `sub-a.desktop` stands for the file `sub/a.desktop`, so the name is found by reading
  // the dash as a folder.
  writeFileSync(join(home, 'meet'), 'sub-a.desktop');
  expect(await system.programFor('meet')).toBe('Meetings');

  const here: string[] = [];
  system.openHere = (url) => here.push(url);
  await system.openExternal('https://b.test/');
  expect(await system.makeDefaultBrowser('https')).toBe(true);
  // The same call that reached `xdg-open` before now goes to `openHere`, because this browser has
  // become the default for `https`.
  await system.openExternal('https://c.test/');
  // The stub keeps one file per scheme and `http` was never set, so it has no default.
  expect(await system.isDefaultBrowser('http')).toBe(false);
  expect([opened().at(-1), here]).toEqual(['1:https://b.test/', ['https://c.test/']]);
});

test('files open, and a failure returns the reason', async () => {
  const system = create();
  const known = join(home, '-a b.txt');
  const unknown = join(home, 'unknown.zzz');
  for (const path of [known, unknown]) writeFileSync(path, '');
  expect(await system.openPath(known)).toBe('');
  expect(await system.openPath(unknown)).toContain('unknown.zzz');
  expect(await system.openPath(join(home, 'gone'))).toContain('no file');
  await system.revealInFolder(known);
  // The missing file never reaches the opener and the unknown one exits before logging, so what
  // remains is the known file and the folder opened by `revealInFolder`.
  expect(opened()).toEqual([`1:${known}`, `1:${home}`]);
});

test("the login item works with special characters in the program's path, and can be removed", async () => {
  const program = join(home, 'we"ird $HOME `x` 100% \\ name');
  writeFileSync(program, `#!/bin/sh\necho "$@" > ${home}/started\n`);
  chmodSync(program, 0o755);
  const system = create(program);
  await system.setLoginItem({ openAtLogin: true, args: ['--background'] });
  const entry = join(home, '.config/autostart/quib-vantle.desktop');
  // Undo the entry's two layers of escapes as a desktop does, then let a shell split the quoted parts.
  const line = /^Exec=(.*)$/m.exec(readFileSync(entry, 'utf8'))![1]!.replaceAll('\\\\', '\\').replaceAll('%%', '%');
  execFileSync('sh', ['-c', line]);
  expect(readFileSync(join(home, 'started'), 'utf8')).toBe('--background\n');
  await system.setLoginItem({ openAtLogin: false, args: [] });
  expect(existsSync(entry)).toBe(false);
});
