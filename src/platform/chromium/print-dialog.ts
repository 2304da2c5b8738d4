/**
 * The engine's print dialog. To save a PDF, it would open a file dialog where the last one was saved, whoever saved it: an account would see
 * another one's folder, or that of a private window. So the user chooses the place in the file dialog of the page's own window.
 */
import type { SavePdf } from '../desktop.ts';
import type { Window } from '../window.ts';
import type { Connection, Send } from './connection.ts';

export const PRINT_DIALOG = 'chrome://print/';

/** Never resolves, so it ends with the dialog. If an engine has none of these names, its own file dialog opens. Seen in 156. */
const HOLD = `(async () => {
  if (document.readyState === 'loading') await new Promise((done) => addEventListener('DOMContentLoaded', done));
  const { NativeLayerImpl, PrinterType } = await import('${PRINT_DIALOG}print_preview.js');
  const layer = NativeLayerImpl.getInstance();
  const print = layer.doPrint.bind(layer);
  layer.doPrint = (ticket) =>
    JSON.parse(ticket).printerType === PrinterType.PDF_PRINTER
      ? new Promise((resolve, reject) => {
          globalThis.quibSaved = (isSaved) => (isSaved ? resolve() : reject());
          quibSave(document.title);
        })
      : print(ticket);
  return (globalThis.quibHeld = new Promise(() => {})); // nobody else keeps it
})()`;

/**
 * The page's address at the foot of the paper is the engine's, and the one that it has for a local file means nothing to anyone. So headers
 * and footers start switched off there. This is not kept for other pages, and the user can switch them on.
 */
const WITHOUT_FOOTER = `(async () => {
  const { NativeLayerImpl, getInstance: model } = await import('${PRINT_DIALOG}print_preview.js');
  const switchOff = () => model().setSetting('headerFooter', false, true);
  const layer = NativeLayerImpl.getInstance();
  const preview = layer.getPreview.bind(layer);
  layer.getPreview = (ticket) => {
    layer.getPreview = preview;
    switchOff(); // by now, the dialog has read what was set last time
    return preview(JSON.stringify({ ...JSON.parse(ticket), headerFooterEnabled: false }));
  };
  switchOff(); // if there is a preview already
})()`;

/** The preview's document has the complete file next to the single pages. */
const READ = `fetch(location.href.replace(/[^/]+(?=\\/print\\.pdf)/, '-1'))
  .then((answer) => answer.arrayBuffer())
  .then((content) => new Uint8Array(content).toBase64())`;

export async function servePrintDialog(
  connection: Connection,
  targetId: string,
  parent: Window | null,
  save: SavePdf,
  isFile = false,
): Promise<void> {
  const attach = async (target: string): Promise<[Send, string]> => {
    const { sessionId } = await connection.send('Target.attachToTarget', { targetId: target, flatten: true });
    return [(method, params) => connection.send(method, params, sessionId), sessionId];
  };
  const content = async () => {
    const { targetInfos } = await connection.send('Target.getTargets');
    const preview = targetInfos.find(({ parentId }: { parentId?: string }) => parentId === targetId);
    const [send, sessionId] = await attach(preview.targetId);
    try {
      const { result } = await send('Runtime.evaluate', { expression: READ, awaitPromise: true, returnByValue: true });
      return Buffer.from(result.value, 'base64');
    } finally {
      void connection.send('Target.detachFromTarget', { sessionId });
    }
  };
  const closed = new AbortController();
  const [send, sessionId] = await attach(targetId);
  connection.listen(sessionId, async (method, { payload: title }) => {
    if (method !== 'Runtime.bindingCalled') return;
    const isSaved = await save({ title, parent, signal: closed.signal, content }).catch((error) => {
      console.warn('[printing]', error);
      return false;
    });
    void send('Runtime.evaluate', { expression: `quibSaved(${isSaved})` });
  });
  await send('Runtime.addBinding', { name: 'quibSave' });
  if (isFile) void send('Runtime.evaluate', { expression: WITHOUT_FOOTER }).catch(() => {}); // closed right away
  await send('Runtime.evaluate', { expression: HOLD, awaitPromise: true }).catch(() => closed.abort());
}
