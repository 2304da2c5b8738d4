/** The files of a folder as pages expect them in a field. In embedded pages, the engine only knows single files (seen in 156). */

/** Preparing thousands of files takes seconds, in which the page must go on. */
const TURN_MS = 20;

type Found = [path: string, file: File];

/** To be called in the page's own world, since others would not see the paths. */
export async function folderFiles(found: Iterable<Found> | AsyncIterable<Found>): Promise<FileList> {
  const folder = new DataTransfer();
  let since = performance.now();
  for await (const [path, file] of found) {
    // Forms send the name that the engine knows.
    const made = new File([file], path, { type: file.type, lastModified: file.lastModified });
    Object.defineProperties(made, { name: { value: file.name }, webkitRelativePath: { value: path } });
    folder.items.add(made);
    if (performance.now() - since < TURN_MS) continue;
    await scheduler.postTask(() => {});
    since = performance.now();
  }
  return folder.files;
}
