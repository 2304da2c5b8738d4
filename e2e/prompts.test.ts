import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';

const SOON = { timeout: 20_000 };

test('a site asks for the location once; the answer holds and can be taken back', async () => {
  await using app = await startApp();
  const frame = await app.window();
  app.launch(['https://alpha.test/page?title=Asks']);
  const page = await app.tab('Asks');
  const ask = () => page.run("void navigator.geolocation.getCurrentPosition(() => {}, ({ code }) => { document.title = 'Refused ' + code; })");
  await ask();
  await frame.until("document.body.innerText.includes('alpha.test wants to know your location.')");
  await frame.click('text=Block');
  await page.until("document.title === 'Refused 1'");
  expect(JSON.parse(app.read('site-permissions.json')!)).toEqual({ 'https://alpha.test': { geolocation: 'block' } });

  await page.run("document.title = 'Again'");
  await ask();
  await page.until("document.title === 'Refused 1'"); // without a question
  await frame.run("vantle.invoke('site-permissions-reset', { origin: 'https://alpha.test' })");
  await ask();
  await frame.until("document.body.innerText.includes('alpha.test wants to know your location.')");
});

test('a certificate that cannot be trusted stops the page until the user says so, in the window that shows it', async () => {
  await using app = await startApp();
  const frame = await app.window();
  await frame.press('Control+N');
  const other = await app.window(1);
  app.launch(['https://bad.test/page?title=Behind']);
  const asked = async () => (await Promise.all([frame, other].map((window) => window.text()))).map((text) => text.includes('This connection is not private'));
  await expect.poll(async () => (await asked()).filter(Boolean).length, SOON).toBe(1);
  const owner = (await asked())[0] ? frame : other;
  expect(await (owner === frame ? other : frame).run("vantle.invoke('cert-respond', { id: 1, trust: true })")).toEqual({ ok: false });
  expect(app.sites.visitsOf('/page')).toEqual([]);
  expect(await owner.text()).toContain('it is self-signed, or issued by an authority this device does not know');
  await owner.click('text=Continue');
  await owner.until("document.body.innerText.includes('Behind')");
});
