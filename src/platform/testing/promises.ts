/** What everybody relies on, whichever platform is below: the engine's keeps these promises, and so does the fake one for tests. */
import { expect, test } from 'vitest';
import { isPageGone } from '../errors.ts';
import type { Platform, Window } from '../index.ts';

export type Subject = {
  platform: Pick<Platform, 'windows' | 'contents' | 'sessions' | 'channels'>;
  /** The address of a page that can be loaded. */
  address: string;
  /** Calls a channel the way the window's own page does. */
  ask(window: Window, channel: string, ...args: unknown[]): Promise<unknown>;
};

export function keepsItsPromises(subject: () => Subject): void {
  const soon = { timeout: 20_000 };
  const open = () => {
    const { windows, sessions } = subject().platform;
    const bounds = { x: 10, y: 20, width: 900, height: 600 };
    return windows.openShell({
      session: sessions.default,
      identity: {},
      bounds,
      background: () => '#fff',
      maxLive: '',
    });
  };

  test('a window exists immediately with its page, and emits "close" before and "closed" after it is destroyed', async () => {
    const { windows, contents } = subject().platform;
    const window = open();
    const { id } = window.contents;
    expect([windows.all().includes(window), windows.ofContents(id), contents.byId(id)?.window]).toEqual([
      true,
      window,
      window,
    ]);
    const told: unknown[] = [];
    window.on('close', () => told.push('close', window.destroyed, window.bounds.width > 0));
    window.on('closed', () => told.push('closed', window.destroyed, windows.all().includes(window)));
    window.close();
    expect(told).toEqual([]); // never synchronously
    await expect.poll(() => told, soon).toEqual(['close', false, true, 'closed', true, false]);
    expect([contents.byId(id), window.contents.destroyed]).toEqual([null, true]);
    expect(await window.contents.run('1').catch(isPageGone)).toBe(true);
  }, 60_000);

  test('a window reports its size and state only when they have changed', async () => {
    const window = open();
    const told: unknown[] = [];
    window.on('resize', () => told.push(window.bounds.width));
    window.on('enter-full-screen', () => told.push(window.fullscreen));
    window.on('leave-full-screen', () => told.push(window.fullscreen));
    window.setBounds({ width: 800 });
    await expect.poll(() => told, soon).toContain(800);
    window.setFullscreen(true);
    await expect.poll(() => told, soon).toContain(true);
    window.setFullscreen(true);
    window.setFullscreen(false);
    await expect.poll(() => told, soon).toContain(false);
    expect(told.filter((one) => typeof one === 'boolean')).toEqual([true, false]);
    window.close();
  }, 60_000);

  test('a hidden page emits load events in order, belongs to its session, and ends pending calls when closed', async () => {
    const { platform, address } = subject();
    const session = platform.sessions.default;
    const window = open(); // the engine has such pages only in windows
    const page = await platform.contents.createHidden({ session });
    expect([page.kind, page.window, session.contents().includes(page)]).toEqual(['hidden', null, true]);
    const told: string[] = [];
    const steps = [
      'start-loading',
      'navigation-start',
      'committed',
      'dom-ready',
      'finished-load',
      'stop-loading',
    ] as const;
    for (const step of steps) page.on(step, () => told.push(`${step} ${page.loading} ${page.url === address}`));
    void page.load(address);
    expect(page.wanted).toBe(address);
    await expect.poll(() => told, soon).toEqual(steps.map((step, index) => `${step} ${index < 5} ${index > 1}`));

    const waiting = page.run('new Promise(() => {})').catch(isPageGone);
    page.close();
    expect(await waiting).toBe(true);
    expect([page.destroyed, platform.contents.byId(page.id), session.contents().includes(page)]).toEqual([
      true,
      null,
      false,
    ]);
    window.close();
  }, 60_000);

  test('sessions have separate cookies, and report changes', async () => {
    const { sessions } = subject().platform;
    const window = open();
    const { cookies } = sessions.default;
    expect([sessions.of(''), sessions.of('persist:a').persistent, sessions.of('private').persistent]).toEqual([
      sessions.default,
      true,
      false,
    ]);
    const told: string[] = [];
    const off = cookies.on('changed', ({ cookie, removed, cause }) =>
      told.push(`${removed ? '-' : '+'}${cookie.name}=${cookie.value} ${cause}`),
    );
    const url = 'https://quibnet.test/';
    const values = async (filter: Parameters<typeof cookies.get>[0]) =>
      (await cookies.get(filter)).map(({ name, value, domain }) => `${name}=${value} ${domain}`).toSorted();
    await cookies.set({ url, name: 'own', value: '1' });
    await cookies.set({ url, name: 'own', value: '2' });
    await cookies.set({ url, name: 'wide', value: '3', domain: '.quibnet.test' });
    expect(await values({ url })).toEqual(['own=2 quibnet.test', 'wide=3 .quibnet.test']);
    expect(await values({ url: 'https://notes.quibnet.test/' })).toEqual(['wide=3 .quibnet.test']);
    expect(await sessions.of('persist:a').cookies.get({ url })).toEqual([]);
    await cookies.remove('https://notes.quibnet.test/', 'wide');
    await cookies.clear(({ name }) => name === 'own');
    expect(await values({ domain: 'quibnet.test' })).toEqual([]);
    expect(told).toEqual([
      '+own=1 explicit',
      '-own=1 overwrite',
      '+own=2 explicit',
      '+wide=3 explicit',
      '-wide=3 explicit',
      '-own=2 explicit',
    ]);
    off();
    window.close();
  }, 60_000);

  test('a channel answers only permitted callers, and has one handler at a time', async () => {
    const { platform, ask } = subject();
    const window = open();
    const { channels } = platform;
    const off = channels.handle('test:sum', 'chrome', ({ contents }, ...numbers) => {
      if (numbers.length === 0) throw new Error('Nothing to add.');
      return [contents.id, (numbers as number[]).reduce((sum, number) => sum + number)];
    });
    const guests = channels.handle('test:guests', 'guest', () => 'secret');
    expect(() => channels.handle('test:sum', 'any', () => 0)).toThrow();
    expect(await ask(window, 'test:sum', 1, 2)).toEqual([window.contents.id, 3]);
    await expect(ask(window, 'test:sum')).rejects.toThrow('Nothing to add.');
    await expect(ask(window, 'test:guests')).rejects.toThrow();
    off();
    await expect(ask(window, 'test:sum', 1)).rejects.toThrow();
    guests();
    window.close();
  }, 60_000);
}
