/**
 * Gives a field the files of a folder, which the engine has put into another field. The next file that it puts into this one stands for them, so
 * that the page hears of them as usual.
 */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { folderFiles } from '../folder-files.ts';

declare const quibField: HTMLInputElement;
declare const quibFiles: HTMLInputElement;

const run: PageScripts['folder-field'] = async (paths) => {
  const field = quibField;
  const files = await folderFiles([...quibFiles.files!].map((file, index) => [paths[index]!, file]));
  const attribute = field.getAttribute('webkitdirectory') ?? '';
  field.removeAttribute('webkitdirectory');
  const given = new AbortController();
  const take = ({ target }: Event) => {
    if (target !== field) return;
    given.abort();
    field.setAttribute('webkitdirectory', attribute);
    field.files = files;
  };
  const root = field.getRootNode(); // also of fields that are not in the document
  for (const type of ['input', 'cancel']) root.addEventListener(type, take, { capture: true, signal: given.signal });
};
export default run;
