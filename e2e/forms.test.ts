import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { type Page, until, pickInPalette } from './harness/page.ts';
import { startWith, testApp } from './harness/session.ts';

const tabs = Array.from({ length: 60 }, (_, index) => ({
  url: `https://alpha.test/page?title=T${index + 1}`,
  title: `T${index + 1}`,
}));
const configure = (frame: Page, change: object) =>
  frame.run(`vantle.invoke('set-chrome-config', ${JSON.stringify(change)})`);

test('switching between sidebar, rail, and top bar keeps positions, focus, and the page', async () => {
  await using app = await startApp({ start: false });
  const frame = await startWith(app, tabs, { apps: [testApp('t1')] });
  const page = await app.tab('title=T1');
  const places = { full: '.sb-scroll', top: '.strip' };
  const place = (list: string) =>
    `(({ scrollLeft, scrollTop }) => Math.max(scrollLeft, scrollTop))(document.querySelector('${list}'))`;
  const change = async (mode: keyof typeof places | 'min') => {
    await configure(frame, { mode });
    await frame.until(
      `!!document.querySelector('.rail') === ${mode !== 'full'} && !!document.querySelector('.topbar') === ${mode === 'top'}`,
    );
  };
  for (const [mode, list] of Object.entries(places)) {
    await change(mode as 'full');
    await frame.until(`document.querySelector('${list}').scrollTo(500, 500) ?? ${place(list)} === 500`);
  }
  await frame.run("document.querySelector('.brand').focus()");
  await change('min');
  await frame.until("document.activeElement.matches('.brand')");
  for (const [mode, list] of Object.entries(places)) {
    await change(mode as 'full');
    // Within part of a row: rows above may have had a different height when the list was replaced.
    expect(Math.abs((await frame.run<number>(place(list))) - 500)).toBeLessThan(20);
  }
  await frame.run("document.querySelector('.strip-tab .hit').focus()"); // which the rail does not have
  await change('min');
  await page.hasKeyboard();
  expect(app.sites.visitsOf('/page')).toHaveLength(1);
});

test('the top bar shows one group, and new tabs join it', async () => {
  await using app = await startApp({ start: false });
  const titles = ['Trip', 'Work'];
  const frame = await startWith(
    app,
    // No more than fit, since only those are rendered.
    tabs.slice(0, 8).map((tab, index) => ({ ...tab, group: titles[index % 4] ?? null })),
    { groups: titles.map((title, order) => ({ id: title, title, order })) },
  );
  await configure(frame, { mode: 'top' });
  const listed = () =>
    frame.run<string[]>("[...document.querySelectorAll('.strip-tab .hit')].map(({ ariaLabel }) => ariaLabel)");
  const show = async (name: string) => {
    await frame.click('[data-id=top-group-picker]');
    await frame.click(`[data-id=top-group-menu] [data-id="${name}"]`);
  };
  await expect.poll(listed).toHaveLength(8);
  await show('Work');
  await expect.poll(listed).toEqual(['T2', 'T6']);
  await app.tab('title=T2'); // none of the listed tabs was in front
  await frame.click('[aria-label="New website"]');
  await expect.poll(listed).toHaveLength(3);
  await show('ungrouped');
  await expect.poll(listed).toHaveLength(4);
  await show('top-group:all');
  await expect.poll(listed).toHaveLength(9);
});

test('an auto-hiding sidebar leaves the scroll bar reachable, and stays open while a popup needs it', async () => {
  await using app = await startApp();
  const frame = await app.window();
  await configure(frame, { autohide: true });
  const isHidden = () => frame.run("document.querySelector('.sb').matches('.hidden')");
  await until(isHidden, 'a hidden sidebar');
  expect(await frame.run("document.elementFromPoint(innerWidth - 8, 300).matches('.edge')")).toBe(false);
  await pickInPalette(frame, 'protection');
  const card = "document.querySelector('[data-id=popup]').getBoundingClientRect()";
  await frame.until(`${card}.left > 100 && !document.querySelector('.sb').matches('.hidden, .sliding')`);
  await frame.press('Escape');
  await until(isHidden, 'a hidden sidebar');
  await frame.hover({ x: 600, y: 300 });
  await frame.hover({ x: 2, y: 300 });
  await frame.click('.account');
  await frame.until("document.querySelector('[data-id=account-switcher]')");
  await frame.hover({ x: 900, y: 300 });
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(await isHidden()).toBe(false);
  await frame.press('Escape');
  await until(isHidden, 'a hidden sidebar');
});

test('one panel at a time opens beside or below the page, which resizes only once', async () => {
  await using app = await startApp({ start: false });
  const frame = await startWith(app, tabs.slice(0, 1));
  const page = await app.tab('title=T1');
  await page.run("window.sizes = []; addEventListener('resize', () => sizes.push([innerWidth, innerHeight])); 0");
  const steps: [change: () => Promise<unknown>, panel: string | null][] = [
    [() => openPanel(frame, 'History'), 'History'],
    [() => frame.click('[aria-label="Dock bottom"]'), 'History'],
    [() => openPanel(frame, 'Downloads'), 'Downloads'],
    [() => configure(frame, { mode: 'min' }), 'Downloads'],
    [() => openPanel(frame, 'Downloads'), null],
  ];
  for (const [change, panel] of steps) {
    await change();
    await page.until('sizes.length > 0');
    await new Promise((resolve) => setTimeout(resolve, 500));
    expect(await page.run('sizes.splice(0).length')).toBe(1);
    expect(await frame.run("[...document.querySelectorAll('.panel')].map(({ ariaLabel }) => ariaLabel)")).toEqual(
      panel ? [panel] : [],
    );
  }
});

test('the out-of-credit notice is visible and does not cover the page', async () => {
  await using app = await startApp();
  const frame = await app.window();
  const result = { name: 'Ada', creditsUsd: 0, billingState: 'outOfBalance' };
  app.service.behave('/api/accountMenu', { body: JSON.stringify({ result }) });
  await frame.run("vantle.invoke('refresh-account')");
  const card = "document.querySelector('.content-card').getBoundingClientRect().bottom";
  for (const [change, name, room] of [
    [{}, 'footer', 8],
    [{ mode: 'min' }, 'rail-pill', 8],
    [{ autohide: true }, 'bar', 34],
  ] as const) {
    await configure(frame, change);
    await frame.until(`document.querySelector('[data-id=billing-${name}]') && innerHeight - ${card} === ${room}`);
  }
  await frame.click('[data-id=billing-bar]');
  await frame.until("document.querySelector('[data-id=dialog-billing]')");
});

async function openPanel(frame: Page, name: string): Promise<void> {
  await pickInPalette(frame, name);
}
