/**
 * The engine shows a PDF file with a page of its own in a frame. Only that page knows what the user has written into the file, and it does
 * not follow our zoom. Its parts have these names in 156; if that changes, files count as unchanged, keep their size, and are not
 * searched.
 */
import { homedir } from 'node:os';
import { type LinkKeys, PDF_IS_CHANGED, PDF_LINK, PDF_VIEWER } from '../../shared/page-questions.ts';
import { OWN_WORLD } from '../contents.ts';
import type { Sender } from '../channels.ts';
import type { PageChannels } from './channels.ts';
import type { Send } from './connection.ts';
import type { Page } from './page.ts';

export function answerAboutPdfs(channels: PageChannels): void {
  channels.handle(PDF_IS_CHANGED, 'guest', ({ contents }) => isChanged(contents as Page));
  const isViewer = ({ frame }: Sender) => frame.origin === PDF_VIEWER;
  channels.listen(PDF_LINK, { pages: isViewer, pressed: true }, ({ contents }, url, keys, wasWriting) =>
    followLink(contents as Page, String(url), keys as LinkKeys, wasWriting === true),
  );
}

async function followLink(page: Page, url: string, keys: LinkKeys, wasWriting: boolean): Promise<void> {
  if (wasWriting) await page.reportField().catch(() => {}); // the page is gone
  const leaves = !keys.ctrlKey && !keys.shiftKey && /^https?:/i.test(url);
  const asks = leaves && (await isChanged(page));
  if (page.destroyed) return;
  page.told('input', { type: 'mouseDown', on: 'link', url }); // our scripts only saw a click somewhere in the file
  page.inTurn(() => {
    page.call('follow-link', [url, keys, asks], { world: OWN_WORLD, gesture: true }).catch(() => {}); // the page is gone
  });
}

const isChanged = (page: Page): Promise<boolean> =>
  page.inChangedPdf("isTyping || !dataset.saved || dataset.saved !== (await copy().then(markOf, () => ''))");

/**
 * The viewer's own button has saved the file with the user's changes, unless they closed the dialog that asked for a name. Resolves to where
 * it is, or null if that is unknown.
 */
export async function noteSavedPdf(page: Page): Promise<string | null> {
  const isSaved = await page.inChangedPdf(
    '!viewer.hasUnsavedEdits_ && Boolean(dataset.saved = await markOf(await copy()))',
  );
  const place = isSaved && (await page.askPdf<string>(TAKE_PLACE));
  return place ? place.replace(/^~(?=[/])/, homedir()) : null;
}

const TAKE_PLACE = `(({ dataset }) => {
    const { place } = dataset;
    delete dataset.place; // the page may show several files
    return place;
  })(document.documentElement)`;

const VIEWER = `(location.protocol === 'chrome-extension:' && document.querySelector('pdf-viewer'))`;

/** Enlarges an open file by this factor, from whatever size it has. */
export function enlargePdf(frames: Send[], factor: number): void {
  const expression = `${VIEWER} && ${VIEWER}.viewport.setZoom(${VIEWER}.viewport.getZoom() * ${factor})`;
  for (const send of frames) send('Runtime.evaluate', { expression }).catch(() => {}); // the frame is gone
}

/** Makes the viewer remember where the user lets its own button save the file. The engine counts that as no download. */
export function followSavedPdf(frames: Send[]): void {
  const expression = `if (${VIEWER}) {
    const { fileSystem } = chrome;
    const choose = fileSystem.chooseEntry;
    fileSystem.chooseEntry = (options, done) =>
      choose(options, (entry) => {
        done(entry); // first, since the file must be saved whatever comes of the rest
        fileSystem.getDisplayPath(entry, (place) => (document.documentElement.dataset.place = place));
      });
  }`;
  for (const send of frames) send('Runtime.evaluate', { expression }).catch(() => {}); // the frame is gone
}

/** Saves the open file with the user's changes. False if there are none. */
export const saveChangedPdf = (page: Page, name: string): Promise<boolean> =>
  page.inChangedPdf(saving(JSON.stringify(name)));

const saving = (name: string) => `copy().then(async (file) => {
      const href = URL.createObjectURL(new Blob([file], { type: 'application/pdf' }));
      Object.assign(document.createElement('a'), { href, download: ${name} }).click();
      dataset.saved = await markOf(file);
      return true;
    })`;

/** The addresses of attachments often have no file name. The title is the name that the server gives, or one within the file. */
const NAME =
  "[viewer.fileName_, viewer.title_].find((name) => /[.]pdf$/i.test(name)) ?? `${viewer.title_ || 'document'}.pdf`";

/** Saves the file that a page shows in a frame, such as an attachment: the one with the keyboard if there are several. */
export async function saveFramedPdf(frames: Send[], begins: () => void): Promise<void> {
  const look = (send: Send) =>
    send('Runtime.evaluate', { expression: `${VIEWER} && (document.hasFocus() ? 'used' : 'open')` }).then(
      ({ result }) => ({ send, state: result.value }),
      () => ({ send, state: null }), // the frame is gone
    );
  const open = (await Promise.all(frames.map(look))).filter(({ state }) => state);
  const wanted = open.find(({ state }) => state === 'used') ?? (open.length === 1 ? open[0] : null);
  if (!wanted) return;
  begins();
  if (await inChangedPdf([wanted.send], saving(NAME))) return;
  await wanted.send('Runtime.evaluate', { expression: `void ${VIEWER}.save_('ORIGINAL')`, userGesture: true });
}

/** `markOf` changes only if the user writes more, although the engine gives each copy of the file an ID of its own. */
const COPIES = `
    const copy = async () =>
      (await viewer.currentController.save(viewer.hasCommittedInk2Edits_ ? 'ANNOTATION' : 'EDITED')).dataToSave;
    const markOf = async (file) => {
      const text = new TextDecoder('latin1').decode(file).replace(/\\/ID ?\\[ ?<\\w+> ?<\\w+> ?\\]/g, '');
      return new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))).toHex();
    };`;

/** Whether the keyboard, which is on its way to an open file, arrives in a text field there. */
export const isBackInField = (frames: Send[]): Promise<boolean> =>
  isTrueInOne(
    frames,
    `(async () => {
    const viewer = ${VIEWER};
    if (!viewer) return false;
    for (let left = 20; left > 0 && !document.hasFocus(); left--) await new Promise((resolve) => setTimeout(resolve, 20));
    await viewer.currentController.getSelectedText(); // answered after everything that the file has reported so far
    return document.hasFocus() && viewer.formFieldFocus_ === 'text';
  })()`,
  );

/** Evaluates the expression in the viewer among these frames. False if there is none, or the file has not been changed. */
export const inChangedPdf = (frames: Send[], expression: string): Promise<boolean> =>
  isTrueInOne(
    frames,
    `(async () => {
    const viewer = ${VIEWER};
    if (!viewer) return false;
    const { dataset } = document.documentElement;${COPIES}
    await viewer.currentController.getSelectedText(); // answered after everything that the file has reported so far
    const isTyping = viewer.formFieldFocus_ === 'text'; // a field reports its text only once it has lost the focus
    return (isTyping || viewer.hasCommittedEdits_()) && (${expression});
  })()`,
  );

const isTrueInOne = async (frames: Send[], expression: string): Promise<boolean> =>
  (await evaluateIn(frames, expression)).includes(true);

/** What the viewer answers about the open file. Null if there is none yet, or the file is still loading. */
export const askPdf = <Answer>(frames: Send[], expression: string): Promise<Answer | null> =>
  answerOfOne(
    frames,
    `(async () => {
    const viewer = ${VIEWER};
    return viewer && viewer.loadProgress_ === 100 ? (${expression}) : null;
  })()`,
  );

/**
 * The text of the open file. Null if it is still loading, or the user is drawing in it. The engine only tells what is selected, so the
 * user's selection is lost, as with its own search. Nothing is selected after the mode for presentations, and nothing is drawn in between,
 * because the file's element gets all these messages at once. The viewer's own page can only send them one by one.
 */
export const readPdf = async (frames: Send[]): Promise<string | null> =>
  (await askPdf(frames, "viewer.annotationMode_ === 'off' || null")) ? answerOfOne<string>(frames, READING) : null;

const READING = `(() => {
    const file = document.querySelector('embed[type="application/x-google-chrome-pdf"]');
    return file && new Promise((resolve) => {
      const messageId = 'text';
      const hear = (event) => {
        if (event.data.messageId !== messageId) return;
        event.stopImmediatePropagation(); // the viewer has not asked
        file.removeEventListener('message', hear, true);
        resolve(event.data.selectedText);
      };
      file.addEventListener('message', hear, true);
      file.postMessage({ type: 'selectAll' });
      file.postMessage({ type: 'getSelectedText', messageId });
      for (const enablePresentationMode of [true, false]) file.postMessage({ type: 'setPresentationMode', enablePresentationMode });
    });
  })()`;

/**
 * The address of the link that the user has just right-clicked, or "". The engine tells it only when the link is followed, so `click` does that
 * with the middle button, and the viewer keeps the address instead (pdf-links.ts). With something selected, a field in use, or a pen in hand,
 * such a click would do more than that, so there is no answer.
 */
export async function linkInPdf(frames: Send[], click: () => Promise<void>): Promise<string> {
  const ask = (expression: string) =>
    evaluateIn(
      frames,
      `(async () => {
    const viewer = ${VIEWER};
    if (!viewer) return null;
    const { dataset } = document.documentElement;
    const isSelected = async () => Boolean((await viewer.currentController.getSelectedText()).selectedText);
    ${expression}
  })()`,
    );
  // The page may show several files, and any of them may be the one below the mouse.
  const areFree = await ask(`dataset.link = '';
    const isInUse = viewer.loadProgress_ < 100 || viewer.annotationMode_ !== 'off' || viewer.formFieldFocus_ === 'text';
    return !isInUse && !(await isSelected());`);
  const isFree = !areFree.includes(false);
  if (isFree) await click().catch(() => {}); // the page is gone
  const links = await ask(`if (${isFree}) await isSelected(); // answered after the click
    const { link } = dataset;
    delete dataset.link;
    return link;`);
  return String(links.find((link) => link) ?? '');
}

async function answerOfOne<Answer>(frames: Send[], expression: string): Promise<Answer | null> {
  const answers = await evaluateIn(frames, expression);
  return (answers.find((answer) => answer != null) as Answer | undefined) ?? null;
}

const evaluateIn = (frames: Send[], expression: string): Promise<unknown[]> =>
  Promise.all(
    frames.map((send) =>
      send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true }).then(
        ({ result, exceptionDetails }) => (exceptionDetails ? null : result.value),
        () => null, // the frame is gone
      ),
    ),
  );
