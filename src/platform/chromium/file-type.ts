/** The type of a downloaded file. The engine tells nobody what the server said, so its name and its first bytes tell it. */
import { closeSync, openSync, readSync } from 'node:fs';
import { parse } from 'node:path';

const TYPES: Record<string, string> = {
  '.pdf': 'application/pdf',
  '.txt': 'text/plain',
  '.html': 'text/html',
  '.csv': 'text/csv',
  '.json': 'application/json',
  '.xml': 'text/xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.zip': 'application/zip',
  '.gz': 'application/gzip',
  '.tar': 'application/x-tar',
};
const SHELL = /^#!.*\b(ba|c|da|fi|k|tc|z)?sh\b/;

/** Programs are recognized under any name, scripts only if the name has no known type. */
export function typeOf(name: string, start = ''): string {
  if (start.startsWith('\x7fELF')) return 'application/x-executable';
  if (start.startsWith('MZ') && start.slice(0, 64).includes('\0'))
    return 'application/vnd.microsoft.portable-executable';
  const named = TYPES[parse(name).ext.toLowerCase()] ?? '';
  return !named && SHELL.test(start) ? 'application/x-shellscript' : named;
}

/** The first bytes of the file as text; empty while the file has none. */
export function startOf(...places: string[]): string {
  for (const place of places) {
    try {
      const file = openSync(place, 'r');
      try {
        const start = Buffer.alloc(128);
        return start.toString('latin1', 0, readSync(file, start));
      } finally {
        closeSync(file);
      }
    } catch {
      /* it lies at the other place, or was refused */
    }
  }
  return '';
}
