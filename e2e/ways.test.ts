import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { openTab, until } from './harness/page.ts';
import { answer } from './harness/prompts.ts';
import { shareApp } from './harness/shared.ts';

const sharedApp = shareApp();

test("mail and phone links open the user's program after a click and a prompt, and the page stays open", async () => {
  const programs = mkdtempSync(join(tmpdir(), 'quib-programs-'));
  const opened = () =>
    existsSync(join(programs, 'opened')) ? readFileSync(join(programs, 'opened'), 'utf8').trim().split('\n') : [];
  writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\necho "$*" >> ${programs}/opened\n`);
  chmodSync(join(programs, 'xdg-open'), 0o755);
  await using app = await startApp({
    args: ['--url=https://alpha.test/ways'],
    env: { PATH: `${programs}:${process.env.PATH}` },
  });
  const tab = await app.tab('/ways');

  // Typing an address is not interrupted, and an Enter meant for it confirms nothing.
  const frame = await app.window();
  const question = "document.querySelector('.page-dialog')?.innerText";
  const reply = async (label: string) => {
    await frame.until(question);
    const text = await frame.run<string>(question);
    await answer(frame, label);
    await frame.until("!document.querySelector('.page-dialog')");
    return text;
  };
  await tab.click('#below');
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type('p');
  await tab.run("location.href = 'mailto:ada@alpha.test'; 0");
  await frame.type('aper');
  await frame.until(`${question}?.includes('ada')`);
  await frame.type('harbour');
  expect([await frame.run("document.querySelector('.cmdk input').value"), opened()]).toEqual(['paperharbour', []]);
  await frame.press('Escape');
  await reply('Cancel');

  await tab.click('#mail');
  await frame.until(`${question}?.includes('Write')`);
  await tab.click('#phone'); // whose question replaces the first one
  await frame.until(`${question}?.includes('Call') && document.querySelectorAll('.page-dialog').length === 1`);

  // The question stays with its page: over no other tab, and gone with the next address.
  const isOver = () => frame.run(`document.querySelector('.page-dialog')?.checkVisibility()`);
  await openTab(frame, 'alpha.test/page?title=Beside');
  expect(await isOver()).toBe(false);
  await frame.press('Control+w');
  await until(isOver, 'the question over its page');
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type('alpha.test/page?title=Next');
  await frame.press('Enter');
  await tab.until("document.title === 'Next'");
  await frame.until("!document.querySelector('.page-dialog')");
  await tab.run("location.href = '/ways'; 0");
  await tab.until("location.pathname === '/ways' && document.readyState === 'complete'");
  expect(opened()).toEqual([]);

  for (const [press, question, address] of [
    [() => tab.click('#mail'), 'Write to ada@alpha.test in your mail program?', 'mailto:ada@alpha.test?subject=Hello'],
    [() => tab.click('#phone'), 'Call +4912345', 'tel:+4912345'],
    [() => tab.click('#mail', { button: 'middle' }), 'Write to', 'mailto:ada@alpha.test?subject=Hello'],
  ] as const) {
    await press();
    expect(await reply(address.startsWith('tel') ? 'Open phone program' : 'Open mail program')).toContain(question);
    await until(() => opened().at(-1) === address, address);
  }
  // Other programs are shown under their desktop names; a page that was opened for such a link may ask once without a click.
  await tab.click('#strange');
  expect(await reply('OK')).toContain('No program on this computer opens “strange:” links.');
  writeFileSync(join(programs, 'xdg-mime'), '#!/bin/sh\necho meetings.desktop\n');
  chmodSync(join(programs, 'xdg-mime'), 0o755);
  await tab.click('#strange');
  expect(await reply('Open meetings')).toContain('alpha.test has a link for it: strange:thing');
  await until(() => opened().at(-1) === 'strange:thing', 'the program');
  await tab.click('#led');
  expect(await reply('Cancel')).toContain('strange:led');
  await tab.until("location.pathname === '/ways' && document.readyState === 'complete'"); // not the engine's error page
  app.launch(['https://alpha.test/meeting']);
  const meeting = await app.tab('/meeting');
  expect(await reply('Cancel')).toContain('Open meetings?');
  await meeting.run('again()');
  app.launch(['https://alpha.test/ways?back']);
  await app.tab('?back');
  await tab.run("setTimeout(() => { location.href = 'mailto:nobody@alpha.test'; }, 5500); 0"); // long after the last click
  await new Promise((resolve) => setTimeout(resolve, 6500));
  expect([
    await tab.url(),
    await frame.run("document.querySelectorAll('.page-dialog').length"),
    opened().length,
    (await app.tabs()).length,
  ]).toEqual(['https://alpha.test/ways', 0, 4, 3]);
  rmSync(programs, { recursive: true });
});

test("reloading a form's result asks before sending the form again", async () => {
  const app = await sharedApp('https://alpha.test/ways');
  const frame = await app.window();
  const tab = await app.tab('/ways');
  const sent = () => app.sites.visitsOf('/echo').length;
  const question = "document.querySelector('.page-dialog[data-kind=resend]')";
  await tab.click('#send');
  await tab.until("location.pathname === '/echo' && document.readyState === 'complete'");
  await frame.until("document.querySelector('.tab').innerText.includes('/echo')");
  await frame.press('Control+r');
  await frame.until(question);
  await frame.click('.page-dialog .primary');
  await frame.until(`!${question}`);
  expect(sent()).toBe(1);
  await frame.press('Control+r');
  await frame.click('.page-dialog button:not(.primary)');
  await until(() => sent() === 2, 'the form sent again');
  await tab.until("document.getElementById('sent')?.textContent === 'POST a=1'");

  await tab.run("location.href = '/page?title=After'");
  await tab.until("document.title === 'After' && document.readyState === 'complete'");
  await frame.press('Control+r');
  await until(() => app.sites.visitsOf('/page').length === 2, 'an ordinary page loaded again');

  // Without an answer, nobody knows whether the server got the form.
  await tab.run("location.href = '/ways'");
  await tab.until("location.pathname === '/ways' && document.readyState === 'complete'");
  app.sites.away = true;
  try {
    await tab.click('#send');
    await frame.until("document.querySelector('.trouble')?.innerText.includes('/echo')");
  } finally {
    app.sites.away = false;
  }
  await frame.click('text=Reload');
  await frame.until(question);
  await frame.click('.page-dialog .primary');
  await frame.until(`!${question}`);
  expect(sent()).toBe(2);
  await frame.press('Control+r');
  await frame.click('.page-dialog button:not(.primary)');
  await until(() => sent() === 3, 'the form sent again');

  // The engine keeps no response to a form for who comes back to it.
  await tab.run("location.href = '/page?title=After'");
  await tab.until("document.title === 'After' && document.readyState === 'complete'");
  await frame.press('Control+[');
  await frame.until("document.activeElement.closest('.trouble')");
  await frame.press('Enter');
  await frame.until(question);
  await frame.click('.page-dialog .primary');
  await frame.until(`!${question}`);
  expect(sent()).toBe(3);
});

test('Back and Forward step inside an iframe before they leave the page', async () => {
  const app = await sharedApp('https://alpha.test/page?title=Before');
  const frame = await app.window();
  const tab = await app.tab('Before');
  await tab.run("location.href = '/frameset'");
  await tab.until("frames.one?.document.getElementById('within') && document.readyState === 'complete'");
  await tab.run("frames.one.document.getElementById('within').click()");
  await tab.until("frames.one.document.title === 'Within'");
  const goBack = async () => {
    await frame.press('Control+[');
    await tab.until("frames.one.document.getElementById('within')");
  };
  await goBack();
  await frame.click('[aria-label=Forward]:not(:disabled)');
  await tab.until("frames.one.document.title === 'Within'");
  await goBack();
  await frame.press('Control+[');
  await tab.until("document.title === 'Before'");
});
