/** Which downloaded files are refused since opening them could run something. */
import type { DownloadItem } from '../../platform/index.ts';
import { sanitizeDownloadFilename } from '../base/file-name.ts';

export type Refusal = {
  action: 'block';
  filename: string;
  reason: 'dangerous-extension' | 'dangerous-mime';
  detail: string;
};
export type DownloadVerdict = { action: 'allow'; filename: string } | Refusal;

/**
 * Entries are lower case and have no dot, the form in which the extension is looked up.
 */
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

export function assessDownload({
  filename: name,
  mimeType = '',
}: {
  filename: string;
  mimeType?: string;
}): DownloadVerdict {
  // The checks need the sanitized name, since that is the one handed back. Shortening can bring
  // another extension to the end: 236 letters, `.exe.` and 25 more letters end up as a name in
  // `.exe`.
  const filename = sanitizeDownloadFilename(name);
  // Only the part after the last dot counts, so `report.tar.gz` gives `gz`. A name without a dot
  // gives an empty string, which is not in the set.
  const extension = /\.([^.]*)$/.exec(filename)?.[1]?.toLowerCase() ?? '';
  if (DANGEROUS_EXTENSIONS.has(extension))
    return {
      action: 'block',
      filename,
      reason: 'dangerous-extension',
      detail: `.${extension} files can run code on this device`,
    };
  // Parameters and case are dropped: `Application/X-MSDownload; charset=utf-8` becomes
  // `application/x-msdownload`.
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

/**
 * Cancels the item only on a refusal. The caller gets the verdict either way, with the sanitized
 * name in it.
 */
export function guardDownload(item: DownloadItem): DownloadVerdict {
  const verdict = assessDownload({ filename: item.suggestedName, mimeType: item.mimeType });
  if (verdict.action === 'block') item.cancel();
  return verdict;
}
