import { expect, test } from 'vitest';
import { addAccount } from './harness/accounts.ts';
import { CALM, startApp } from './harness/app.ts';
import { openTab, type Page, until } from './harness/page.ts';

const QUESTION = '.page-dialog[data-kind=login]';

/** Fills in the username and password prompt, and returns its text. */
async function answer(frame: Page, name: string, secret: string): Promise<string> {
  await frame.until(`document.activeElement.matches('${QUESTION} .field') && ${CALM}`);
  const text = await frame.run<string>(`document.querySelector('${QUESTION}').innerText`);
  await frame.run(`document.querySelector('${QUESTION}').isOld = true`);
  if (!name) await frame.press('Escape');
  else for (const part of [name, '\n', secret, '\n']) await frame.type(part);
  await frame.until(`!document.querySelector('${QUESTION}')?.isOld`);
  return text;
}

const questions = (frame: Page) => frame.run<number>(`document.querySelectorAll('${QUESTION}').length`);

test('HTTP authentication asks until the password is right, then remembers it', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/secret'] });
  const frame = await app.window();
  expect(await answer(frame, 'Eve', 'guess')).toContain('alpha.test asks for a username and password.');
  expect(await answer(frame, 'Ada', 'lace')).toContain('Wrong username or password');
  const tab = await app.tab('/secret');
  await tab.until("document.title === 'Secret'");
  await tab.run("location.href = '/secret?more'");
  await tab.until("location.search === '?more' && document.title === 'Secret'");

  // Canceling shows the server's refusal, and after a later login the submitted form still arrives.
  await tab.run(
    `{ const form = document.createElement('form'); form.method = 'post'; form.action = 'https://beta.test/secret'; document.body.append(form); form.submit(); } 0`,
  );
  await answer(frame, '', '');
  await tab.until("document.title === 'Refused'");
  await frame.press('Control+r');
  await frame.click('text=Send again');
  await answer(frame, 'Ada', 'lace');
  await tab.until("document.title === 'Secret' && sent.textContent === 'POST'");
  expect(app.output).not.toContain('lace');
});

test('text typed right after a sign-in prompt appears goes to the prompt', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page'] });
  const frame = await app.window();
  const tab = await app.tab('/page');
  await tab.hasKeyboard();
  await tab.run("document.body.innerHTML = '<a href=/secret>Secret</a>'; 0");
  await tab.click('a');
  await frame.until(`document.activeElement.matches('${QUESTION} .field')`);
  await frame.type('Ada');
  await frame.until(`document.querySelector('${QUESTION} .field').value === 'Ada'`);
});

test('many iframes cause only one sign-in prompt, and none after a refusal until a reload', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page'] });
  const frame = await app.window();
  const tab = await app.tab('/page');
  const addFrames = () =>
    tab.run(
      "for (let realm = 0; realm < 12; realm++) document.body.append(Object.assign(document.createElement('iframe'), { src: '/secret?realm=' + realm })); 0",
    );
  await addFrames();
  await frame.until(`document.querySelector('${QUESTION}')`);
  await frame.run('new Promise((resolve) => setTimeout(resolve, 1500))');
  expect(await questions(frame)).toBe(1);
  await answer(frame, '', '');
  await addFrames();
  await frame.run('new Promise((resolve) => setTimeout(resolve, 1500))');
  expect(await questions(frame)).toBe(0);

  await frame.press('Control+r');
  await tab.until("!document.querySelector('iframe')");
  await addFrames();
  await frame.until(`document.querySelector('${QUESTION}')`);
  await tab.run("location.href = '/page?title=Gone'");
  await tab.until("document.title === 'Gone'");
  await until(async () => (await questions(frame)) === 0, 'the end of the question');
});

test('HTTP authentication works in iframes, and a 401 without a challenge causes no prompt', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page'] });
  const frame = await app.window();
  const tab = await app.tab('/page');
  await tab.run(
    'document.body.insertAdjacentHTML(\'beforeend\', \'<iframe src="/status?code=401"></iframe><iframe name="secret" src="/secret"></iframe>\'); 0',
  );
  await answer(frame, 'Ada', 'lace');
  await tab.until("frames.secret.document.title === 'Secret'");
  expect([await questions(frame), app.sites.visitsOf('/status').length]).toEqual([0, 1]);
});

test('a sign-in prompt belongs to its tab, keeps what was typed there, and lets the tab be left', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Other'] });
  const frame = await app.window();
  await openTab(frame, 'alpha.test/secret?one');
  await frame.until(`document.activeElement.matches('${QUESTION} .field')`);
  await frame.type('Ada');
  await frame.press('Control+Shift+[');
  await (await app.tab('title=Other')).hasKeyboard();
  expect(await frame.run(`document.querySelector('${QUESTION}').checkVisibility()`)).toBe(false);
  await frame.find('.tab-list .asking');

  // The answer counts for all tabs that want the same.
  await openTab(frame, 'alpha.test/secret?two');
  await until(async () => (await questions(frame)) === 2, 'a question in each tab');
  await frame.press('Control+w');
  await until(async () => (await questions(frame)) === 1, 'the end of the question with its tab');
  await frame.click('.tab-list .asking');
  await frame.until(`document.activeElement.matches('${QUESTION} .field') && document.activeElement.value === 'Ada'`);
  await openTab(frame, 'alpha.test/secret?three');
  await until(async () => (await questions(frame)) === 2, 'a question in each tab');
  await answer(frame, 'Ada', 'lace');
  for (const tab of ['?one', '?three']) await (await app.tab(tab)).until("document.title === 'Secret'");
  expect(await questions(frame)).toBe(0);

  await openTab(frame, 'beta.test/secret');
  await frame.until(`document.querySelector('${QUESTION}')`);
  await frame.press('Control+l');
  await frame.type('alpha.test/page?title=Elsewhere\n');
  await app.tab('title=Elsewhere');
  await until(async () => (await questions(frame)) === 0, 'the end of the question');
});

test('a sign-in prompt stays in the window of its account', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page'] });
  const tab = await app.tab('/page');
  const frame = await app.window();
  const other = await addAccount(app, 'Bob');
  await tab.run("location.href = '/secret'; 0");
  await frame.until(`document.querySelector('${QUESTION}')`);
  expect([await questions(other), await app.questions()]).toEqual([0, 0]);
  expect(await answer(frame, 'Ada', 'lace')).toContain('alpha.test');
  await tab.until("document.title === 'Secret'");
});
