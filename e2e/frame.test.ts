import { expect, test } from 'vitest';
import type { App } from './harness/app.ts';
import { openTab, type Page, pickInPalette, type Point, until } from './harness/page.ts';
import { shareApp } from './harness/shared.ts';

const sharedApp = shareApp();

const titled = (title: string) => `alpha.test/page?title=${title}`;

/** Opens a page as a user would; Alt keeps the old one and opens a new tab. */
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

test('the palette opens over a focused page, finds tabs and commands, and restores focus', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const first = await go(app, frame, 'First');
  const second = await go(app, frame, 'Second');

  await second.press('Control+k');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.press('Escape');
  await second.hasKeyboard();

  await frame.click('.brand');
  await frame.find('[data-id=adblock]');
  await frame.press('Control+k');
  await frame.until(
    "document.activeElement.matches('.cmdk input') && !document.querySelector('.menu').checkVisibility()",
  );
  await frame.press('Escape');
  await second.hasKeyboard();

  await pickInPalette(frame, 'first', second);
  await first.hasKeyboard();

  await pickInPalette(frame, 'theme: dark', first);
  await frame.until("document.documentElement.dataset.theme === 'dark'");
});

test('typing right after Ctrl+K loses no letters', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await go(app, frame, 'Letters');
  await page.run("addEventListener('keydown', ({ key }) => { document.title += key; })");
  // Like a real keyboard: each key goes to whatever has the focus at that moment.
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
  // The engine moves the focus back and forth, and in between nothing has it.
  await frame.run(
    "document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', altKey: true, bubbles: true, cancelable: true }))",
  );
  await app.tab('Beside');
  expect(await page.run('document.title')).toBe('Letters');
});

test('a tab can be found and grouped using only the keyboard', async () => {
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
  await frame.until("document.activeElement.closest('[data-id=context-menu]')");
  await frame.type('create');
  await frame.press('Enter');
  await frame.until("document.activeElement.matches('[data-id=group-dialog] input')");
  await frame.type('Library\n');
  await until(async () => (await group(frame, 'Library')).includes('Reading'), 'the tab in its new group');
});

test('a tab dragged into a group lands where the list showed it, even if dragged across the page', async () => {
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

test('a double-click does what a click does: it opens a menu or turns something on, and undoes neither', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  for (const [button, opened] of [
    ['.brand', '.menu'],
    ['[aria-label="Add to a tab group"]', '.popover'],
  ] as const) {
    await frame.click(button, { count: 2 });
    await frame.until(`document.querySelector('${opened}')?.checkVisibility()`);
    await frame.click(button);
    await frame.until(`!document.querySelector('${opened}')?.checkVisibility()`);
  }
  await frame.click('.brand');
  const blocksAds = () => frame.run("document.querySelector('[data-id=adblock]').ariaChecked");
  await frame.find('[data-id=adblock]');
  const before = await blocksAds();
  await frame.click('[data-id=adblock]', { count: 2 });
  await expect.poll(blocksAds).not.toBe(before);
});

test('a double-click on the button that closes a tab spares the next tab, which slides under the mouse', async () => {
  const app = await sharedApp('https://alpha.test/page?title=One');
  const frame = await app.window();
  for (const title of ['Two', 'Three']) await openTab(frame, `alpha.test/page?title=${title}`);
  await frame.hover('text=One');
  const place = await frame.find('.tab [aria-label="Close tab"]');
  const start = Date.now() / 1000;
  const press = async (clickCount: number) => {
    const click = { ...place, button: 'left', clickCount, timestamp: start + clickCount / 5 }; // however long this test takes
    for (const type of ['mousePressed', 'mouseReleased'])
      await frame.send('Input.dispatchMouseEvent', { type, ...click });
  };
  const tabs = () =>
    frame.run<string>("[...document.querySelectorAll('.tab .row-title')].map((row) => row.innerText).join()");
  await press(1);
  await expect.poll(tabs).toBe('Two,Three');
  await frame.hover(place);
  await frame.find('.tab [aria-label="Close tab"]');
  await press(2);
  await press(3); // this one is meant
  await expect.poll(tabs).toBe('Three');
});

test('when a menu fills in, a click still picks the row that the pointer was resting on', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  await frame.click('.brand');
  const place = await frame.hover('[data-id=adblock]');
  const blocksAds = () => frame.run("document.querySelector('[data-id=adblock]').ariaChecked");
  const before = await blocksAds();
  const now = Date.now() / 1000;
  const fillIn = (height: string) =>
    frame.run(`document.querySelector('.menu .menu-row').style.marginTop = '${height}'`);
  await fillIn('30px');
  await frame.until(`!document.elementFromPoint(${place.x}, ${place.y}).closest('[data-id=adblock]')`);
  await frame.until("!document.querySelector('[data-id=adblock]').matches(':hover')");
  for (const type of ['mousePressed', 'mouseReleased'])
    await frame.send('Input.dispatchMouseEvent', {
      type,
      ...place,
      button: 'left',
      clickCount: 1,
      timestamp: now + 0.2,
    });
  await expect.poll(blocksAds).not.toBe(before);
  await fillIn('');
});

test('a click does not close a dialog that opens under it', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const start = Date.now() / 1000;
  const click = async (timestamp: number) => {
    for (const type of ['mousePressed', 'mouseReleased'])
      await frame.send('Input.dispatchMouseEvent', { type, x: 20, y: 400, button: 'left', clickCount: 1, timestamp });
  };
  await frame.press('Control+,');
  await frame.find('.dialog');
  await click(start);
  expect(await frame.run("document.querySelectorAll('.dialog').length")).toBe(1);
  await click(start + 60);
  await frame.until("!document.querySelector('.dialog')");
});

test('a quick click on a menu that is not drawn yet picks its row, and the page below hears nothing', async () => {
  const app = await sharedApp('https://alpha.test/page?title=Quick');
  const frame = await app.window();
  const page = await app.tab('title=Quick');
  await page.run(`document.body.style.height = '100vh';
    for (const type of ['pointerdown', 'mousedown', 'click'])
      addEventListener(type, ({ button }) => { if (button === 0) document.title = 'Clicked'; }, true);
    0`);
  const tab = await frame.find('.tab');
  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  // A hand does not wait for the window, and the engine never answers some of these events.
  const mouse = (type: string, at: Point, button: string) =>
    void frame
      .send('Input.dispatchMouseEvent', { type, ...at, button, clickCount: 1, pointerType: 'mouse' })
      .catch(() => {});
  // The tab's menu opens so far to the right that its rows are over the page.
  for (const place of [
    { x: 600, y: 300 },
    { x: 235, y: tab.y },
  ]) {
    await frame.click(place, { button: 'right' });
    const row = await frame.find('text=Site permissions…');
    await frame.press('Escape');
    await frame.until("!document.querySelector('[data-id=context-menu]')");
    await frame.hover(place);
    await pause(200);
    await frame.send('Emulation.setCPUThrottlingRate', { rate: 10 });
    mouse('mousePressed', place, 'right');
    mouse('mouseReleased', place, 'right');
    await pause(60);
    mouse('mouseMoved', row, 'none');
    mouse('mousePressed', row, 'left');
    mouse('mouseReleased', row, 'left');
    await frame.until("document.querySelector('.dialog')?.innerText.includes('Site permissions')");
    await frame.send('Emulation.setCPUThrottlingRate', { rate: 1 });
    await frame.press('Escape');
    await frame.until("!document.querySelector('.dialog')");
  }
  expect(await page.run('document.title')).toBe('Quick');
});
