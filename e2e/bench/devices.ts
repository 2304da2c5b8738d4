/** Whether the window stands still while it looks at another device with thousands of tabs. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { App } from '../harness/app.ts';
import { noKeyring, startWithKeyring } from '../harness/keyring.ts';
import { openTab, type Page, pickInPalette, until } from '../harness/page.ts';

const TABS = 5000;
const OPTIONS = { args: ['--url=https://beta.test/'], env: { QUIB_SYNC_AUTO_APPROVE: '1' } };
const FRAME_MS = 1000 / 60;
/** Records the gaps between frames of the window, and its page's long tasks. */
const WATCH = `(() => {
  globalThis.watched = { gaps: [], tasks: [] };
  let last = 0;
  const next = (time) => {
    if (last) watched.gaps.push(time - last);
    last = time;
    requestAnimationFrame(next);
  };
  requestAnimationFrame(next);
  new PerformanceObserver((list) => watched.tasks.push(...list.getEntries().map(({ duration }) => duration))).observe({ type: 'longtask' });
})()`;
/**
 * An expression to paste into page scripts: the first device whose text lacks "(this". It is
 * undefined until such a device is listed, so waiting scripts need the ?. after it.
 */
const OTHER = "[...document.querySelectorAll('.device')].find((one) => !one.innerText.includes('(this'))";

/**
 * Watches the first device's window through each phase while a second device with many tabs starts
 * and changes, then watches the second one's own window. Later phases need what earlier ones left
 * open, so their order matters.
 */
export async function measureDevices(): Promise<void> {
  if (noKeyring) return console.log(`tabs of another device${noKeyring}`);
  await using cleanup = new AsyncDisposableStack();
  const here = await startWithKeyring(cleanup, OPTIONS);
  const frame = await here.window();
  await paired(frame, 1);
  // Once per window, since phase only empties the records. A second run would add another frame
  // loop and count each frame twice.
  await frame.run(WATCH);
  // The baseline: pictures that are late here are not caused by the other device.
  await phase(frame, 'nothing happens', () => delay(3000));

  const there = await startWithKeyring(cleanup, { ...OPTIONS, start: false, beside: here });
  // Must come before the start below, so that the browser finds the session when it comes up.
  fill(there);
  await phase(frame, 'the other one starts', async () => {
    await there.start();
    await paired(await there.window(), 2);
    await delay(5000);
  });
  await phase(frame, 'the panel opens', async () => {
    await pickInPalette(frame, 'Devices');
    // The pattern accepts 5,000 to 5,099, so a few extra tabs, such as the one opened by --url, do
    // no harm.
    await frame.until(`/5,0.. tabs/.test(${OTHER}?.innerText)`);
    await delay(1000);
  });
  await phase(frame, 'its tabs are shown', async () => {
    await frame.run(`${OTHER}.click()`);
    // Waits for more than 209,580 pixels, so a list that is only partly laid out doesn't end the
    // wait.
    await frame.until("document.querySelector('.long-list')?.offsetHeight > 42 * 4990");
    await delay(2000);
  });
  // Scrolls once per frame, for 180 down to 0, which makes 181 steps of 400 pixels or 72,400 at
  // most. At 60 frames a second that takes about three seconds.
  await phase(frame, 'they are scrolled', () =>
    frame.run(`new Promise((done) => {
      const box = document.querySelector('.long-list').closest('.scrolls');
      const step = (left) => {
        box.scrollTop += 400;
        if (left) requestAnimationFrame(() => step(left - 1));
        else done();
      };
      step(180);
    })`),
  );
  await phase(frame, 'a tab opens there', async () => {
    await openTab(await there.window(), 'beta.test/page?title=Fresh');
    await delay(3000);
  });
  // This window has its own page and so needs its own recorder before phase can read from it.
  const own = await there.window();
  await own.run(WATCH);
  await phase(own, 'seen from there, nothing happens', () => delay(5000));
  await phase(own, 'seen from there, a tab opens', async () => {
    await openTab(own, 'beta.test/page?title=Fresh2');
    await delay(3000);
  });
}

/**
 * Counts as 0 while syncing is not enabled, so it waits for that as well as for the exact number
 * of sessions.
 */
async function paired(frame: Page, devices: number): Promise<void> {
  const list = "vantle.invoke('sessions-list').then(({ enabled, sessions }) => enabled ? sessions.length : 0)";
  await until(async () => (await frame.run(list)) === devices, `a list of ${devices}`, 60_000);
}

function fill(app: App): void {
  const tabs = Array.from({ length: TABS }, (_, index) => ({
    id: `t${index + 1}`,
    app: null,
    group: null,
    url: `https://alpha.test/article?title=A+page+of+many,+number+${index + 1}`,
    title: `A page of many, number ${index + 1}`,
    loading: false,
    canGoBack: false,
    canGoForward: false,
    hibernated: true,
    crashed: false,
  }));
  writeFileSync(
    join(app.userData, 'chrome-session.json'),
    JSON.stringify({ tabs, apps: [], groups: [], activeTabId: 't1', activeAppId: null, split: null }),
  );
}

/**
 * Needs WATCH to have run in the same page. The recorder looks up the arrays each time it adds to
 * them, so replacing them here starts the phase with empty records.
 */
async function phase(frame: Page, what: string, run: () => Promise<unknown>): Promise<void> {
  await frame.run('watched.gaps = []; watched.tasks = []');
  await run();
  const { gaps, tasks } = await frame.run<{ gaps: number[]; tasks: number[] }>('watched');
  // The limit is 25 ms: a gap of 16.7 ms is on time, and one skipped frame, 33.3 ms, is late.
  const late = gaps.filter((gap) => gap > 1.5 * FRAME_MS);
  // A phase may have no long task at all. The leading 0 keeps the maximum from becoming -Infinity
  // then.
  console.log(
    `${TABS} tabs on another device, ${what}: ${late.length} of ${gaps.length} pictures late, the longest gap ${Math.max(...gaps).toFixed(0)} ms, the longest work ${Math.max(0, ...tasks).toFixed(0)} ms`,
  );
}
