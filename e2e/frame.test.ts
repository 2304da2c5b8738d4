import { expect, test } from 'vitest';
import type { App } from './harness/app.ts';
import { type Page, pickInPalette, until } from './harness/page.ts';
import { shareApp } from './harness/shared.ts';

const sharedApp = shareApp();

const titled = (title: string) => `alpha.test/page?title=${title}`;

/** Opens a page as a person does; Alt keeps the old one and makes a new tab. */
async function go(app: App, frame: Page, title: string, keys = 'Alt+Enter'): Promise<Page> {
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type(titled(title));
  await frame.press(keys);
  const tab = await app.tab(title);
  await frame.until(`document.querySelector('[data-id=address]').textContent.includes('${title}')`);
  await tab.hasKeyboard();
  return tab;
}

const group = (frame: Page, title: string) =>
  frame.run<string[]>(`(() => {
  const heads = [...document.querySelectorAll('.tab-list .line')].sort((a, b) => a.getBoundingClientRect().y - b.getBoundingClientRect().y);
  const from = heads.findIndex((line) => line.innerText.startsWith('${title}'));
  const rest = heads.slice(from + 1);
  const end = rest.findIndex((line) => line.classList.contains('head'));
  return rest.slice(0, end < 0 ? undefined : end).flatMap((line) => [...line.querySelectorAll('.row-title')].map((title) => title.textContent));
})()`);

test('the palette opens over a focused page, leads to tabs and commands, and gives the keys back', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const first = await go(app, frame, 'First');
  const second = await go(app, frame, 'Second');

  await second.press('Control+k');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.press('Escape');
  await second.hasKeyboard();

  await pickInPalette(frame, 'first', second);
  await first.hasKeyboard();

  await pickInPalette(frame, 'theme: dark', first);
  await frame.until("document.documentElement.dataset.theme === 'dark'");
});

test('nothing is lost when one types right after Ctrl+K', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await go(app, frame, 'Letters');
  await page.run("addEventListener('keydown', ({ key }) => { document.title += key; })");
  // As from a keyboard: each key goes to what has the focus just then.
  const call = async () => {
    await page.hasKeyboard();
    await frame.press('Control+k');
  };
  for (let time = 0; time < 3; time++) {
    await call();
    await frame.type('lisbon trains');
    await frame.until("document.querySelector('.cmdk input').value === 'lisbon trains'");
    await frame.press('Escape');
    await frame.until("!document.querySelector('.cmdk')");
  }
  await call();
  await frame.type('beta.test/page?title=Beside');
  await frame.until("document.querySelector('.cmdk input').value.endsWith('Beside')");
  // The engine gives the keyboard back and forth, and nothing has it in between.
  await frame.run(
    "document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', altKey: true, bubbles: true, cancelable: true }))",
  );
  await app.tab('Beside');
  expect(await page.run('document.title')).toBe('Letters');
});

test('without a mouse: a tab is found in the list, its menu makes a group, and the group is there', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  await go(app, frame, 'Reading');
  await go(app, frame, 'Other');
  await frame.run("document.querySelector('.tab.active .hit').focus()");
  await frame.press('ArrowUp');
  await frame.until("document.activeElement.getAttribute('aria-label') === 'Reading'");
  await frame.press('Enter');
  await frame.until("document.querySelector('.tab.active .row-title').textContent === 'Reading'");
  await frame.press('ContextMenu');
  await frame.until("document.querySelector('[data-id=context-menu]')");
  await frame.type('create');
  await frame.press('Enter');
  await frame.until("document.activeElement.matches('[data-id=group-dialog] input')");
  await frame.type('Library\n');
  await until(async () => (await group(frame, 'Library')).includes('Reading'), 'the tab in its new group');
});

test('a tab is dragged into a group, also by way of the page, and lands where the list showed it', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  for (const title of ['One', 'Two', 'Three']) await go(app, frame, title);
  await frame.drag('text=Three', 'text=One', {
    during: async () => {
      await frame.until("document.querySelector('.tab-slot')");
    },
  });
  await until(async () => (await group(frame, 'Ungrouped')).join().endsWith('Three,One,Two'), 'the new order');

  const favorites = await frame.find('text=Favorites');
  const start = await frame.find('text=Two');
  const mouse = (type: string, x: number, y: number, buttons = 1) =>
    frame.send('Input.dispatchMouseEvent', {
      type,
      x,
      y,
      button: 'left',
      buttons,
      clickCount: 1,
      pointerType: 'mouse',
    });
  await mouse('mousePressed', start.x, start.y);
  for (const [x, y] of [
    [start.x + 20, start.y],
    [700, 300],
    [800, 500],
    [favorites.x, favorites.y],
  ] as const)
    await mouse('mouseMoved', x, y);
  await mouse('mouseReleased', favorites.x, favorites.y, 0);
  await until(async () => (await group(frame, 'Favorites')).join() === 'Two', 'the tab in Favorites');
  expect(await frame.run("document.querySelectorAll('.lifted, .drag-sheet').length")).toBe(0);
});
