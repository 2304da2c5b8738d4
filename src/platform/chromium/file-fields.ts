/**
 * File fields of visited pages. The engine opens its own dialog where the last file was chosen, whoever chose it: an account would see another
 * one's folder, or that of a private window. So only the first account gets that dialog, and all others get ours. Without a file dialog of the
 * desktop, the first account gets ours as well: the engine's replacement cancels when someone double-clicks a file (seen in 156).
 */
import { relative } from 'node:path';
import type { Window } from '../window.ts';
import type { Fields, Send } from './connection.ts';
import type { Page } from './page.ts';
import type { ScriptText } from './page-scripts.ts';

/** `from`: where the paths start that the page sees if it gets a whole folder. */
type ChosenFiles = { paths: string[]; from: string };
/** Resolves to null if the user cancels. */
export type ChooseFiles = (request: {
  kind: 'file' | 'files' | 'folder';
  filters: { name: string; extensions: string[] }[];
  parent: Window | null;
  signal: AbortSignal;
}) => Promise<ChosenFiles | null>;

type Command = { method: string; params: Fields };
/** The engine then reports file fields that were clicked, instead of opening a dialog. */
const HOLD: Command = { method: 'Page.setInterceptFileChooserDialog', params: { enabled: true } };

const ANY = { name: 'All files', extensions: ['*'] };
/** Pages can ask for all types of a group at once. */
const GROUPS: Record<string, string[]> = {
  image: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'avif', 'svg', 'bmp', 'heic', 'tif', 'tiff'],
  // Pages save what they record as "webm", with and without pictures.
  audio: ['mp3', 'm4a', 'aac', 'ogg', 'oga', 'opus', 'webm', 'weba', 'wav', 'aiff', 'flac', 'mid'],
  video: ['mp4', 'm4v', 'webm', 'mkv', 'mov', 'avi', 'ogv'],
};

export class FileFields {
  readonly #choose: ChooseFiles;
  readonly #hasDesktopDialog: () => boolean;
  readonly #scriptText: ScriptText;
  /** Pages with an open dialog. Many people click twice. */
  readonly #waiting = new WeakSet<Page>();

  constructor(choose: ChooseFiles, hasDesktopDialog: () => boolean, scriptText: ScriptText) {
    this.#choose = choose;
    this.#hasDesktopDialog = hasDesktopDialog;
    this.#scriptText = scriptText;
  }

  /** Sent to each page and frame of the partition. */
  commandFor(partition: string): Command | null {
    return partition === '' && this.#hasDesktopDialog() ? null : HOLD;
  }

  /** The user has clicked a file field. */
  async clicked(page: Page, send: Send, field: Fields): Promise<void> {
    if (this.#waiting.has(page)) return;
    this.#waiting.add(page);
    try {
      await this.#fill(page, send, field);
    } finally {
      this.#waiting.delete(page);
    }
  }

  async #fill(page: Page, send: Send, { frameId, mode, backendNodeId }: Fields): Promise<void> {
    page.watchSent(); // many pages send a file as soon as they have it
    const left = new AbortController();
    page.onceLeft(() => left.abort());
    const executionContextId = page.ourWorldIn(frameId)?.contextId;
    const { object } = await send('DOM.resolveNode', { backendNodeId, executionContextId });
    const { objectId } = object; // keeps the field, even if the page has only created it to open the dialog
    // Each gesture lets the page open the next dialog: it could do so forever, and nobody would get back to the window.
    const inField = async (functionDeclaration: string, { gesture = false } = {}) => {
      const call = { objectId, functionDeclaration, returnByValue: true, userGesture: gesture };
      return (await send('Runtime.callFunctionOn', call)).result.value;
    };
    if (!this.commandFor(page.session.partition)) {
      // The page is older than our knowledge of the desktop.
      page.sendToFrames(HOLD.method, { enabled: false });
      return inField('function () { this.showPicker(); }', { gesture: true });
    }
    const { accept, isFolder } = await inField(
      'function () { return { accept: this.accept, isFolder: this.webkitdirectory }; }',
    );
    const chosen = await this.#choose({
      kind: isFolder ? 'folder' : mode === 'selectSingle' ? 'file' : 'files',
      filters: isFolder ? [] : filtersFor(accept),
      parent: page.window,
      signal: left.signal,
    });
    if (left.signal.aborted) return;
    if (!chosen?.paths.length)
      return inField("function () { this.dispatchEvent(new Event('cancel', { bubbles: true })); }");
    if (isFolder) await this.#giveFolder(send, backendNodeId, chosen);
    await send('DOM.setFileInputFiles', { objectId, files: isFolder ? chosen.paths.slice(0, 1) : chosen.paths });
  }

  async #giveFolder(send: Send, backendNodeId: number, { paths, from }: ChosenFiles): Promise<void> {
    const { object: field } = await send('DOM.resolveNode', { backendNodeId }); // in the page's own world
    const { result: files } = await send('Runtime.callFunctionOn', {
      objectId: field.objectId,
      functionDeclaration:
        "function () { return Object.assign(document.createElement('input'), { type: 'file', multiple: true }); }",
    });
    await send('DOM.setFileInputFiles', { objectId: files.objectId, files: paths });
    const script = this.#scriptText(
      'folder-field',
      paths.map((path) => relative(from, path)),
    );
    await send('Runtime.callFunctionOn', {
      objectId: field.objectId,
      arguments: [{ objectId: files.objectId }],
      functionDeclaration: `function (quibFiles) { const quibField = this; return ${script}; }`,
      awaitPromise: true,
    });
  }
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
