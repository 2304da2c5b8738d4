/**
 * Gives a field the files of a folder. The engine reads folders only for pages in windows of its own (seen in 156), so it hands over single
 * files, in another field. Here they get the paths that pages expect. The next file that the engine puts into the page's field stands for them.
 */
import type { PageScripts } from '../../shared/page-scripts.ts';

declare const quibField: HTMLInputElement;
declare const quibFiles: HTMLInputElement;
declare const scheduler: { yield(): Promise<void> };

/** Preparing thousands of files takes seconds, in which the page must go on. */
const TURN_MS = 20;

const run: PageScripts['folder-field'] = async (paths) => {
  const field = quibField;
  const folder = new DataTransfer();
  let since = performance.now();
  for (const [index, file] of [...quibFiles.files!].entries()) {
    const path = paths[index]!;
    // Forms send the name that the engine knows.
    const made = new File([file], path, { type: file.type, lastModified: file.lastModified });
    Object.defineProperties(made, { name: { value: file.name }, webkitRelativePath: { value: path } });
    folder.items.add(made);
    if (performance.now() - since < TURN_MS) continue;
    await scheduler.yield();
    since = performance.now();
  }
  const attribute = field.getAttribute('webkitdirectory') ?? '';
  field.removeAttribute('webkitdirectory');
  const given = new AbortController();
  const take = ({ target }: Event) => {
    if (target !== field) return;
    given.abort();
    field.setAttribute('webkitdirectory', attribute);
    field.files = folder.files;
  };
  const root = field.getRootNode(); // also of fields that are not in the document
  for (const type of ['input', 'cancel']) root.addEventListener(type, take, { capture: true, signal: given.signal });
};
export default run;
