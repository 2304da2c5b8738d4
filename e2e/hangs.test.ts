import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';

const SOON = { timeout: 60_000 };
const HANG = 'setTimeout(() => { for (;;); })';

test('a page that hangs says so, and its own site hears of it as of one that stood still; a window that hangs offers to load again', async () => {
  await using app = await startApp({ args: ['--url=https://quibnet.test/home'] });
  const frame = await app.window();
  const home = await app.tab('/home');
  const triggers = () =>
    app.service.received
      .filter(({ path }) => path === '/api/perfSnapshotCaptureNoAuth')
      .map(({ body }) => JSON.parse(body).input.trigger)
      .filter((trigger) => trigger !== 'self-snapshot');
  await home.run('setTimeout(() => { for (const end = performance.now() + 800; performance.now() < end; ); })');
  await expect.poll(triggers, SOON).toContain('long-task');

  await home.run(HANG);
  await frame.until("document.querySelector('.trouble.unresponsive')?.innerText.includes('does not answer')");
  await expect.poll(triggers, SOON).toContain('renderer-unresponsive');
  await frame.click('.trouble.unresponsive button');
  await home.until("document.readyState === 'complete'");
  await frame.until("!document.querySelector('.trouble')");

  await frame.run(`globalThis.isOld = true; ${HANG}`);
  expect(await app.answer('Load again')).toContain('This window does not answer');
  await frame.until("!globalThis.isOld && document.querySelectorAll('.tab').length > 0");
  await expect.poll(() => app.questions()).toBe(0);
  await app.stop();
  await expect.poll(triggers, SOON).toContain('app-quit');
}, 150_000);
