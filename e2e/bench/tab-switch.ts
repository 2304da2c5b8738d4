/** How long after the press on a tab its page is on the screen, with 50 pages open. One or two frames is what nobody sees. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { startApp } from '../harness/app.ts';

const TABS = 50;
const ROUNDS = 30;
const FRAME_MS = 1000 / 60;
/** Runs in a page: once the frame after next begins, the next one has been drawn. All pages share one clock. */
const DRAWN = `(() => {
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = () => { globalThis.drawnAt = performance.timeOrigin + performance.now(); };
  requestAnimationFrame(() => port2.postMessage(0));
})`;

export async function measureTabSwitch(): Promise<void> {
  await using app = await startApp({ start: false, env: { QUIB_MAX_LIVE_TABS: '0' } });
  // The dot after the number ends the title, so a search for title=T1. does not also find T10.
  const tabs = Array.from({ length: TABS }, (_, index) => ({
    id: `t${index + 1}`,
    app: null,
    group: null,
    url: `https://alpha.test/article?title=T${index + 1}.`,
    title: `T${index + 1}`,
    loading: false,
    canGoBack: false,
    canGoForward: false,
    hibernated: false,
    crashed: false,
  }));
  mkdirSync(app.userData, { recursive: true });
  writeFileSync(
    join(app.userData, 'chrome-session.json'),
    JSON.stringify({ tabs, apps: [], groups: [], activeTabId: 't1', activeAppId: null, split: null }),
  );
  await app.start();
  const frame = await app.window();
  // Visits each tab once, so every page is loaded and has its listener before anything is timed.
  // The key press at the end moves on to the next tab, whose frame the next pass waits for.
  for (const { id, title } of tabs) {
    await frame.until(`document.querySelector('[data-tab-frame=${id}]')?.style.display === ''`);
    const page = await app.tab(`title=${title}.`);
    await page.until("document.readyState === 'complete'");
    // From now on the page notes by itself when it has been drawn, each time it becomes visible
    // again.
    await page.run(
      `document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && ${DRAWN}())`,
    );
    await frame.press('Control+Shift+]');
  }
  // Listens in the capture phase, so it runs before handlers further down. The event's time counts
  // from this page's timeOrigin; adding that makes it comparable with times from other pages.
  await frame.run(
    `addEventListener('mousedown', ({ timeStamp }) => { globalThis.pressedAt = performance.timeOrigin + timeStamp; ${DRAWN}(); }, true)`,
  );
  await delay(3000);
  // With threadTicks the durations count the thread's own processor time and not the time that
  // passes, so other load on the machine hardly matters.
  await frame.send('Performance.enable', { timeDomain: 'threadTicks' });
  // The metrics are running totals in seconds. This adds up three of them in milliseconds, and the
  // caller takes the difference of two readings.
  const work = async () =>
    ((await frame.send('Performance.getMetrics')).metrics as { name: string; value: number }[])
      .filter(({ name }) => ['ScriptDuration', 'LayoutDuration', 'RecalcStyleDuration'].includes(name))
      .reduce((sum, { value }) => sum + value * 1000, 0);

  const window: number[] = [];
  const shown: number[] = [];
  let worked = 0;
  for (let round = 0; round < ROUNDS; round++) {
    // Rounds 0 to 8 give T2, T5, T8, T3, T6, T9, T4, T7 and T2 again. Neighbouring rounds never
    // pick the same tab, so each click is a real switch.
    const title = `T${2 + ((round * 3) % 8)}.`; // rows in sight
    const row = await frame.find(`text=alpha.test/article?title=${title}`);
    const before = await work();
    await frame.click(row);
    // Gives the window and the page time to note their drawing. The next round overwrites these
    // values, so they are read before it begins.
    await delay(250);
    worked += (await work()) - before;
    const page = await app.tab(`title=${title}`);
    const pressedAt = await frame.run<number>('pressedAt');
    window.push((await frame.run<number>('drawnAt')) - pressedAt);
    shown.push((await page.run<number>('drawnAt')) - pressedAt);
  }
  print('the row and the frame around the page', window);
  print('the page itself', shown);
  console.log(
    `processor time of the window's own page for one switch: ${(worked / ROUNDS).toFixed(1)} ms, on a busy machine too`,
  );
}

/**
 * Picks values by rank without interpolating: of 30 sorted times, the 15th is the median and the
 * 27th the mark that one in ten exceed. Frames are rounded up, so 20 ms counts as 2.
 */
function print(what: string, times: number[]): void {
  const sorted = times.toSorted((one, other) => one - other);
  const at = (part: number) => sorted[Math.floor((sorted.length - 1) * part)]!;
  console.log(
    `tab switch with ${TABS} pages, ${what}: ${at(0.5).toFixed(1)} ms (${Math.ceil(at(0.5) / FRAME_MS)} frames), one in ten over ${at(0.9).toFixed(1)} ms`,
  );
}
