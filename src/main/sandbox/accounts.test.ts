import { type ChildProcess, execFileSync, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { shellQuote } from './model.ts';
import { forget, idsOfUser, sayYes, sh, USER, whyNot } from './testing/ordinary-user.ts';
import type { Work } from './testing/user.ts';

const realTest = test.skipIf(whyNot !== '');
vi.setConfig({ testTimeout: 120_000 }); // each step starts several programs

const number = randomUUID().slice(0, 6);
/**
 * In its own folder owned by root. Next to other files of the same user, such as another run's, it would make this run's accounts lose
 * access to them.
 */
const aside = `/home/quib-${number}`;
const home = `${aside}/it`;
const [one, two] = [`a${number}`, `b${number}`];
const [first, second] = [join(home, "code/it's one"), join(home, 'code/two')];
const place = shellQuote(first);
const app = 'https://notes.test';
const browsers: ChildProcess[] = [];
let sayNo = () => {};

beforeAll(() => {
  if (whyNot) return;
  sayNo = sayYes(join(home, 'bin'));
  for (const folder of [first, second, join(home, '.local/bin'), join(home, '.quib-browser')])
    mkdirSync(folder, { recursive: true });
  // The only Node on its PATH is in the home folder.
  const npm = dirname(dirname(realpathSync(execFileSync('which', ['npm'], { encoding: 'utf8' }).trim())));
  cpSync(process.execPath, join(home, '.local/bin/node'));
  cpSync(npm, join(home, '.local/lib/node_modules/npm'), { recursive: true });
  symlinkSync('../lib/node_modules/npm/bin/npm-cli.js', join(home, '.local/bin/npm'));
  for (const [name, mode] of [
    ['open', 0o644],
    ['closed', 0o600],
    ['.quib-browser/grants.json', 0o644],
  ] as const)
    writeFileSync(join(home, name), 'private', { mode });
  writeFileSync(join(home, '.gitconfig'), "[user]\n\tname = It's me\n\temail = me@notes.test\n");
  execFileSync('chown', ['-R', `${USER}:`, home]);
  chmodSync(home, 0o700);
}, 60_000);

afterAll(() => {
  for (const browser of browsers) browser.kill('SIGKILL');
  if (whyNot) return;
  for (const id of [one, two]) forget(id);
  sayNo();
  rmSync(aside, { recursive: true, force: true });
});

type Browser = Work & { pid: number; kill(): void };

function startBrowser(): Browser {
  const child = fork(join(import.meta.dirname, 'testing/user.ts'), {
    ...idsOfUser(),
    cwd: '/',
    env: { HOME: home, PATH: `${home}/bin:${home}/.local/bin:/usr/bin:/bin`, USER },
    execArgv: ['--disable-warning=ExperimentalWarning'],
  });
  browsers.push(child);
  const ask = (name: string, args: unknown[]) =>
    new Promise((resolve, reject) => {
      child.once('message', (answer: { value?: unknown; error?: string }) =>
        answer.error === undefined ? resolve(answer.value) : reject(new Error(answer.error)),
      );
      child.send({ name, args });
    });
  return new Proxy({} as Browser, {
    get(_, name: string) {
      if (name === 'pid') return child.pid;
      return name === 'kill' ? () => child.kill('SIGKILL') : (...args: unknown[]) => ask(name, args);
    },
  });
}

let browser: Browser;
const output = async (folder: string, script: string, env?: Record<string, string>) =>
  (await browser.run(folder, script, env)).output.trim();
const left = (account: string) =>
  sh(`ps -o pid,ppid,sess,args -u ${account} | tail -n +2 | grep -v defunct`, 'root').output.trim();

realTest('programs of a project can read it, but none of the user’s other files', async () => {
  browser = startBrowser();
  await browser.initialize(one, app, first);
  await browser.initialize(two, app, second);
  sh(`cd '${second}'; echo private > other; echo private > ${home}/late`); // while nothing runs

  const files = ['open', 'closed', 'late', 'code/two/other', '.quib-browser/grants.json'];
  const tries = files.map((name) => `cat ${home}/${name}`).join('; ');
  const own = browser.pid;
  expect(await output(first, `id -un; ${tries}; ls ${home}; kill ${own}; echo end`)).not.toContain('private');
  expect(await output(first, `${tries}; ls ${home} ${home}/code; kill -0 ${own}`)).toMatch(
    /^(.*(Permission denied|not permitted)\s*){8}$/i,
  );
  // Anything created while it runs is closed from the first moment, even a file that is saved again and again.
  await browser.begin(first, `echo; while :; do cat ${home}/later ${home}/made/in 2>/dev/null && echo > seen; done`);
  const save = `echo private > ${home}/new; mv ${home}/new ${home}/later`;
  sh(`mkdir ${home}/made; echo private > ${home}/made/in; for i in $(seq 200); do ${save}; done`);
  await expect.poll(() => sh(`getfacl -dp ${home}/made | grep -c user`).output).toBe('0\n');
  await browser.end();
  expect(existsSync(join(first, 'seen'))).toBe(false);
  expect(sh(`getfacl -p ${home}/later`).output).toContain(`user:qvt-${one}:---`);
  // And back to normal once nothing is running.
  await expect.poll(() => sh(`getfacl -dp ${home} | grep -c user`).output).toBe('0\n');
  expect(sh(`echo > ${home}/usual; stat -c %a ${home}/usual`).output).toBe('644\n');

  const see =
    'case "$(cat /proc/[0-9]*/cmdline 2>/dev/null | tr "\\0" " ")" in *"$TOKEN"*) echo seen;; *) echo unseen;; esac';
  expect(await output(first, `id -un; echo "$TOKEN"; ${see}`, { TOKEN: `it's "${number}" %` })).toBe(
    `qvt-${one}\nit's "${number}" %\nunseen`,
  );
});

realTest(
  'a project can be built with Node from the home folder, and the user and its programs can edit each other’s files',
  async () => {
    const files = {
      'package.json': { name: 'it', dependencies: { dep: 'file:dep' }, scripts: { build: 'node build.js > built' } },
      'dep/package.json': { name: 'dep', version: '1.0.0', main: 'main.js' },
    };
    mkdirSync(join(first, 'dep'));
    for (const [name, content] of Object.entries(files)) writeFileSync(join(first, name), JSON.stringify(content));
    writeFileSync(join(first, 'dep/main.js'), 'module.exports = process.execPath;');
    writeFileSync(join(first, 'build.js'), "console.log(require('dep'));");
    execFileSync('chown', ['-R', `${USER}:`, join(first, 'dep'), join(first, 'package.json'), join(first, 'build.js')]);
    expect(
      await output(first, 'npm install --offline --no-audit --no-fund && npm run build --silent && cat built'),
    ).toMatch(new RegExp(`${home}/.local/bin/node$`));
    const begin = `cd ${place}; git init -q; echo node_modules > .gitignore; git add . && git commit -qm One && echo done`;
    expect(sh(`HOME=${home}; ${begin}`).output).toBe('done\n');
    const branch = 'git checkout -qb other && mkdir src && echo a > src/a && git add . && git commit -qm Two';
    expect(await output(first, `${branch} && git log --format=%an`)).toBe("It's me\nIt's me");

    // Created by the program, then changed and deleted by the user.
    const make =
      'umask 077; mkdir -p made/deep; echo a > made/deep/file; echo a > made/secret; chmod 700 made; mv made/deep moved';
    expect(await output(first, make)).toBe('');
    await expect.poll(() => sh(`test -w ${place}/made/secret`).code).toBe(0);
    expect(sh(`stat -c %a ${place}/made/secret`).output.trim()).toMatch(/0$/);
    const change = 'echo b >> moved/file && echo b >> made/secret && echo b >> src/a && rm -r made moved built';
    const back = 'git commit -qam Three && git checkout -q - && git checkout -q other && echo done';
    expect(sh(`HOME=${home}; cd ${place}; ${change} && ${back}`).output).toBe('done\n');

    // And the other way round, with files that the user copies, moves, and locks.
    sh(`cd ${home}; umask 002; mkdir -p from/in; echo a > from/in/file; chmod 600 from/in/file; cp -r from ${place}/copied
    mv from ${place}/moved; cp closed ${place}/; ln -s ${home}/closed ${place}/link; chown -h ${USER} ${place}/link`);
    expect(
      await output(
        first,
        'echo b >> src/a && echo b >> copied/in/file && echo b >> moved/in/file && echo b >> closed && rm -r copied moved',
      ),
    ).toBe('');
    expect(await output(first, 'cat link')).toContain('Permission denied');
  },
);

realTest(
  'programs end with all their processes, even if the browser is killed, and stay restricted afterwards',
  async () => {
    const stubborn = 'trap "" TERM; (setsid sh -c "trap \'\' TERM; sleep 1000" &); sleep 1000 & echo ready; wait; wait';
    await browser.begin(first, stubborn);
    expect(left(`qvt-${one}`)).not.toBe('');
    await browser.end();
    expect(left(`qvt-${one}`)).toBe('');
    // Also a process that has dropped the mark that identifies it.
    expect(await output(first, 'env -i setsid sleep 1000 >/dev/null 2>&1 </dev/null & echo begun')).toBe('begun');
    await expect.poll(() => left(`qvt-${one}`)).toContain('sleep');
    await browser.endAllOf(app);
    await expect.poll(() => left(`qvt-${one}`)).toBe('');
    await browser.begin(first, stubborn);
    browser.kill();
    await expect.poll(() => left(`qvt-${one}`)).toBe('');
    browser = startBrowser();
    expect(await output(first, 'id -un')).toBe(`qvt-${one}`);
  },
);

realTest('a project stays restricted when the user renames or moves its folder', async () => {
  const [renamed, moved] = [join(home, 'code/renamed'), join(home, 'moved/here')];
  sh(`mv ${second} ${renamed}`);
  expect(await output(renamed, 'echo by the program > made; id -un')).toBe(`qvt-${two}`);
  sh(`mkdir ${dirname(moved)}; mv ${renamed} ${moved}; echo private > ${home}/moved/beside`);
  expect(await output(moved, `id -un; cat made; cat ${home}/moved/beside ${home}/open`)).toMatch(
    new RegExp(`^qvt-${two}\nby the program\n(.*Permission denied\\s*){2}$`),
  );
  sh(`mv ${moved} ${second}; rm -r ${home}/moved`);
});

realTest('only its own app can change a project, and removing it leaves nothing behind', async () => {
  const other = 'https://other.test';
  await expect(browser.initialize(one, other, first)).rejects.toThrow('belongs to another app');
  await expect(browser.teardown(one, other)).rejects.toThrow('belongs to another app');
  await expect(browser.initialize('new', app, home)).rejects.toThrow('holds more than a project');
  await expect(browser.initialize('new', app, join(first, 'dep'))).rejects.toThrow('overlap');
  await browser.initialize(one, app, first); // repeating it does no harm

  // The system's prompt is declined: everything stays in place, and can be tried again.
  writeFileSync(join(home, 'bin/pkexec'), '#!/bin/sh\nexit 126\n');
  await expect(browser.teardown(one, app)).rejects.toThrow('code=126');
  expect(await output(first, 'id -un')).toBe(`qvt-${one}`);
  writeFileSync(join(home, 'bin/pkexec'), '#!/bin/sh\nexec sudo -n "$@"\n');

  const uid = sh(`id -u qvt-${one}`).output.trim();
  const outside = `/tmp/quib-left-${number}`;
  await browser.begin(first, `echo > ${outside}; echo ready; sleep 1000`);
  await browser.teardown(one, app);
  await browser.teardown(one, app);
  expect(sh(`id qvt-${one}`).output).toContain('no such user');
  expect(existsSync(`/etc/sudoers.d/qvt-${one}`)).toBe(false);
  expect(sh(`(getfacl -Rpn ${aside}; getfacl -pn / /home /tmp) | grep -c :${uid}:`, 'root').output.trim()).toBe('0');
  expect(existsSync(outside)).toBe(false);
  expect(sh(`find ${home} -uid ${uid}`, 'root').output).toBe('');
  expect(readFileSync(join(home, '.quib-browser/projects.json'), 'utf8')).not.toContain(one);
  expect(await output(first, 'id -un')).toBe(USER);
  expect(await output(second, 'id -un; cat other')).toBe(`qvt-${two}\nprivate`);

  // Its folder is nowhere to be found, but the work in it belongs to the user.
  const away = join(home, 'far/away');
  sh(`mkdir -p ${away}; mv ${second} ${away}/`);
  await browser.teardown(two, app);
  expect(sh(`cat ${away}/two/made; stat -c %U ${away}/two/made; rm -r ${home}/far`).output).toBe(
    `by the program\n${USER}\n`,
  );
  expect(sh(`stat -c %a ${home}; getfacl -Rps ${home}`).output).toBe('700\n');
});
