/** The engine's own list of downloads, in a hidden page. It alone can continue a download whose connection was lost. */
import type { Connection, Fields } from './connection.ts';

/**
 * `canGoOn`: whether an interrupted download can be continued, perhaps from its beginning. `hasReceived`: whether anything came since it
 * was continued last.
 */
type Listed = { isWhole: boolean; isInterrupted: boolean; canGoOn: boolean; hasReceived: boolean };

export type DownloadList = {
  /** Null if the list does not have it. `name`: that of its file. */
  look(name: string): Promise<Listed | null>;
  goOn(name: string): Promise<unknown>;
  close(): void;
};

const READ = `(async () => {
  const { PageCallbackRouter, PageHandlerFactory, PageHandlerRemote, State } = await import('chrome://downloads/downloads.mojom-webui.js');
  const page = new PageCallbackRouter(), handler = new PageHandlerRemote(), known = new Map(), before = new Map();
  const note = (one) => {
    const hasReceived = one.percent > (before.get(one.fileName) ?? 0) || known.get(one.fileName)?.hasReceived === true;
    known.set(one.fileName, { ...one, hasReceived });
  };
  page.insertItems.addListener((_, items) => items.forEach(note));
  page.updateItem.addListener((_, one) => note(one));
  PageHandlerFactory.getRemote().createPageHandler(page.$.bindNewPipeAndPassRemote(), handler.$.bindNewPipeAndPassReceiver());
  handler.getDownloads([]);
  globalThis.look = (name) => {
    const { state, resume: canGoOn, hasReceived } = known.get(name) ?? {};
    if (state === undefined) return null;
    return { isWhole: state === State.kComplete, isInterrupted: state === State.kInterrupted, canGoOn, hasReceived };
  };
  globalThis.goOn = (name) => {
    const one = known.get(name);
    before.set(name, one.percent);
    one.hasReceived = false;
    handler.resume(one.id);
  };
})()`;

export async function openDownloadList({
  connection,
  createHidden,
}: {
  connection: Connection;
  createHidden(): Promise<string>;
}): Promise<DownloadList> {
  const targetId = await createHidden();
  const close = () => void connection.send('Target.closeTarget', { targetId }).catch(() => {}); // gone with the engine
  try {
    const { sessionId } = await connection.send('Target.attachToTarget', { targetId, flatten: true });
    const loaded = new Promise<void>((resolve) =>
      connection.listen(sessionId, (method) => method === 'Page.domContentEventFired' && resolve()),
    );
    await connection.send('Page.enable', {}, sessionId);
    await connection.send('Page.navigate', { url: 'chrome://downloads/' }, sessionId);
    await loaded;
    const run = async (expression: string): Promise<Fields[string]> => {
      const given = { expression, awaitPromise: true, returnByValue: true };
      const { result, exceptionDetails } = await connection.send('Runtime.evaluate', given, sessionId);
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value;
    };
    await run(READ);
    return {
      look: (name) => run(`look(${JSON.stringify(name)})`),
      goOn: (name) => run(`goOn(${JSON.stringify(name)})`),
      close,
    };
  } catch (error) {
    close();
    throw error;
  }
}
