/*
 * Follows one project through its life: set up by a web app, used to run programs, tools,
 * terminals and tasks under an account of its own, refused to another app, and removed. It is one
 * long test, and the steps build on each other: the clone, the files in the folder and the account
 * made early on are used later. Requests go through QuibNative in the page, and root commands
 * check the results from outside. It needs a Linux machine where accounts can be created, and is
 * skipped when whyNot gives a reason.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { forget, idsOfUser, sayYes, sh, USER, whyNot } from '../src/main/sandbox/testing/ordinary-user.ts';
import { CALM, startApp } from './harness/app.ts';
import { startCodeHost } from './harness/code-host.ts';
import { type Page, until } from './harness/page.ts';

/** A tool server. */
const TOOLS = join(import.meta.dirname, '../src/main/mcp/testing/program.mjs');

/**
 * A rejection becomes its message, so a refusal can be compared like any other result.
 */
const ask = (page: Page, channel: string, payload: object) =>
  page.run(`QuibNative.invoke('${channel}', ${JSON.stringify(payload)}).catch(({ message }) => message)`);
/**
 * Output and errors arrive as one trimmed text, and so does the message of a refused start.
 */
const run = (page: Page, script: string, opts: object) => runProgram(page, ['bash', '-c', script], opts);
/** A program's output once it has exited. */
const runProgram = (page: Page, [cmd, ...args]: string[], opts: object) =>
  page.run<string>(`(async () => {
    const { id } = await QuibNative.invoke('process.spawn', ${JSON.stringify({ cmd, args, opts })});
    return new Promise((resolve) => {
      let heard = '';
      for (const name of ['stdout', 'stderr'])
        QuibNative.subscribe('process.' + name + ':' + id, ({ chunk }) => (heard += chunk));
      QuibNative.subscribe('process.exit:' + id, () => resolve(heard.trim()));
    });
  })().catch(({ message }) => message)`);

test.skipIf(whyNot !== '')('an app can set up a project, where its programs run under another account', async () => {
  const programs = mkdtempSync(join(tmpdir(), 'quib-e2e-path-'));
  const sayNo = sayYes(join(programs, 'bin'));
  // mkdtemp creates folders that only their owner can enter, while the programs in here are needed
  // by other accounts.
  sh(`chmod 755 ${programs}`, 'root');
  // A random id such as e1a2b3c gives the account qvt-e1a2b3c, so runs don't collide with accounts
  // left from earlier ones.
  const projectId = `e${randomUUID().slice(0, 6)}`;
  const account = `qvt-${projectId}`;
  using codeHost = await startCodeHost(programs);
  const env = {
    PATH: `${programs}/bin:${process.env.PATH}`,
    SECRET_OF_USER: 'private',
    QUIB_CODE_HOST: codeHost.origin,
  };
  await using app = await startApp({
    ...{ as: idsOfUser(), env, start: false },
    args: ['--url=https://notes.quibnet.test/'],
  });
  codeHost.service = app.service;
  try {
    const grants = join(app.home, '.quib-browser/grants.json');
    mkdirSync(dirname(grants));
    const grant = { fs: 'scoped', process: ['bash', 'git', 'node'] };
    // The second origin may run the same programs, so its refusals further down are about who owns
    // the project and not about a missing grant.
    const origins = {
      'https://notes.quibnet.test': { ...grant, github: true, mcp: true },
      'https://quibnet.test': grant,
    };
    writeFileSync(grants, JSON.stringify({ origins }));
    // The test wrote these files under its own account, but the app runs as USER and needs to own
    // its home.
    sh(`chown -R ${USER}: ${app.home}`, 'root');
    await app.start();
    let notes = await app.tab('notes.quibnet.test');
    await ask(notes, 'fs.mkdir', { path: 'shop' });
    const project = { projectId, projectDir: 'shop' };
    // The promise settles only after the user answers, so it is parked in a global, and the
    // trailing 0 lets this call return at once. Running 'outcome' later waits for it.
    await notes.run(`globalThis.outcome = QuibNative.invoke('sandbox.initialize', ${JSON.stringify(project)}); 0`);
    const question = await app.question();
    expect(await question.text()).toMatch(new RegExp(`notes\\.quibnet\\.test.*shop.*${account}.*password`, 's'));
    // The next prompt waits until this one is answered.
    await ask(notes, 'fs.mkdir', { path: 'stall' });
    const next = JSON.stringify({ projectId: `${projectId}n`, projectDir: 'stall' });
    await notes.run(`globalThis.later = QuibNative.invoke('sandbox.initialize', ${next}); 0`);
    await ask(notes, 'sandbox.status', { projectId });
    expect(await app.questions()).toBe(1);
    await question.click('text=Set up');
    expect(await notes.run('outcome')).toEqual({ ok: true });
    expect(await app.answer('Cancel')).toContain('stall');
    expect(await notes.run('later')).toEqual({ ok: false, error: 'The user said no.' });

    // Three things are probed: the account, the environment and the files outside. From
    // apps/notes.quibnet.test/shop, three levels up is .quib-browser, where grants.json lies.
    // SECRET_OF_USER belongs to the app's environment and must not show up, so the second line is
    // just "token".
    const script = 'id -un; echo "$TOKEN$SECRET_OF_USER"; cat ../../../grants.json 2>&1';
    const confined = new RegExp(`^${account}\ntoken\n.*Permission denied$`);
    expect(await run(notes, script, { cwd: 'shop', env: { TOKEN: 'token' } })).toMatch(confined);
    const folder = join(app.home, '.quib-browser/apps/notes.quibnet.test/shop');
    // The code host account is only for Git, and the token never appears on a command line.
    const cloned = runProgram(notes, ['git', 'clone', `${codeHost.origin}/shop.git`, 'clone'], { cwd: 'shop' });
    const box = await app.question();
    await codeHost.enter(/[A-Z]{4}-[A-Z]{4}/.exec(await box.text())![0]);
    expect(await cloned).toBe("Cloning into 'clone'...");
    expect(codeHost.told).toEqual([]);
    // Any leftover token or code would add text to the output. The empty line from echo is trimmed
    // away, so exactly the list and its owner remain.
    const whatIsLeft =
      'cat clone/list; stat -c %U clone/list; echo "$GH_TOKEN$GITHUB_TOKEN"; grep -r code_ .; env | grep code_';
    expect(await run(notes, whatIsLeft, { cwd: 'shop' })).toBe(`bread\n${account}`);

    // The repository's settings can name programs, which run as the project's account even if Git was started elsewhere.
    const who = ['git', '-c', 'alias.who=!id -un', '-C', 'shop', '-C', 'clone', 'who'];
    expect(await runProgram(notes, who, {})).toBe(account);

    // Files there can't be run as the user from outside, either.
    const told = expect.stringContaining(`Start this there, with ${folder} as its working folder`);
    writeFileSync(join(folder, 'tool.js'), "console.log(require('node:os').userInfo().username)");
    // The same file is reached as an argument, as a preloaded module, after a cd, behind a -- and
    // from evaluated code. Each has to be refused with the same hint.
    for (const line of [
      ['node', 'shop/tool.js'],
      ['node', '--require=./shop/tool.js', '--version'],
      ['bash', '-c', 'cd shop && node tool.js'],
      ['bash', '-c', '--', 'cd "$PWD"/shop && node tool.js'],
      ['node', '--eval=require("./shop/tool.js")'],
    ])
      expect(await runProgram(notes, line, {}), String(line)).toEqual(told);
    // Bash reads the file named by BASH_ENV before running a script, so even a plain ls would
    // execute it.
    expect(await run(notes, 'ls', { env: { BASH_ENV: 'shop/tool.js' } })).toEqual(told);
    expect(await run(notes, 'cat shop/clone/list', {})).toBe('bread');
    expect(await runProgram(notes, ['node', 'tool.js'], { cwd: 'shop' })).toBe(account);
    // A word that merely begins with the folder's name must not trigger the refusal.
    expect(await runProgram(notes, ['bash', '-c', 'echo shops'], {})).toBe('shops');

    const config = {
      name: 'shop',
      transport: 'stdio',
      command: process.execPath,
      args: [TOOLS, 'well'],
      cwd: folder,
    };
    expect(await ask(notes, 'mcp.addServer', { config })).toEqual({ ok: true });
    const { content } = (await ask(notes, 'mcp.call', { server: 'shop', tool: 'pid' })) as {
      content: [{ text: string }];
    };
    const pid = content[0].text;
    expect(sh(`stat -c %U /proc/${pid}`, 'root').output.trim()).toBe(account);
    await ask(notes, 'mcp.removeServer', { name: 'shop' });
    await until(() => !existsSync(`/proc/${pid}`), 'the end of the server of tools');

    // The terminal's name ends in a number that varies, so only its first eight characters,
    // /dev/pts, are kept.
    const inTerminal = { cmd: 'bash', args: ['-c', 'id -un > who; tty | cut -c1-8 >> who'], cwd: folder };
    expect(await ask(notes, 'terminal.run', inTerminal)).toMatchObject({ exitCode: 0 });
    expect(readFileSync(join(folder, 'who'), 'utf8')).toBe(`${account}\n/dev/pts\n`);

    // A task of the project counts as one of its programs.
    app.service.behave('/task.js', {
      headers: { 'content-type': 'text/javascript' },
      body: `import { userInfo } from 'node:os'; defineTask({ onCall: { who: () => [userInfo().username, process.cwd()] } });`,
    });
    const params = { projectId, projectPath: folder };
    const task = { id: 'shop', entry: 'https://notes.quibnet.test/task.js', params };
    expect(await ask(notes, 'task.start', task)).toEqual({ id: 'shop' });
    expect(await ask(notes, 'task.call', { id: 'shop', method: 'who' })).toEqual([account, folder]);

    // Default ACL entries are what newly created files inherit, so finding the account among them
    // shows that the rule for later files is in force.
    const laterOnes = () => sh(`getfacl -dps ${app.home}`, 'root').output.includes(account);
    expect(laterOnes()).toBe(true); // while its task runs, files that the user creates outside are closed to it
    await app.stop();
    expect(laterOnes()).toBe(false);
    await app.start();
    notes = await app.tab('notes.quibnet.test');
    // The project still works after a restart without being set up again. The page had to be
    // looked up anew because the old one went with the stopped app.
    expect(await run(notes, script, { cwd: 'shop', env: { TOKEN: 'token' } })).toMatch(confined);
    expect(await run(notes, 'id -un', { sandbox: { projectId, mode: 'yolo' } })).toBe(USER);

    app.launch(['https://quibnet.test/']);
    // The slashes matter: quibnet.test alone is also part of notes.quibnet.test.
    const other = await app.tab('//quibnet.test');
    const refused = expect.stringContaining('belongs to another app');
    expect(await run(other, 'id -un', { sandbox: { projectId, mode: 'edit' } })).toEqual(refused);
    expect(await ask(other, 'sandbox.teardown', project)).toEqual({ ok: false, error: refused });

    // The folder given here is not the project's, yet the account still goes, so the id decides
    // what is removed.
    const wrong = JSON.stringify({ projectId, projectDir: '/elsewhere' });
    await notes.run(`globalThis.outcome = QuibNative.invoke('sandbox.teardown', ${wrong}); 0`);
    await app.answer('Remove');
    expect(await notes.run('outcome')).toEqual({ ok: true });
    expect(sh(`id ${account}`).output).toContain('no such user');

    // Users can remove an account without opening the app.
    const begin = `globalThis.outcome = QuibNative.invoke('sandbox.initialize', ${JSON.stringify(project)}); 0`;
    await notes.run(begin);
    await app.answer('Set up');
    expect(await notes.run('outcome')).toEqual({ ok: true });
    await (await app.window()).run("vantle.invoke('app-grants')");
    const list = await app.page('/blank.html');
    expect(await list.text()).toContain(`Project “shop”\nPrograms in ${folder} run under the account ${account}.`);
    await list.click('text=Remove…');
    // Both pages share an address, so the confirmation is picked out by its text.
    const sure = await app.page('/blank.html', 'Remove the account of');
    await sure.run(CALM);
    await sure.click('text=Remove');
    await list.until("!document.body.innerText.includes('Project')");
    expect(sh(`id ${account}`).output).toContain('no such user');
    await app.stop();
    const audit = readFileSync(join(app.home, '.quib-browser/audit.jsonl'), 'utf8');
    // Running outside the project's account is allowed in this mode but leaves a record with the
    // reason. The inner quotes are escaped because the log is JSON.
    expect(audit).toMatch(/"runsAs":"the user","because":"mode \\"yolo\\""/);
  } finally {
    // Cleanup also runs when an expectation fails midway, so no account stays behind on the
    // machine.
    forget(projectId);
    sayNo();
    rmSync(programs, { recursive: true, force: true });
  }
});
