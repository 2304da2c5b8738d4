/** Which pages are PDF files, by what their servers answered. Their windows then offer to save and print them. */
import type { Contents } from '../../platform/index.ts';
import { pdfName } from '../base/file-name.ts';
import type { ShellWindowContext } from '../shell/index.ts';

const PDF = 'application/pdf';
/** URL endings that show how a server generates the file. */
const PROGRAM = /\.(?:aspx?|cgi|do|html?|jsp|php)$/i;

export function followPdfs(context: ShellWindowContext, guest: Contents): void {
  let navigationId = 0;
  const say = (name: string | null) => {
    const document = name === null ? null : { mimeType: PDF, filename: name };
    context.send('vantle:pdf-response', { webContentsId: guest.id, navigationId, document });
  };
  guest.on('committed', ({ url, mimeType, mainFrame, sameDocument }) => {
    if (!mainFrame || sameDocument) return;
    navigationId++;
    say(mimeType === PDF ? nameOf(url) : null);
  });
  guest.on('response', ({ url, fileName }) => {
    if (fileName && url === guest.url) say(pdfName(fileName));
  });
}

function nameOf(address: string): string {
  const last = URL.parse(address)?.pathname.split('/').at(-1) ?? '';
  let name = last;
  try {
    name = decodeURIComponent(last);
  } catch {
    /* the address holds a lone percent sign, so it stays as it is */
  }
  return pdfName(name.replaceAll(/[\\/]/g, '_').replace(PROGRAM, '').trim() || 'document');
}
