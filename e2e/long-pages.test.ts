import { afterAll, beforeAll, expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import { whileBusy } from '../src/shared/testing/while-busy.ts';
import { type Page, pickInPalette } from './harness/page.ts';

let app: App;
let frame: Page;
let page: Page;

beforeAll(async () => {
  app = await startApp({ args: ['--url=https://alpha.test/page'] });
  frame = await app.window();
  page = await app.tab('/page');
  await page.until("document.readyState === 'complete'");
});
afterAll(() => app?.[Symbol.asyncDispose]());

const fill = (paragraphs: number, words: number) =>
  page.run(
    `document.body.innerHTML = '<h1>The long way</h1><article></article>'; document.querySelector('article').append(...Array.from({ length: ${paragraphs} }, (_, at) => {
      const text = document.createElement('p');
      text.textContent = 'Paragraph ' + at + ' tells of the river, ' + 'and goes on with it, '.repeat(${words} / 5) + 'until it ends.';
      return text;
    })); 0`,
  );

/** The best time the reader takes to show the page, and its word count. */
async function readerTime(): Promise<[ms: number, words: number]> {
  const times: number[] = [];
  let words = 0;
  for (let time = 0; time < 3; time++) {
    await frame.run(`addEventListener('keydown', function began({ key, timeStamp }) {
      if (key !== 'Enter') return;
      removeEventListener('keydown', began, true);
      const look = () => document.querySelector('.reader-body')?.childElementCount ? globalThis.took = performance.now() - timeStamp : requestAnimationFrame(look);
      globalThis.took = 0;
      look();
    }, true); 0`);
    await pickInPalette(frame, 'reader mode');
    times.push(await frame.until<number>('globalThis.took'));
    words = await frame.run("document.querySelector('.reader-body').innerText.split(/\\s+/).length");
    await frame.press('Escape');
    await frame.until("!document.querySelector('.reader')");
  }
  return [Math.min(...times), words];
}

test('reader mode shows a 10,000-word article almost immediately', async () => {
  await fill(3, 90);
  const [few] = await readerTime(); // the baseline for any page on this machine right now
  await fill(100, 90);
  const [many, words] = await readerTime();
  expect(words).toBeGreaterThan(9_500);
  expect(many).toBeLessThan(2 * few + whileBusy(100));
});

test('a 5 MB page stays responsive while it is searched', async () => {
  await fill(10_000, 120);
  expect(await page.run('document.body.textContent.length')).toBeGreaterThan(5_000_000);
  await page.run('new Promise((drawn) => requestAnimationFrame(() => requestIdleCallback(drawn)))');
  await page.press('Control+f');
  await frame.until("document.activeElement.matches('.find-bar input')");
  await page.run(`globalThis.longest = 0;
    { let last = performance.now(); const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => { const now = performance.now(); longest = Math.max(longest, now - last); last = now; port2.postMessage(0); };
      port2.postMessage(0); }`);
  await frame.type('paragraph 99');
  await page.until("CSS.highlights.get('quib-find')?.size === 111");
  const longest = await page.run<number>('longest');
  expect(longest).toBeLessThan(whileBusy(100));
});

test('a search does not lay the page out for each of its closed parts', async () => {
  await page.run(
    "document.body.innerHTML = '<details><summary>More</summary><p>A stone</details>'.repeat(500) + '<p>A needle'; 0",
  );
  await page.send('Performance.enable');
  const layouts = async (): Promise<number> => {
    const { metrics } = await page.send('Performance.getMetrics');
    return metrics.find(({ name }: { name: string }) => name === 'LayoutCount').value;
  };
  await page.press('Control+f');
  await frame.until("document.activeElement.matches('.find-bar input')");
  const before = await layouts();
  await frame.send('Input.insertText', { text: 'needle' });
  await page.until("String([...(CSS.highlights.get('quib-find-current') ?? [])][0]) === 'needle'");
  expect((await layouts()) - before).toBeLessThan(100);
});

test('a match stays in view, although the page lays out its sections only once they are near', async () => {
  await page.run(`document.body.innerHTML = Array.from({ length: 200 }, (_, at) =>
    '<section style="content-visibility: auto; contain-intrinsic-height: 20px"><p style="height: 400px">' + (at === 150 ? 'The ferry' : 'Water') + '</p></section>').join(''); 0`);
  await page.click({ x: 5, y: 5 });
  await page.press('Control+f');
  await frame.until("document.activeElement.matches('.find-bar input')");
  await frame.type('ferry');
  await page.until('CSS.highlights.has("quib-find-current")');
  await page.until(`(() => {
    const text = new Range();
    text.selectNodeContents(document.querySelectorAll('p')[150]);
    const { top } = text.getBoundingClientRect();
    return top > 0 && top < innerHeight;
  })()`);
});
