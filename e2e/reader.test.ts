import { afterAll, beforeAll, expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import { pickInPalette } from './harness/page.ts';
import type { Page } from './harness/page.ts';
import { articles, teasers } from './sites/articles.ts';

let app: App;
let frame: Page;
const body = "document.querySelector('.reader-body')";

beforeAll(async () => {
  app = await startApp({ args: ['--url=https://alpha.test/page'] });
  frame = await app.window();
  await app.tab('/page');
}, 60_000);
afterAll(() => app?.[Symbol.asyncDispose]());

async function show(address: string): Promise<Page> {
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type(`${address}\n`);
  const page = await app.tab(address);
  await page.until("document.readyState === 'complete'");
  return page;
}

async function read(): Promise<void> {
  await pickInPalette(frame, 'reader mode');
}

test('the reader shows complete articles from many kinds of pages, without clutter or active content', async () => {
  const problems: string[] = [];
  for (const [kind, { title, told, pictures = [], formulas = 0 }] of Object.entries(articles)) {
    await show(`alpha.test/article?kind=${kind}`);
    await read();
    await frame.until(`${body}?.childElementCount`, 10_000).catch(() => problems.push(`${kind}: no reader`));
    const words = await frame.run<string>("document.querySelector('.reader-column')?.textContent ?? ''");
    for (const part of [title, ...told]) if (!words.includes(part)) problems.push(`${kind}: "${part}" is missing`);
    const shown = await frame.run<string>(
      `[...${body}.querySelectorAll('img')].map(({ dataset }) => dataset.from).join()`,
    );
    for (const name of pictures) if (!shown.includes(`?${name}`)) problems.push(`${kind}: no picture "${name}"`);
    if (shown.includes('/article?')) problems.push(`${kind}: a picture without an address`);
    if (await frame.run(`!!${body}.querySelector('details:not([open])')`)) problems.push(`${kind}: a part is folded`);
    const set = await frame.run<number>(`${body}.querySelectorAll('math').length`);
    if (set < formulas) problems.push(`${kind}: ${set} of ${formulas} formulas`);
    if (words.split(title).length > 2) problems.push(`${kind}: the title stands there twice`);
    if (words.includes('Clutter')) problems.push(`${kind}: ${/.{60}Clutter.{30}/s.exec(words)?.[0]}`);
    await frame.press('Escape');
    await frame.until("!document.querySelector('.reader')");
  }
  expect(problems).toEqual([]);
  expect(
    await frame.run("String([globalThis.hurt, document.querySelectorAll('.reader form, .reader [style]').length])"),
  ).toBe(',0');
}, 240_000);

test('the reader stays with its tab and remembers its display settings', async () => {
  await show('alpha.test/article?kind=news');
  await read();
  await frame.until(`${body}?.querySelector('img')?.naturalWidth > 0`);
  await frame.click('[title="Larger text"]');
  await frame.click('text=Wide');
  await frame.click('[title^=Dark]');
  expect(await frame.run("getComputedStyle(document.querySelector('.reader-column')).fontSize")).toBe('18px');
  expect(await frame.run("getComputedStyle(document.querySelector('.reader')).color")).toBe('rgb(255, 255, 255)');

  await frame.press('Control+f');
  await frame.until("document.activeElement.closest('.find-bar')");
  await frame.type('ferry');
  await frame.until("CSS.highlights.get('reader-found')?.size > 1");
  await frame.press('Escape');
  await frame.until("!document.querySelector('.find-bar') && document.activeElement.closest('.reader')");
  await frame.run("[...document.querySelectorAll('.reader button')].at(-1).focus()");
  await frame.press('Tab');
  await frame.until("!document.activeElement.closest('.reader')");
  expect(await frame.run('document.activeElement.localName')).not.toBe('controlledframe'); // the page below can't be seen

  await frame.press('Control+t');
  await frame.until("!document.querySelector('.reader')");
  await frame.press('Control+w');
  await frame.until(`${body}?.childElementCount`);
  await frame.press('Escape');
  await frame.until("!document.querySelector('.reader')");

  await show('alpha.test/article?kind=encyclopaedia');
  await read();
  await frame.until(`${body}?.childElementCount`);
  await frame.click('text=[1]');
  await frame.until("document.activeElement.innerText === 'Harbour books, second shelf'");
  await frame.press('Escape');
  await frame.until("!document.querySelector('.reader')");

  const front = await show('alpha.test/page?title=None');
  await front.run(`document.body.innerHTML = ${JSON.stringify(teasers)}; 0`);
  await read();
  await frame.until("document.body.innerText.includes('This page isn\\'t an article')");
}, 60_000);

test('a reader that opens while an address is being typed gets focus only afterwards', async () => {
  const page = await show('alpha.test/article?kind=news');
  const reader = "document.querySelector('.reader')";
  await page.hasKeyboard();
  await frame.click('.tab:has([aria-current])', { button: 'right' });
  void page.run('{ const end = performance.now() + 1500; while (performance.now() < end); }');
  await frame.click('[data-id=context-menu] [data-id=reader]');
  await frame.click('[data-id=address]'); // with the mouse: a shortcut that reaches the page this late is ignored
  await frame.until(reader);
  await frame.type('ab');
  await frame.until("document.activeElement.matches('.cmdk input') && document.activeElement.value === 'ab'");
  await frame.press('Escape');
  await frame.until("document.activeElement.closest('.reader')");
  await frame.press('Escape');
  await frame.until(`!${reader}`);
}, 60_000);

test('reading aloud highlights each sentence, keeps its place when the voice changes, and stops with its tab', async () => {
  await frame.run(`{
    const { WebSocket } = globalThis, { start } = AudioBufferSourceNode.prototype;
    globalThis.sockets = [];
    globalThis.WebSocket = class extends WebSocket { constructor(...given) { super(...given); sockets.push(this); } };
    AudioBufferSourceNode.prototype.start = function () { globalThis.sample = this.buffer.duration; start.call(this); };
  }`);
  await show('alpha.test/article?kind=blog');
  await read();
  const marked = "[...(CSS.highlights.get('reader-tts') ?? [])].join('')";
  const at = 'Number(document.querySelector(\'[aria-label="Reading position"]\').value)';
  await frame.click('[aria-label=Listen]');
  await frame.until(`${marked}.trim().length > 10 && ${at} > 30`);
  const first = await frame.run<string>(marked);
  expect(first).toMatch(/,\s+[^.]+\.$/); // a whole sentence, although the page's source breaks it into lines

  await frame.click('[title="Narrator voice"]');
  await frame.type('BRIT');
  await frame.click('[aria-label="Preview Rowan"]');
  await frame.until('globalThis.sample > 0.1');
  await frame.click('text=Rowan');
  await frame.until("document.querySelector('.voice-chip').innerText.startsWith('Rowan')");
  await frame.until(`${marked} !== ${JSON.stringify(first)} && ${at} > 60`);
  const half = await frame.run<number>('document.querySelector(\'[aria-label="Reading position"]\').max / 2');
  await frame.click('[aria-label="Reading position"]'); // its middle
  await frame.until(`${marked}.trim().length > 10 && ${at} > ${half - 100}`);
  await frame.click('[aria-label=Pause]');
  expect(await frame.run<number>(at)).toBeGreaterThan(half - 100);

  await frame.click('[aria-label=Listen]');
  await frame.until("document.querySelector('[aria-label=Pause]')");
  await frame.press('Control+t');
  await frame.until(
    "!CSS.highlights.has('reader-tts') && sockets.length > 0 && sockets.every(({ readyState }) => readyState === WebSocket.CLOSED)",
  );
  await frame.press('Control+w');
  await frame.until(`${body}?.childElementCount`);
  await frame.press('Escape');
  await frame.until("!document.querySelector('.reader')");
}, 60_000);
