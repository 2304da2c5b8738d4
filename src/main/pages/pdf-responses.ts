/** Which pages are PDF files, by what their servers answered. Their windows then offer to save and print them. */
import type { Contents, Window } from '../../platform/index.ts';
import { tell } from '../shell/index.ts';

const PDF = 'application/pdf';

export function followPdfs(window: Window, guest: Contents): void {
  let navigationId = 0;
  guest.on('committed', ({ url, mimeType, mainFrame, sameDocument }) => {
    if (!mainFrame || sameDocument) return;
    const document = mimeType === PDF ? { mimeType: PDF, filename: nameOf(url) } : null;
    tell(window, 'vantle:pdf-response', { webContentsId: guest.id, navigationId: ++navigationId, document });
  });
}

function nameOf(address: string): string {
  const last = URL.parse(address)?.pathname.split('/').at(-1) ?? '';
  let name = last;
  try {
    name = decodeURIComponent(last);
  } catch {
    /* a lone percent sign: as it is */
  }
  name = name.replaceAll(/[\\/]/g, '_').trim();
  return /\.pdf$/i.test(name) ? name : 'document.pdf';
}
