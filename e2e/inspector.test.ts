import { afterAll, beforeAll, expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import type { Page } from './harness/page.ts';

let app: App;
let frame: Page;
let page: Page;
const PICTURES = process.env.PICTURES;
const picture = async (name: string) => PICTURES && (await frame.screenshot(`${PICTURES}/${name}.png`));

beforeAll(async () => {
  app = await startApp({ args: ['--url=https://alpha.test/page?title=First'] });
  frame = await app.window();
  page = await app.tab('title=First');
}, 60_000);
afterAll(() => app?.[Symbol.asyncDispose]());

const panel = "document.querySelector('[data-id=panel-inspect]')";
const shows = (words: string) => frame.until(`${panel}?.innerText.includes(${JSON.stringify(words)})`, 20_000);

async function command(name: string): Promise<void> {
  await frame.press('Control+k');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type(name);
  await frame.press('ArrowDown');
  await frame.press('Enter');
}

test('the inspector shows what the page on screen says and loads, runs what is typed, and slows the page no longer than it is open', async () => {
  await page.run("console.warn('said before'); fetch('/before-it')");
  await command('Inspector');
  await shows('said before');
  await frame.click('[aria-label="Run in the page"]');
  await frame.type('document.title + 1\n');
  await shows('First1');
  await picture('console');

  await frame.click('text=Network');
  await shows('before-it');
  await page.run("location.href = '/page?title=Second'");
  page = await app.tab('title=Second');
  await page.run("fetch('/after-it')");
  await shows('after-it');
  expect(await frame.run(`${panel}.innerText.includes('before-it')`)).toBe(false);
  await picture('network');
  const reached = "fetch('/page').then(() => true, () => false)";
  await frame.run(`{
    const speed = ${panel}.querySelector('[aria-label=Speed]');
    Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'value').set.call(speed, 'offline');
    speed.dispatchEvent(new Event('change', { bubbles: true }));
  }`);
  await page.until(`${reached}.then((is) => !is)`);
  await frame.click('[data-id=panel-inspect] [aria-label=Close]');
  await page.until(reached);
}, 120_000);

test('the document opens down to an element that was picked in the page, and what is stored can be read and changed', async () => {
  await page.run("document.cookie = 'taste=sweet'; localStorage.setItem('colour', 'red')");
  await command('Inspector');
  await frame.click('text=Document');
  await shows('<h1');
  await picture('document');
  await frame.click('[aria-label="Pick an element in the page"]');
  const { x, y } = await page.find('h1');
  await page.click({ x, y });
  await frame.until(`${panel}.querySelector('[aria-selected=true]')?.innerText.includes('<h1')`, 20_000);
  await shows('font-size');
  await picture('styles');

  await frame.click('text=Storage');
  await shows('taste');
  await picture('storage');
  await frame.click('[aria-label="Delete taste"]');
  await page.until("!document.cookie.includes('taste')");
  await frame.click('text=Performance');
  await shows('First content');
  await frame.click('[data-id=panel-inspect] [aria-label=Close]');
}, 120_000);
