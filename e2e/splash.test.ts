import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { startWith, testApp } from './harness/session.ts';

test('a splash screen covers an app until its first paint, for a few seconds at most', async () => {
  await using app = await startApp({ start: false });
  const paths = ['slow', 'endless']; // the second one never finishes loading
  const frame = await startWith(
    app,
    [
      { url: 'https://alpha.test/page?title=First', title: 'First' },
      ...paths.map((path, index) => ({ url: `https://alpha.test/${path}`, app: `a${index}` })),
    ],
    { apps: paths.map((path, index) => ({ ...testApp(`t${index + 2}`), id: `a${index}`, title: path, order: index })) },
  );
  await frame.run(`window.covers = []; new MutationObserver(() => {
    const name = document.querySelector('.app-splash')?.innerText ?? '';
    if ((covers.at(-1)?.name ?? '') !== name) covers.push({ name });
  }).observe(document.body, { childList: true, subtree: true }); 0`);
  for (const path of ['slow', 'First', 'slow', 'endless']) {
    await frame.click(`text=${path}`);
    await frame.until(`covers.some(({ name }) => name.endsWith('${path}')) !== ${path === 'First'}`);
    await frame.until("!document.querySelector('.app-splash')");
  }
  const covers = await frame.run<{ name: string }[]>('covers');
  expect(covers.map(({ name }) => name.split('\n').at(-1))).toEqual(['slow', '', 'endless', '']);
});
