import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { processesNaming, startApp } from './harness/app.ts';
import { openTab, until } from './harness/page.ts';

type Session = { id: string; url: string; title: string };

test("an app can use hidden pages with the user's sign-ins, without exposing this computer to them", async () => {
  const programs = join(import.meta.dirname, '../.cache', `programs-${process.pid}`);
  mkdirSync(programs, { recursive: true });
  writeFileSync(join(programs, 'xdg-email'), '#!/bin/sh\ntouch "$0-called"\n', { mode: 0o755 });
  await using app = await startApp({
    args: ['--url=https://notes.quibnet.test/'],
    env: { PATH: `${programs}:${process.env.PATH}` },
    start: false,
  });
  const grants = join(app.home, '.quib-browser/grants.json');
  mkdirSync(dirname(grants));
  writeFileSync(grants, JSON.stringify({ origins: { 'https://notes.quibnet.test': { browse: true } } }));
  await app.start();
  const frame = await app.window();
  await openTab(frame, 'alpha.test/cookie');
  const alpha = await app.tab('alpha.test/cookie');
  const notes = await app.tab('notes.quibnet.test');
  const ask = <Answer>(call: string, sent: object) =>
    notes.run<Answer>(`QuibNative.invoke('browse.${call}', ${JSON.stringify(sent)})`);
  const refusal = (call: string, sent: object) =>
    notes.run(`QuibNative.invoke('browse.${call}', ${JSON.stringify(sent)}).then(() => '', ({ message }) => message)`);
  const engine = () => processesNaming(join(app.userData, 'unseen-engine')).length;

  // Both browsers share cookies, so a sign-in in one counts in the other.
  const { id } = await ask<Session>('open', { url: 'https://alpha.test/cookie' });
  expect(await ask('content', { id, opts: { format: 'text' } })).toMatchObject({
    content: expect.stringContaining('seen=1'),
  });
  await ask('navigate', { id, url: 'https://beta.test/cookie' });
  await alpha.until("(location.href = 'https://beta.test/cookie', true)");
  await (await app.tab('beta.test/cookie')).until("document.querySelector('#sent').textContent === 'seen=1'");

  await ask('navigate', { id, url: 'https://alpha.test/form' });
  await ask('type', { id, selector: '[name=city]', text: 'Ulm "&' });
  await ask('type', { id, selector: '[name=story]', text: 'Once', opts: { submit: true } });
  expect(await ask('waitForSelector', { id, selector: '#sent' })).toBe(true);
  expect(await ask('info', { id })).toMatchObject({ url: 'https://alpha.test/echo' });
  expect(await ask('eval', { id, expression: 'document.querySelector("#sent").textContent' })).toMatch(/Ulm.*Once/s);
  expect(await refusal('click', { id, selector: '#none' })).toBe('click: no element for #none');
  const article = await ask<{ title: string; content: string }>('extract', { url: 'https://beta.test/article' });
  expect(article.title).toBeTruthy();
  expect(article.content.length).toBeGreaterThan(500);
  expect(article.content).not.toContain('<p');
  const isDrawn = `(async (url) => {
    const picture = await createImageBitmap(await (await fetch(url)).blob());
    const context = new OffscreenCanvas(picture.width, picture.height).getContext('2d');
    context.drawImage(picture, 0, 0);
    const pixels = new Uint32Array(context.getImageData(0, 0, picture.width, picture.height).data.buffer);
    return [picture.width, picture.height, new Set(pixels).size > 5];
  })`;
  expect(await notes.run(`QuibNative.invoke('browse.screenshot', { id: '${id}' }).then(${isDrawn})`)).toEqual([
    1280,
    800,
    true,
  ]);

  // No address, redirect, or script can reach this machine, where the test sites run.
  const near = `http://127.0.0.1:${app.sites.hosts[0]!.plainPort}/page`;
  const refused = 'browse: refusing private/loopback host "127.0.0.1"';
  expect(await refusal('open', { url: near })).toBe(refused);
  expect(await refusal('open', { url: `http://alpha.test/redirect?to=${encodeURIComponent(near)}` })).toBe(refused);
  const within = `Promise.allSettled([fetch('${near}', { mode: 'no-cors' }), new Promise((resolve, reject) => {
    Object.assign(new Image(), { src: '${near}', onload: resolve, onerror: reject });
  })]).then((all) => all.map(({ status }) => status))`;
  await ask('navigate', { id, url: 'http://alpha.test/page' });
  expect(await ask('eval', { id, expression: within })).toEqual(['rejected', 'rejected']);
  expect(app.sites.visits.filter(({ url }) => url.startsWith('http://127'))).toEqual([]);

  // Ten at once, some of them misbehaving.
  const tabs = await app.tabs();
  const boxes =
    "[alert('a'), confirm('b'), Boolean(open('/page')), (location.href = 'mailto:a@alpha.test')].slice(0, 3)";
  expect(await ask('eval', { id, expression: boxes })).toEqual([null, false, true]);
  expect(await refusal('open', { url: 'https://alpha.test/download' })).toContain('download');
  const all = await notes.run<Session[]>(
    "Promise.all(Array.from({ length: 10 }, () => QuibNative.invoke('browse.open', { url: 'https://alpha.test/hang' })))",
  );
  const [hanging, crashing, ...others] = all.map((session) => session.id);
  await notes.run(`QuibNative.invoke('browse.click', { id: '${hanging}', selector: '#hang' }).catch(() => {}); 0`);
  await refusal('eval', { id: crashing, expression: "location.href = 'chrome://crash'" });
  for (const other of others) expect(await ask('info', { id: other })).toMatchObject({ title: '/hang of alpha.test' });
  await ask('close', { id: hanging });
  expect(await refusal('info', { id: hanging })).toContain('not owned by https://notes.quibnet.test');
  expect([await app.tabs(), await app.questions()]).toEqual([tabs, 0]);
  expect(readdirSync(programs)).toEqual(['xdg-email']);

  expect(engine()).toBeGreaterThan(0);
  for (let left = tabs.length; left > 0; left--) {
    await frame.press('Control+w');
    const isOver = async () => (await app.tabs()).filter((url) => tabs.includes(url)).length < left; // the next app may have opened by then
    await until(isOver, 'the end of the tab in front');
  }
  await until(() => engine() === 0, 'the end of the unseen engine');
}, 240_000);
