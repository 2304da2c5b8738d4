/** Hidden pages. The engine only embeds a session's pages in windows, so they are hidden inside an existing one. */
import { GUEST_NAME } from '../../shared/guest-wire.ts';
import { toEngineAddress } from '../../shared/own-address.ts';
import { isPageGone, PageGone } from '../errors.ts';
import type { EngineWindow } from './engine-window.ts';
import type { Guests } from './guests.ts';
import type { Page } from './page.ts';
import type { Pages } from './pages.ts';
import type { PartitionSession } from './session.ts';
import type { EngineWindows } from './windows.ts';

type Parts = { pages: Pages; guests: Guests; windows: EngineWindows };

export class HiddenPages {
  readonly #parts: Parts;
  /** The hidden window that contains such pages, open while there are any. */
  #keeper: { window: Promise<EngineWindow>; pages: number } | null = null;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  async open(options: { session: PartitionSession; url?: string; savesFiles?: boolean }): Promise<Page> {
    const { session, url = 'about:blank', savesFiles } = options;
    const { pages, guests, windows } = this.#parts;
    const page = pages.create({ kind: 'hidden', session, window: null, wanted: url });
    let within: Page | null = null;
    try {
      const shells = (windows.all() as EngineWindow[]).filter(
        ({ kind, frame }) => kind === 'shell' && frame.target && frame.url && !frame.loading,
      );
      const shell = shells.find(({ frame }) => frame.session === session) ?? shells[0];
      within = shell?.frame ?? null;
      const host = within ?? (await this.#keep(page)).frame;
      if (page.destroyed) throw new PageGone('The page was closed while opening.');
      const token = GUEST_NAME + crypto.randomUUID();
      page.close = () => page.destroy(); // an embedded page closes only with its element
      const arrived = guests.expect(token, { owner: host, page, wanted: url });
      page.disposables.defer(
        () => void host.run(`document.querySelector('[data-hidden="${token}"]')?.remove()`).catch(() => {}),
      );
      await host.call('hidden-page', [
        { token, partition: session.enginePartition, src: toEngineAddress(url), savesFiles },
      ]);
      return await arrived;
    } catch (error) {
      page.destroy(); // or it would count as a live page of its session forever
      if (isPageGone(error) && within?.destroyed) return this.open(options); // that window was just closing
      throw error;
    }
  }

  #keep(page: Page): Promise<EngineWindow> {
    const keeper = (this.#keeper ??= { window: this.#parts.windows.openKeeper(), pages: 0 });
    keeper.pages++;
    page.disposables.defer(() => {
      if (--keeper.pages > 0) return;
      if (this.#keeper === keeper) this.#keeper = null;
      void keeper.window.then(
        (window) => window.close(),
        () => {},
      );
    });
    return keeper.window;
  }
}
