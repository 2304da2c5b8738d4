import { expect, test } from 'vitest';
import { addAccount } from './harness/accounts.ts';
import { type App, startApp } from './harness/app.ts';
import { until } from './harness/page.ts';

/** Fills in the username and password prompt, and returns its text. */
async function answer(app: App, name: string, secret: string): Promise<string> {
  const box = await app.question();
  const text = await box.text();
  if (!name) await box.press('Escape');
  else for (const part of [name, '\n', secret, '\n']) await box.type(part);
  await until(
    () =>
      app.protocol.send('Target.getTargetInfo', { targetId: box.targetId }).then(
        () => false,
        () => true,
      ),
    'the end of the question',
  );
  return text;
}

test('HTTP authentication asks until the password is right, then remembers it', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/secret'] });
  expect(await answer(app, 'Eve', 'guess')).toContain('alpha.test asks for a username and password.');
  expect(await answer(app, 'Ada', 'lace')).toContain('Wrong username or password');
  const tab = await app.tab('/secret');
  await tab.until("document.title === 'Secret'");
  await tab.run("location.href = '/secret?more'");
  await tab.until("location.search === '?more' && document.title === 'Secret'");

  // Canceling shows the server's refusal, and after a later login the submitted form still arrives.
  await tab.run(
    `{ const form = document.createElement('form'); form.method = 'post'; form.action = 'https://beta.test/secret'; document.body.append(form); form.submit(); } 0`,
  );
  await answer(app, '', '');
  await tab.until("document.title === 'Refused'");
  await (await app.window()).press('Control+r');
  await (await app.window()).click('text=Send again');
  await answer(app, 'Ada', 'lace');
  await tab.until("document.title === 'Secret' && sent.textContent === 'POST'");
  expect(app.output).not.toContain('lace');
});

test('text typed right after a sign-in prompt appears goes to the prompt', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page'] });
  const tab = await app.tab('/page');
  await tab.run("document.body.innerHTML = '<a href=/secret>Secret</a>'; 0");
  await tab.click('a');
  const box = await app.page('/blank.html');
  await box.until("document.querySelector('input')");
  await box.type('Ada');
  await box.until("document.querySelector('input').value === 'Ada'");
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
  await app.page('blank.html');
  await frame.run('new Promise((resolve) => setTimeout(resolve, 1500))');
  expect(await app.questions()).toBe(1);
  await answer(app, '', '');
  await addFrames();
  await frame.run('new Promise((resolve) => setTimeout(resolve, 1500))');
  expect(await app.questions()).toBe(0);

  await frame.press('Control+r');
  await tab.until("!document.querySelector('iframe')");
  await addFrames();
  await app.page('blank.html');
  await tab.run("location.href = '/page?title=Gone'");
  await tab.until("document.title === 'Gone'");
  await until(async () => (await app.questions()) === 0, 'the end of the question');
});

test('HTTP authentication works in iframes, and a 401 without a challenge causes no prompt', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page'] });
  const tab = await app.tab('/page');
  await tab.run(
    'document.body.insertAdjacentHTML(\'beforeend\', \'<iframe src="/status?code=401"></iframe><iframe name="secret" src="/secret"></iframe>\'); 0',
  );
  await answer(app, 'Ada', 'lace');
  await tab.until("frames.secret.document.title === 'Secret'");
  expect([await app.questions(), app.sites.visitsOf('/status').length]).toEqual([0, 1]);
});

test('a sign-in prompt waits until its account is in front', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page'] });
  const tab = await app.tab('/page');
  await addAccount(app, 'Bob');
  await tab.run("location.href = '/secret'; 0");
  await until(() => app.sites.visitsOf('/secret').length > 0, 'the request');
  await new Promise((resolve) => setTimeout(resolve, 1000)); // the prompt would have opened by now
  expect(await app.questions()).toBe(0);
  await (await app.window()).press('Shift');
  expect(await answer(app, 'Ada', 'lace')).toContain('alpha.test');
  await tab.until("document.title === 'Secret'");
});
