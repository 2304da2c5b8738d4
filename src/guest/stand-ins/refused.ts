/**
 * Chromium 156 offers these to embedded pages and then refuses each call, or closes the floating window at once, with the film that
 * the page has moved into it. A page that does not find them takes another way, which works: downloads, file fields, the film in
 * its place. They cannot be answered from here: a file's handle must be the engine's own.
 */
export function hideRefused(): void {
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker', 'documentPictureInPicture'])
    Reflect.deleteProperty(window, name);
  Reflect.deleteProperty(DataTransferItem.prototype, 'getAsFileSystemHandle');
}
