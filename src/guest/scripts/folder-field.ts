/**
 * Gives a field the files of a folder. The engine reads folders only for pages in windows of its own (seen in 156), so it hands over single
 * files. Here they get the paths that pages expect, before the page sees any of them.
 */
import type { PageScripts } from '../../shared/page-scripts.ts';

declare const quibField: HTMLInputElement;

const run: PageScripts['folder-field'] = (paths) => {
  const field = quibField;
  const before = ['webkitdirectory', 'multiple'].map((name) => [name, field.getAttribute(name)] as const);
  field.webkitdirectory = false;
  field.multiple = true;
  const given = new AbortController();
  const take = ({ target, type }: Event) => {
    if (target !== field) return;
    given.abort();
    for (const [name, value] of before) value === null ? field.removeAttribute(name) : field.setAttribute(name, value);
    if (type === 'cancel') return; // the files could not be set
    const data = new DataTransfer();
    for (const [index, file] of [...field.files!].entries()) {
      const path = paths[index]!;
      // Forms send the name that the engine knows.
      const made = new File([file], path, { type: file.type, lastModified: file.lastModified });
      Object.defineProperties(made, { name: { value: file.name }, webkitRelativePath: { value: path } });
      data.items.add(made);
    }
    field.files = data.files;
  };
  const root = field.getRootNode(); // also of fields that are not in the document
  for (const type of ['input', 'cancel']) root.addEventListener(type, take, { capture: true, signal: given.signal });
};
export default run;
