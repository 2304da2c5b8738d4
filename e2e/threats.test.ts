import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { threatList } from '../service/threat-list.ts';
import type { ThreatReputationStatus } from '../src/shared/bridge/threats.ts';
import { THREAT_LIST_PATH } from '../src/shared/settings.ts';
import { type App, startApp } from './harness/app.ts';
import { openTab, type Page, until } from './harness/page.ts';
import { startWith } from './harness/session.ts';

const BAD = 'https://beta.test/threat/phishing';
const warned = (frame: Page) =>
  frame.until("document.querySelector('.threat')?.innerText.includes('Quib Vantle blocked beta.test.')");
/** The button to go back has the focus, and keeps it: the engine gives it to the page first. */
const goBack = async (frame: Page) => {
  const isReady = "document.activeElement.innerText === 'Back to safety'";
  await frame.until(`${isReady} && new Promise((resolve) => setTimeout(() => resolve(${isReady}), 150))`);
  await frame.press('Enter');
};
const unwarned = (frame: Page) => frame.until("!document.querySelector('.threat')");
const status = (frame: Page) =>
  frame.run<ThreatReputationStatus>("vantle.invoke('threat-policy').then(({ status }) => status)");
const listed = (frame: Page) => until(async () => (await status(frame)).state === 'current', 'the list');
const visits = ({ sites }: App) => sites.visits.filter(({ url }) => url.includes('/threat/')).map(({ url }) => url);

test('a known threat is blocked from every source, before any request reaches its server', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/form'] });
  const frame = await app.window();
  const page = await app.tab('/form');
  await listed(frame);
  await page.run("document.querySelector('[name=city]').value = 'Oslo'; 0");
  const isUntouched = async () =>
    expect(await page.run("[location.pathname, document.querySelector('[name=city]').value]")).toEqual([
      '/form',
      'Oslo',
    ]);
  const redirect = `/redirect?times=2&to=${encodeURIComponent(BAD)}`;
  for (const go of [
    () => typeAddress(frame, `${BAD}?from=here`),
    () => page.run(`location.href = '${BAD}'; 0`),
    () => page.run(`location.href = '${BAD.replace('.test', '.test.')}'; 0`),
    () => page.run(`location.href = '${redirect}'; 0`),
    () => page.run(`open('${BAD}'); 0`),
    () => page.run(`open('${BAD}', '_blank', 'noopener'); 0`),
  ]) {
    await go();
    await warned(frame);
    await isUntouched();
    await goBack(frame);
    await unwarned(frame);
    await isUntouched();
  }

  // A popup closes when it goes there, and its opener's tab says why.
  await page.run(
    "document.body.insertAdjacentHTML('beforeend', '<button id=open>Open</button>'); document.getElementById('open').onclick = () => open('/child'); 0",
  );
  await page.click('#open');
  await (await app.tab('/child')).run(`location.href = '${BAD}'; 0`);
  await warned(frame);
  await frame.until("!document.querySelector('.popup-frame')");
  await goBack(frame);
  await unwarned(frame);
  await page.run(`document.getElementById('open').onclick = () => open('${redirect}', '_blank', 'noopener'); 0`);
  await page.click('#open');
  await warned(frame);
  await frame.click('text=Back to safety');
  await unwarned(frame);

  // A link may also download. The server is contacted, but the file does not arrive.
  await page.run("location.href = 'https://beta.test/page?title=Link'; 0");
  await page.until("document.title === 'Link'");
  await page.run(`document.body.innerHTML = '<a id="get" download style="font-size: 60px" href="${BAD}">get</a>'; 0`);
  await page.click('#get');
  await warned(frame);
  await expect.poll(() => readdirSync(app.downloads)).toEqual([]); // the engine may still be deleting its temporary file
  await frame.click('text=Back to safety');
  await unwarned(frame);
  app.sites.visits.splice(0);

  await app.launch([`https://alpha.test${redirect}`]);
  await warned(frame);
  await goBack(frame);
  await app.tab('/home'); // there was no earlier page to go back to
  expect(visits(app)).toEqual([]);

  // Embedded frames are not checked.
  await page.run(`document.body.insertAdjacentHTML('beforeend', '<iframe src="${BAD}"></iframe>'); 0`);
  await until(() => visits(app).length === 1, 'the frame');
  await unwarned(frame);
}, 120_000);

test('a warning in one half of a split view takes the keyboard only once that half is in use', async () => {
  await using app = await startApp({ start: false });
  const notes = ['One', 'Two'].map((title) => ({ url: `https://alpha.test/note?title=${title}`, hibernated: false }));
  const frame = await startWith(app, notes, { split: { left: 't2', right: 't1', ratio: 0.5 } });
  const [one, two] = [await app.tab('One'), await app.tab('Two')];
  await listed(frame);
  await one.hasKeyboard();
  await two.run(`location.href = '${BAD}'; 0`);
  await warned(frame);
  await frame.type('Oslo and Bergen'); // a space or Enter would press the button
  await one.until("document.querySelector('textarea').value === 'Oslo and Bergen'");
  await frame.press('Control+Tab');
  await goBack(frame);
  await unwarned(frame);
  await two.hasKeyboard();
}, 120_000);

test('the saved threat list applies from the first page after a restart, whatever the service sends', async () => {
  await using app = await startApp();
  const frame = await app.window();
  await listed(frame);
  await openTab(frame, BAD);
  await warned(frame);
  const { sequence } = await status(frame);

  await app.stop();
  const forged = threatList({ sequence: sequence! + 1, rules: [] }).replace(/"signature":"..../, '"signature":"AAAA');
  app.service.behave(THREAT_LIST_PATH, { body: forged });
  await app.start();
  const again = await app.window();
  await warned(again);
  await until(async () => (await status(again)).lastError === 'invalid-signature', 'the refusal');
  expect(await status(again)).toMatchObject({ state: 'current', source: 'cache', sequence, ruleCount: 3 });
  expect(visits(app)).toEqual([]);
}, 120_000);

test('a false positive is reported once, without the address, and never from a private window', async () => {
  await using app = await startApp({ args: [`--url=${BAD}?secret=1`] });
  const frame = await app.window();
  await listed(frame);
  await frame.press('Control+r');
  await warned(frame);
  const reports = () => app.service.received.filter(({ path }) => path === '/api/feedbackReportCreateNoAuth');
  await frame.click('.threat .button:not(.primary):enabled');
  await frame.until("document.activeElement.matches('textarea')");
  await frame.type('This is my own page');
  app.service.behave('/api/feedbackReportCreateNoAuth', { status: 500 });
  await frame.press('Control+Enter');
  await frame.until("document.body.innerText.includes('Could not send. Try again.')");
  app.service.behave('/api/feedbackReportCreateNoAuth');
  app.service.received.splice(0);
  await frame.click('text=Send');
  await frame.until("!document.querySelector('textarea')");
  expect(reports().map(({ body }) => JSON.parse(body))).toEqual([
    {
      input: {
        type: 'bug',
        description: 'This is my own page',
        logs: [],
        context: {
          report: 'threat-false-positive',
          host: 'beta.test',
          category: 'phishing',
          ruleId: 'local-phishing',
          source: 'network',
          status: 'current',
        },
      },
    },
  ]);

  await frame.press('Control+Shift+n');
  const secret = await app.window(1);
  await typeAddress(secret, BAD);
  await warned(secret);
  expect(await secret.text()).not.toContain('Report a mistake');
  const answer = "vantle.invoke('threat-report-mistake', { webContentsId: 1 })";
  expect(await secret.run(answer)).toEqual({ ok: false, reason: 'restricted' });
}, 120_000);

test('a blocked page served by a service worker is closed immediately', async () => {
  await using app = await startApp({ start: false, args: ['--url=https://beta.test/worker'] });
  const rules = [{ id: 'worker', category: 'malware', host: 'beta.test', path: '/from-worker' } as const];
  app.service.behave(THREAT_LIST_PATH, { body: threatList({ rules }) });
  await app.start();
  const frame = await app.window();
  await listed(frame);
  const page = await app.tab('/worker');
  await page.until("state.textContent === 'ready'");
  await page.run("location.href = '/from-worker'; 0");
  await warned(frame);
  await until(async () => !(await app.tabs()).some((url) => url.includes('from-worker')), 'the end of the page');
  await frame.press('Enter');
  await (await app.tab('/worker')).until("state.textContent === 'ready'");
}, 120_000);

test('the Protection dialog shows what is active and can allow ads on one site', async () => {
  await using app = await startApp({ start: false });
  app.service.behave('/-/ads.txt', { body: '||ads.beta.test^' });
  await app.start(['--url=https://alpha.test/page']);
  const frame = await app.window();
  await listed(frame);
  await frame.until('!!globalThis.quibAdRules?.match');
  await typeAddress(frame, 'https://alpha.test/ads');
  const page = await app.tab('/ads');
  await frame.click('.brand');
  await frame.click('text=More tools');
  await frame.click('text=Protection');
  const shows = (text: string) => frame.until(`document.querySelector('.protection')?.innerText.includes('${text}')`);
  for (const text of ['Current', '3 update rules · Source: network', 'On alpha.test · 3 on this page'])
    await shows(text);
  await frame.click('.protection label input');
  await shows('On alpha.test · nothing is blocked');
  await page.until("globalThis.advert === 'shown'");
}, 120_000);

async function typeAddress(frame: Page, address: string): Promise<void> {
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.send('Input.insertText', { text: address });
  await frame.press('Enter');
}
