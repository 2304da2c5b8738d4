/** A folder that is dropped on a field for folders. The engine fills such a field only in pages with a window of their own (seen in 156). */
import { folderFiles } from '../folder-files.ts';

export function takeDroppedFolders(): void {
  addEventListener('drop', (event) => {
    const [field] = event.composedPath();
    if (event.defaultPrevented || !(field instanceof HTMLInputElement) || !field.webkitdirectory) return;
    const folder = event.dataTransfer?.items[0]?.webkitGetAsEntry();
    if (!folder?.isDirectory) return;
    event.preventDefault();
    void folderFiles(filesIn(folder as FileSystemDirectoryEntry)).then((files) => {
      field.files = files;
      for (const type of ['input', 'change'])
        field.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }));
    });
  });
}

async function* filesIn(folder: FileSystemDirectoryEntry): AsyncGenerator<[path: string, file: File]> {
  const reader = folder.createReader();
  const next = () => new Promise<FileSystemEntry[]>((resolve) => reader.readEntries(resolve, () => resolve([])));
  // Each answer holds a part of the entries, and the last one holds none.
  for (let entries = await next(); entries.length > 0; entries = await next())
    for (const entry of entries) {
      if (entry.isDirectory) yield* filesIn(entry as FileSystemDirectoryEntry);
      else {
        const file = await new Promise<File | null>((resolve) =>
          (entry as FileSystemFileEntry).file(resolve, () => resolve(null)),
        );
        if (file) yield [entry.fullPath.slice(1), file]; // otherwise, it was deleted just now
      }
    }
}
