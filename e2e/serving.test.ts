import { mkdirSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { openTab, type Page, until } from './harness/page.ts';
import { answer } from './harness/prompts.ts';
import { wav } from './sites/files.ts';

const isOpen = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1', () => {
      socket.destroy();
      resolve(true);
    }).on('error', () => resolve(false));
  });

const seeks = (media: string) => `(async () => {
  const media = ${media};
  await new Promise((resolve, reject) => {
    if (media.readyState > 0) resolve();
    media.onloadedmetadata = resolve;
    media.onerror = () => reject(new Error(media.error.message));
  });
  media.currentTime = 550;
  await new Promise((resolve) => (media.onseeked = resolve));
  return [media.duration, media.currentTime].map(Math.round);
})()`;

test('an app can stream a video to a tab, and its socket survives a reload', async () => {
  const place = join(import.meta.dirname, '../.cache', `engine-${process.pid}`);
  await using app = await startApp({
    args: ['--url=https://notes.quibnet.test/'],
    env: { QUIB_CHROMIUM: place },
    start: false,
  });
  const notesAt = 'https://notes.quibnet.test';
  const grants = join(app.home, '.quib-browser/grants.json');
  mkdirSync(dirname(grants));
  writeFileSync(grants, JSON.stringify({ origins: { [notesAt]: { serve: true, net: true } } }));
  const own = join(dirname(grants), 'apps/notes.quibnet.test');
  mkdirSync(own, { recursive: true });
  writeFileSync(join(own, 'tone.wav'), wav(440, 600));
  // The test sites run on this machine. To the engine, they must look like public ones.
  const outside = [app.service.host, app.sites.hosts[0]!].map(({ port }) => `127.0.0.1:${port}=public`).join();
  const take = 'case "$a" in --ip-address-space-overrides=*) more=",${a#*=}";; esac';
  const script = `#!/bin/sh\nfor a; do ${take}; done\nexec chromium "$@" "--ip-address-space-overrides=${outside}$more"\n`;
  writeFileSync(place, script, { mode: 0o755 });
  await app.start();

  const notes = await app.tab('notes.quibnet.test');
  const ask = <Answer>(page: Page, call: string, sent: object = {}) =>
    page.run<Answer>(`QuibNative.invoke('${call}', ${JSON.stringify(sent)})`);
  const film = (url: string) => `fetch('${url}/tone.wav').then(({ status }) => status, () => 'refused')`;
  const { port, url } = await ask<{ port: number; url: string }>(notes, 'serve.start');
  expect(await notes.run(seeks(`new Audio('${url}/tone.wav')`))).toEqual([600, 550]);
  expect(await notes.run(film(url))).toBe(200);

  const frame = await app.window();
  await openTab(frame, 'alpha.test/page');
  const alpha = await app.tab('alpha.test/page');
  expect(await alpha.run(film(url))).toBe('refused');
  expect(await alpha.run(`${seeks(`new Audio('${url}/tone.wav')`)}.catch(() => 'refused')`)).toBe('refused');
  await answer(frame, 'Block'); // the prompt for access to this computer, which every other site needs
  await openTab(frame, `${url}/tone.wav`);
  const tab = await app.tab(url);
  expect(await tab.run(seeks("document.querySelector('video, audio')"))).toEqual([600, 550]);

  const bytes = 'String.fromCharCode(...Array(256).keys())';
  const listener = await ask<{ id: string; port: number }>(notes, 'net.listen');
  const { id } = await ask<{ id: string }>(notes, 'net.connect', { host: '127.0.0.1', port: listener.port });
  await notes.run(`QuibNative.invoke('net.write', { id: '${id}', data: ${bytes} })`);
  await notes.run('globalThis.isOld = true; location.reload()');
  await notes.until("!globalThis.isOld && document.readyState === 'complete' && globalThis.QuibNative");
  const heard = (event: string, field: string) =>
    `new Promise((resolve) => QuibNative.subscribe('${event}', ({ ${field} }) => resolve(${field})))`;
  const accepted = await notes.run<string>(heard(`net.connection:${listener.id}`, 'socketId'));
  expect(await notes.run(`${heard(`net.data:${accepted}`, 'data')}.then((data) => data === ${bytes})`)).toBe(true);

  expect([await isOpen(port), await isOpen(listener.port)]).toEqual([true, true]);
  const open = await app.tabs(); // after the last one closes, the window shows a new tab
  for (let left = open.length; left > 0; left--) {
    await frame.press('Control+w');
    const isLess = async () => (await app.tabs()).filter((url) => open.includes(url)).length < left;
    await until(isLess, 'the end of the tab in front');
  }
  await until(async () => !(await isOpen(port)) && !(await isOpen(listener.port)), 'the end of both');
}, 180_000);
