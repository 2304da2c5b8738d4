/**
 * File fields of visited pages. The engine opens its own dialog where the last file was chosen, whoever chose it: an account would see another
 * one's folder, or that of a private window. So only the first account gets that dialog, and all others get ours.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Window } from '../window.ts';
import type { Fields, Send } from './connection.ts';
import type { Page } from './page.ts';

/** Resolves to null if the user cancels. */
export type ChooseFiles = (request: {
  isOne: boolean;
  title: string;
  filters: { name: string; extensions: string[] }[];
  parent: Window | null;
  signal: AbortSignal;
}) => Promise<string[] | null>;

/** Sent to each page and frame: the engine then reports file fields that were clicked, instead of opening a dialog. */
export const HOLD_FILE_FIELDS = { method: 'Page.setInterceptFileChooserDialog', params: { enabled: true } };

/** How long the engine's dialog takes to open. If it takes longer, the field is reported again. */
const OPENED_MS = 500;
const ANY = { name: 'All files', extensions: ['*'] };
/** Pages can ask for all types of a group at once. */
const GROUPS: Record<string, string[]> = {
  image: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'avif', 'svg', 'bmp', 'heic', 'tif', 'tiff'],
  audio: ['mp3', 'm4a', 'aac', 'ogg', 'opus', 'wav', 'flac'],
  video: ['mp4', 'm4v', 'webm', 'mkv', 'mov', 'avi', 'ogv'],
};

/** The user has clicked a file field. */
export async function fillFileField(
  page: Page,
  send: Send,
  { frameId, mode, backendNodeId }: Fields,
  choose: ChooseFiles,
): Promise<void> {
  const left = new AbortController();
  page.onceLeft(() => left.abort());
  const executionContextId = page.ourWorldIn(frameId)?.contextId;
  const { object } = await send('DOM.resolveNode', { backendNodeId, executionContextId });
  const inField = async (functionDeclaration: string) => {
    const call = { objectId: object.objectId, functionDeclaration, returnByValue: true, userGesture: true };
    return (await send('Runtime.callFunctionOn', call)).result.value;
  };
  const { accept, isFolder } = await inField(
    'function () { return { accept: this.accept, isFolder: this.webkitdirectory }; }',
  );
  if (isFolder) {
    // An embedded page can only get a folder from the engine's own dialog (seen in 156).
    const { method, params } = HOLD_FILE_FIELDS;
    page.sendToFrames(method, { enabled: false });
    await inField('function () { this.showPicker(); }');
    await delay(OPENED_MS);
    return page.sendToFrames(method, params);
  }
  const isOne = mode === 'selectSingle';
  const paths = await choose({
    isOne,
    title: isOne ? 'Choose a file' : 'Choose files',
    filters: filtersFor(accept),
    parent: page.window,
    signal: left.signal,
  });
  if (left.signal.aborted) return;
  if (paths) await send('DOM.setFileInputFiles', { backendNodeId, files: paths });
  else await inField("function () { this.dispatchEvent(new Event('cancel', { bubbles: true })); }");
}

/** `accept`: the types that the field names, such as ".pdf, image/*". If there is one we don't know, all files are shown. */
export function filtersFor(accept: string): { name: string; extensions: string[] }[] {
  const types = accept
    .toLowerCase()
    .split(',')
    .flatMap((type) => type.trim() || []);
  const extensions = types.map((type) => {
    const [group = '', subtype = ''] = type.split('/');
    return type.startsWith('.') ? [type.slice(1)] : subtype === '*' ? GROUPS[group] : KNOWN[type];
  });
  const isKnown = types.length > 0 && extensions.every((some) => some !== undefined);
  return isKnown ? [{ name: 'Suitable files', extensions: [...new Set(extensions.flat())] }, ANY] : [ANY];
}

const KNOWN: Record<string, string[]> = {
  'application/pdf': ['pdf'],
  'application/zip': ['zip'],
  'application/json': ['json'],
  'image/jpeg': ['jpg', 'jpeg'],
  'image/png': ['png'],
  'image/gif': ['gif'],
  'image/webp': ['webp'],
  'image/svg+xml': ['svg'],
  'text/csv': ['csv'],
  'text/plain': ['txt', 'text', 'md', 'csv', 'log'],
};
