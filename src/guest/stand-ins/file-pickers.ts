/**
 * Chromium 156 offers these to embedded pages and then refuses each call. A page that does not find them saves by downloads and
 * opens by file fields, which work. They cannot be answered from here: a file's handle must be the engine's own.
 */
export function hideFilePickers(): void {
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker'])
    Reflect.deleteProperty(window, name);
}
