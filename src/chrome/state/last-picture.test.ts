// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';

test('a snapshot of the frame is shown until the real one is ready and gets the clicks made on it', async () => {
  const root = document.body.appendChild(document.createElement('div'));
  root.id = 'root';
  let picture = '';
  Object.assign(globalThis, {
    vantle: { invoke: async (_: string, { html }: { html: string }) => void (picture = html) },
  });
  const start = async () => {
    vi.resetModules();
    Object.assign(globalThis, { vantleBoot: { identity: {}, first: { picture } } });
    return await import('./last-picture.ts');
  };
  const { keepPicture } = await start();
  root.innerHTML =
    '<aside class="sb"><div class="sb-scroll" data-drag-id="t1"><button class="hit" aria-label="Inbox, loading">Inbox</button></div></aside>';
  keepPicture();
  root.firstElementChild!.firstElementChild!.scrollTop = 40;
  dispatchEvent(new Event('beforeunload'));

  root.innerHTML = '';
  const next = await start();
  next.showLastPicture();
  const seen = await vi.waitUntil(() => document.querySelector('.last-picture'));
  expect(seen.textContent).toBe('Inbox');
  expect(seen.querySelector('.sb-scroll')!.scrollTop).toBe(40);
  expect(document.documentElement.dataset.waiting).toBeDefined();
  document.elementFromPoint = () => seen.querySelector('button');
  document.body.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  root.innerHTML =
    '<div data-drag-id="t0"><button class="hit"></button></div><div data-drag-id="t1"><button class="hit"></button></div>';
  const pressed: string[] = [];
  root.addEventListener('click', ({ target }) => pressed.push((target as Element).closest('div')!.dataset.dragId!));
  next.showFrame();
  expect(pressed).toEqual(['t1']);
  expect([seen.isConnected, document.documentElement.dataset.waiting]).toEqual([false, undefined]);

  for (const [tab, top] of [
    [null, 40],
    ['t2', 0], // only now active, and the list has scrolled there
  ] as const) {
    const again = await start();
    again.showLastPicture();
    await vi.waitUntil(() => document.querySelector('.last-picture'));
    root.innerHTML = '<div class="sb-scroll"></div>';
    (await import('./scroll-place.ts')).isNewlyActive('sb-scroll', tab);
    again.showFrame();
    expect(root.firstElementChild!.scrollTop).toBe(top);
  }
});
