/** What a downloaded file may be called, and which ones are refused since opening them could run something. */
import type { DownloadItem } from '../../platform/index.ts';

export type Refusal = {
  action: 'block';
  filename: string;
  reason: 'dangerous-extension' | 'dangerous-mime';
  detail: string;
};
export type DownloadVerdict = { action: 'allow'; filename: string } | Refusal;

const DANGEROUS_EXTENSIONS = new Set(
  (
    'app application bat cmd com cpl desktop dll dmg exe gadget hta inf ins iso jar jse lnk msi msp mst pkg pif ps1 reg scr sh ' +
    'url vb vbe vbs ws wsc wsf wsh'
  ).split(' '),
);
const DANGEROUS_MIME_TYPES = new Set([
  'application/java-archive',
  'application/vnd.microsoft.portable-executable',
  'application/x-apple-diskimage',
  'application/x-bat',
  'application/x-dosexec',
  'application/x-executable',
  'application/x-msdownload',
  'application/x-msdos-program',
  'application/x-msi',
  'application/x-powershell',
  'application/x-sh',
  'application/x-shellscript',
]);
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

export function assessDownload({
  filename: name,
  mimeType = '',
}: {
  filename: string;
  mimeType?: string;
}): DownloadVerdict {
  const filename = sanitizeDownloadFilename(name);
  const extension = /\.([^.]*)$/.exec(filename)?.[1]?.toLowerCase() ?? '';
  if (DANGEROUS_EXTENSIONS.has(extension))
    return {
      action: 'block',
      filename,
      reason: 'dangerous-extension',
      detail: `.${extension} files can run code on this device`,
    };
  const type = mimeType.split(';')[0]!.trim().toLowerCase();
  if (DANGEROUS_MIME_TYPES.has(type))
    return {
      action: 'block',
      filename,
      reason: 'dangerous-mime',
      detail: `${type} content can run code on this device`,
    };
  return { action: 'allow', filename };
}

export function guardDownload(item: DownloadItem): DownloadVerdict {
  const verdict = assessDownload({ filename: item.suggestedName, mimeType: item.mimeType });
  if (verdict.action === 'block') item.cancel();
  return verdict;
}

function shorten(name: string): string {
  if (name.length <= LONGEST && Buffer.byteLength(name) <= LONGEST) return name;
  const dot = name.lastIndexOf('.');
  const extension = dot > 0 && name.length - dot <= LONGEST_EXTENSION ? name.slice(dot) : '';
  const room = LONGEST - Buffer.byteLength(extension);
  const bytes = Buffer.from(name.slice(0, name.length - extension.length)).subarray(0, room);
  return new TextDecoder().decode(bytes, { stream: true }) + extension; // drops a partial character at the cut
}
