/*
 * Follows background tasks that a web page starts through QuibNative, using a script that the
 * harness serves as the page's own. It checks what a task may reach, that it survives a reload of
 * its page, that a misbehaving one ends without taking the browser along, and that closing the
 * last window asks before ending what still runs. It is one long test because the later steps
 * count the tasks that the earlier ones left in the list. Processes are looked up in /proc, so it
 * needs Linux.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { type Page, until } from './harness/page.ts';

const SITE = 'https://notes.quibnet.test';
/**
 * The script of the tasks. The functions under onCall are the methods that `call` reaches by name,
 * and the last ones misbehave on purpose: deaf ignores SIGTERM, hang never returns, and eat
 * allocates until memory runs out.
 */
const BUNDLE = `
import { spawn } from 'node:child_process';
defineTask({ onCall: {
  where: () => ({ cwd: process.cwd(), params: quibTask.params }),
  say(text) { quibTask.setSnapshot({ last: text }); quibTask.emit('said', text); },
  files: () => quibTask.host.invoke('fs.readFile', { path: 'list' }),
  async hear() {
    const { id } = await quibTask.host.invoke('process.spawn', { cmd: 'node', args: ['-e', 'console.log("x".repeat(3e6))'] });
    return new Promise((resolve) => {
      let length = 0;
      quibTask.host.subscribe('process.stdout:' + id, ({ chunk }) => (length += chunk.length));
      quibTask.host.subscribe('process.exit:' + id, () => resolve(length));
    });
  },
  sleeper: () => spawn('sleep', ['1000'], { stdio: 'ignore' }).pid,
  deaf() { process.on('SIGTERM', () => {}); return process.pid; },
  hang() { for (;;); },
  eat() { const all = []; for (;;) all.push(new Array(3e7).fill(1.5)); },
} });`;

/**
 * Gives the id of the task or, if it is refused, the message, so a test can compare either with a
 * single expectation. The entry is the site's own script unless `task` names another.
 */
const start = (page: Page, task: object) =>
  page.run(`QuibNative.invoke('task.start', ${JSON.stringify({ entry: `${SITE}/task.js`, ...task })})
    .then(({ id }) => id, ({ message }) => message)`);
const call = (page: Page, id: string, method: string, payload?: unknown) =>
  page.run(
    `QuibNative.invoke('task.call', ${JSON.stringify({ id, method, payload })}).catch(({ message }) => message)`,
  );
/**
 * Undefined when there is no task with that id, which the polling below simply treats as not yet.
 */
const statusOf = (page: Page, id: string) =>
  page.run(`QuibNative.invoke('task.enum').then(({ tasks }) => tasks.find((one) => one.id === '${id}')?.status)`);

test('tasks started by a page outlive it and cannot harm the browser', async () => {
  await using app = await startApp({ args: [`--url=${SITE}/`], start: false });
  const script = { headers: { 'content-type': 'text/javascript' } };
  app.service.behave('/task.js', { ...script, body: BUNDLE });
  // An address on the right site that redirects to a script on another one.
  app.service.behave('/moved.js', { status: 302, headers: { location: 'https://quibnet.test/task.js' } });
  const grants = join(app.home, '.quib-browser/grants.json');
  // Has to come before the start: the folder must not exist yet, as mkdirSync throws if it does.
  // The grants let this site use files in its own scope and run node.
  mkdirSync(dirname(grants));
  const grant = { fs: 'scoped', process: ['node'] };
  writeFileSync(grants, JSON.stringify({ origins: { [SITE]: grant } }));
  await app.start();
  const notes = await app.tab('notes.quibnet.test');
  await notes.run("QuibNative.invoke('fs.writeFile', { path: 'list', content: 'milk' })");

  const own = join(app.home, '.quib-browser/apps/notes.quibnet.test');
  expect(await start(notes, { id: 'build', label: 'Build', params: { of: 'shop' } })).toBe('build');
  expect(await call(notes, 'build', 'where')).toEqual({ cwd: own, params: { of: 'shop' } });
  // The page wrote this file and the task reads it by the same relative path, so the two share one
  // folder.
  expect(await call(notes, 'build', 'files')).toEqual({ content: 'milk' });
  // Three million characters and the line break that console.log adds. The task subscribes after
  // the process has started, so early output must not be lost either.
  expect(await call(notes, 'build', 'hear')).toBe(3_000_001);
  await call(notes, 'build', 'say', 'one');

  // The next document finds the task and its state.
  await notes.run('globalThis.isOld = true; location.reload()');
  await notes.until("!globalThis.isOld && document.readyState === 'complete' && !!globalThis.QuibNative");
  await notes.run("globalThis.heard = []; QuibNative.subscribe('task.event:build', (news) => heard.push(news)); 0");
  await call(notes, 'build', 'say', 'two');
  await notes.until('heard.length === 2');
  // Subscribing delivers the state left by the first call, and then the second call's event
  // arrives live. Setting a snapshot sends nothing by itself, or it would come between the two.
  expect(await notes.run('heard')).toEqual([
    { event: 'snapshot', data: { last: 'one' } },
    { event: 'said', data: 'two' },
  ]);

  // Scripts from anywhere but its own site are refused, however they are addressed.
  for (const entry of ['https://quibnet.test/task.js', '/etc/hostname', 'data:text/javascript,defineTask()'])
    expect(await start(notes, { entry })).toMatch(/own site|ScopeViolation|There is no file/);
  // The address itself passes, so a task is created; it fails only when its script is fetched and
  // the redirect leaves the site.
  await start(notes, { id: 'moved', entry: `${SITE}/moved.js` });
  await until(async () => (await statusOf(notes, 'moved')) === 'error', 'the end of a task that was led elsewhere');

  // A task that eats memory dies alone; one that hangs and one that ignores messages are stopped, along with everything they started.
  await start(notes, { id: 'greedy' });
  // Not awaited, since the task dies before it can answer. The catch keeps a late failure from
  // counting as an unhandled rejection.
  void call(notes, 'greedy', 'eat').catch(() => {});
  await until(async () => (await statusOf(notes, 'greedy')) === 'error', 'the end of the greedy one', 120_000);
  await start(notes, { id: 'deaf', label: 'Deaf' });
  // Both ids are collected before the task is made to hang, because after that it answers no more
  // calls.
  const pids = [await call(notes, 'deaf', 'sleeper'), await call(notes, 'deaf', 'deaf')];
  void call(notes, 'deaf', 'hang').catch(() => {});
  const frame = await app.window();
  await frame.click('.brand');
  await frame.click('[data-id=more-settings]');
  await frame.click('.menu [data-id=background-tasks]');
  const list = await app.page('/blank.html');
  // The four are build, moved, greedy and deaf: tasks that ended in an error stay listed, while
  // refused ones were never added.
  await list.until("document.querySelectorAll('.row').length === 4");
  await list.click('[aria-label="Stop Deaf"]');
  await until(() => pids.every((pid) => !existsSync(`/proc/${pid}`)), 'the end of all that it started');

  // Without a tray icon, tasks end with the last window, whichever it is, so the user is asked.
  const left = (await call(notes, 'build', 'sleeper')) as number;
  await frame.press('Control+Shift+W');
  // The list of tasks is still open but is not counted among these windows, so it is the last one
  // left, and closing it has to raise the question.
  await until(async () => (await app.windows()).length === 0, 'the end of the window');
  await list.press('Escape');
  expect(await app.answer('Keep open')).toContain('Build (notes.quibnet.test)');
  await (await app.window()).press('Control+Shift+W');
  expect(await app.answer('Keep open')).toContain('Build (notes.quibnet.test)');
  // Keeping the browser open twice must not have disturbed what the task started.
  expect(existsSync(`/proc/${left}`)).toBe(true);
  await (await app.window()).press('Control+Shift+W');
  await (await app.question()).click('text=Close');
  // After the user agrees to close, the browser has to exit and take the task's child process with
  // it.
  await until(() => !app.running && !existsSync(`/proc/${left}`), 'an empty machine');
}, 240_000);
