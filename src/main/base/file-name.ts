/** What a file may be called that gets its name from a site. */

/** Characters that change the text direction and can make the end of a name look like its middle. */
const BIDI_CONTROLS = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/gu;
const RESERVED_FILENAME_CHARS = /[<>:"|?*]/g;
const WINDOWS_DEVICE_NAME = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

/**
 * The maximum length of a name, in characters and in bytes, which most disks count. Disks allow a little more, which leaves room for a
 * number at the end.
 */
const LONGEST = 240;
const LONGEST_EXTENSION = 20;

export function sanitizeDownloadFilename(name: string): string {
  const shown = name
    .toWellFormed()
    .replace(/^.*[/\\]/s, '')
    .replace(/\p{Cc}/gu, '')
    .replace(BIDI_CONTROLS, '')
    .replace(RESERVED_FILENAME_CHARS, '_')
    .trim()
    .replace(/[. ]+$/, '');
  const file = shown || 'download';
  return shorten(WINDOWS_DEVICE_NAME.test(file) ? `_${file}` : file);
}

/** Any text as the name of a PDF file. */
export const pdfName = (name: string): string =>
  sanitizeDownloadFilename(/\.pdf\s*$/i.test(name) ? name : `${name}.pdf`);

function shorten(name: string): string {
  if (name.length <= LONGEST && Buffer.byteLength(name) <= LONGEST) return name;
  const dot = name.lastIndexOf('.');
  const extension = dot > 0 && name.length - dot <= LONGEST_EXTENSION ? name.slice(dot) : '';
  const room = LONGEST - Buffer.byteLength(extension);
  const bytes = Buffer.from(name.slice(0, name.length - extension.length)).subarray(0, room);
  return new TextDecoder().decode(bytes, { stream: true }) + extension; // drops a partial character at the cut
}
