/** A hidden page of our own app, on which the main process uses what only pages have: clipboard, displays, canvas. */
import { isPageGone } from '../errors.ts';
import { BLANK_PAGE } from './app-server.ts';
import { type Connection, ProtocolError } from './connection.ts';

/** Opens the page for the first script, and a new one if the page or the engine is lost. */
export function ownPage(engine: {
  connection: Connection;
  origin: string;
  createHidden(): Promise<string>;
}): (script: string) => Promise<unknown> {
  let opened: { connection: Connection; sessionId: Promise<string> } | null = null;
  return async (script) => {
    for (let isAgain = false; ; isAgain = true) {
      const { connection, origin, createHidden } = engine;
      if (opened?.connection !== connection) opened = { connection, sessionId: open(connection, origin, createHidden) };
      const used = opened;
      try {
        return await evaluate(connection, await used.sessionId, script);
      } catch (error) {
        if (!(error instanceof ProtocolError || isPageGone(error))) throw error; // an error in the script itself
        if (opened === used) opened = null;
        if (isAgain || connection.closed) throw error;
      }
    }
  };
}

async function open(connection: Connection, origin: string, createHidden: () => Promise<string>): Promise<string> {
  // Blank at first: a new page with the app's address would be mistaken for the window being opened.
  const targetId = await createHidden();
  const { sessionId } = await connection.send('Target.attachToTarget', { targetId, flatten: true });
  for (const name of ['window-management', 'clipboard-read', 'clipboard-write']) {
    await connection.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin });
  }
  const loaded = new Promise<void>((resolve) =>
    connection.listen(sessionId, (method) => {
      if (method === 'Page.domContentEventFired') resolve();
      if (method !== 'Inspector.targetCrashed') return;
      connection.forget(sessionId); // the session would no longer answer
      void connection.send('Target.closeTarget', { targetId });
    }),
  );
  await connection.send('Page.enable', {}, sessionId);
  await connection.send('Page.navigate', { url: `${origin}/${BLANK_PAGE}` }, sessionId);
  await loaded;
  await connection.send('Emulation.setFocusEmulationEnabled', { enabled: true }, sessionId); // only focused pages can use the clipboard
  return sessionId;
}

async function evaluate(connection: Connection, sessionId: string, expression: string): Promise<unknown> {
  const { result, exceptionDetails } = await connection.send(
    'Runtime.evaluate',
    { expression, awaitPromise: true, returnByValue: true, userGesture: true },
    sessionId,
  );
  if (exceptionDetails)
    throw new Error(exceptionDetails.exception?.description?.split('\n')[0] ?? exceptionDetails.text);
  return result.value;
}
