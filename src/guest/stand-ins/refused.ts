/**
 * Chromium 156 offers these functions to embedded pages and then refuses each call, or closes the floating window at once, together with
 * the video that the page has moved into it. A page that does not find them takes another way that works: downloads, file fields, the
 * video in its place. We can't provide them from here, because a file's handle has to be the engine's own.
 */
export function hideRefused(): void {
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker', 'documentPictureInPicture'])
    Reflect.deleteProperty(window, name);
  Reflect.deleteProperty(DataTransferItem.prototype, 'getAsFileSystemHandle');
}
