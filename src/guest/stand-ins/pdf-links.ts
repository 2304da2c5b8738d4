import { type LinkKeys, PDF_LINK, PDF_VIEWER } from '../../shared/page-questions.ts';
import type { PageHost } from '../../shared/quib-host.ts';

type Opener = Record<'navigateInCurrentTab' | 'navigateInNewTab' | 'navigateInNewWindow', (url: string) => void>;
type Viewer = Element & { navigator_: { navigatorDelegate_: Opener } | null; formFieldFocus_: string };

/**
 * The engine's viewer for PDF files opens links in the engine's own tabs, and an embedded page is in none of them (seen in 156). So the page
 * around the viewer follows them instead.
 */
export function followPdfLinks(host: PageHost): void {
  if (origin !== PDF_VIEWER) return;
  void customElements.whenDefined('pdf-viewer').then(() => {
    const viewer = document.querySelector<Viewer>('pdf-viewer');
    if (!viewer) return;
    const { dataset } = document.documentElement;
    const open = (keys: LinkKeys) => (url: string) => {
      if (dataset.link === undefined) host.send(PDF_LINK, url, keys, viewer.formFieldFocus_ === 'text');
      else dataset.link = url; // wanted for a menu (pdf-viewer.ts)
    };
    const opener: Opener = {
      navigateInCurrentTab: open({}),
      navigateInNewTab: open({ ctrlKey: true }),
      navigateInNewWindow: open({ shiftKey: true }),
    };
    let navigator = viewer.navigator_;
    const take = (next: Viewer['navigator_']) => {
      navigator = next;
      if (navigator) navigator.navigatorDelegate_ = opener;
    };
    take(navigator);
    Object.defineProperty(viewer, 'navigator_', { get: () => navigator, set: take }); // it gets one once it knows the file
  });
}
