/**
 * Prepares a page for printing. Only the engine knows which frames are in other processes and can't be printed (`src/guest/printing.ts`).
 * Those whose content comes from the page around them get a copy. All others belong to other sites, whose content no page may have.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { HOST_WORLD } from '../../shared/host-wire.ts';
import type { Fields } from './connection.ts';
import { type FrameRecord, type Frames, OWN_POLICY, type Place } from './frames.ts';
import type { ScriptText } from './page-scripts.ts';

/** Nobody waits longer for the print dialog. */
const LONGEST_MS = 3000;
/** In bytes, for the pictures of one frame. */
const MOST_FILES = 30_000_000;

/** Has the page load everything that belongs on paper. The engine itself only does this for pages that are not embedded. */
export async function completePage(frames: Frames, scriptText: ScriptText): Promise<void> {
  const loads = printed(frames).map(({ contextId, send }) =>
    send('Runtime.evaluate', { contextId, expression: scriptText('print-ready'), awaitPromise: true }),
  );
  await Promise.race([Promise.allSettled(loads), delay(LONGEST_MS, null, { ref: false })]);
}

/** The documents in the page's own process. */
function printed(frames: Frames): Place[] {
  const places = frames.places();
  const top = places.find(({ frame }) => frame.top);
  return places.filter(({ sessionId }) => sessionId === top?.sessionId);
}

export async function prepareFrames(frames: Frames, scriptText: ScriptText): Promise<void> {
  const places = frames.places();
  const top = places.find(({ frame }) => frame.top);
  if (!top || frames.below.size === 0) return;
  const within = printed(frames);
  const apart = [...frames.below].filter(([, sessionId]) => sessionId !== top.sessionId).map(([frameId]) => frameId);
  const inAll = (expression: string) =>
    Promise.all(within.map(({ contextId, send }) => send('Runtime.evaluate', { contextId, expression })));
  const find = async () => {
    await inAll('for (const copy of globalThis.quibApart?.values() ?? []) copy?.remove(); quibApart = new Map(); 0');
    return Promise.all(apart.map((frameId) => leaveOut(frameId, within, scriptText)));
  };
  const late = delay(LONGEST_MS, null, { ref: false });
  const found = await Promise.race([find(), late]);
  if (!found) return void inAll('quibApart = undefined'); // the page has to guess
  const copies = found.map(async (stranger) => {
    const place = places.find(({ frame }) => frame.id === stranger?.frameId);
    if (!place || !stranger || !isOwn(place.frame, stranger.around)) return;
    await stranger.print(await markupOf(place, scriptText));
  });
  await Promise.race([Promise.allSettled(copies), late]);
}

/** Tells the document around a frame that it can't be printed. Null if the frame is within another one that is left out. */
async function leaveOut(frameId: string, within: Place[], scriptText: ScriptText) {
  for (const { frame, contextId, send } of within) {
    const found = await send('DOM.getFrameOwner', { frameId })
      .then(({ backendNodeId }) => send('DOM.resolveNode', { backendNodeId, executionContextId: contextId }))
      .catch(() => null); // the element is in another document
    if (!found) continue;
    const print = (markup: string | null) =>
      send('Runtime.callFunctionOn', {
        objectId: found.object.objectId,
        functionDeclaration: `function () { globalThis.quibFrame = this; return ${scriptText('print-copy', markup)}; }`,
        awaitPromise: true,
      });
    await print(null);
    await send('Page.createIsolatedWorld', {
      frameId: frame.id,
      worldName: HOST_WORLD,
      contentSecurityPolicy: OWN_POLICY,
    });
    return { frameId, around: frame, print };
  }
  return null;
}

/** Whether the document comes from the one around it, which could have read it anyway. */
const isOwn = ({ url }: FrameRecord, { origin }: FrameRecord): boolean =>
  /^(about:srcdoc|data:)/.test(url) || (origin !== 'null' && URL.parse(url)?.origin === origin);

async function markupOf({ frame, contextId, send }: Place, scriptText: ScriptText): Promise<string> {
  const { frameTree } = await send('Page.getResourceTree');
  const files: Record<string, string> = {};
  let size = 0;
  for (const { url, type, mimeType, contentSize = 0 } of resourcesOf(frameTree, frame.id)) {
    if (!['Image', 'Stylesheet'].includes(type) || (size += contentSize) > MOST_FILES) continue;
    const file = await send('Page.getResourceContent', { frameId: frame.id, url }).catch(() => null); // no longer in memory
    const { content, base64Encoded } = file ?? { content: '' };
    files[url] = `data:${mimeType};base64,${base64Encoded ? content : Buffer.from(content).toString('base64')}`;
  }
  const expression = scriptText('frame-markup', files);
  const { result } = await send('Runtime.evaluate', { contextId, expression, returnByValue: true });
  return String(result.value);
}

function resourcesOf({ frame, resources, childFrames = [] }: Fields, frameId: string): Fields[] {
  return frame.id === frameId ? resources : childFrames.flatMap((child: Fields) => resourcesOf(child, frameId));
}
