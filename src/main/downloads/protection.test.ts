/*
 * Checks the name a download is kept under and the verdict reached from it. The first table feeds
 * raw names to the sanitizer. The second passes names and types to assessDownload, which sanitizes
 * the name itself before it looks at the extension.
 */
import { expect, test } from 'vitest';
import { sanitizeDownloadFilename } from '../base/file-name.ts';
import { assessDownload } from './protection.ts';

// The limit is 240: 236 letters plus `.pdf`, or 78 three-byte characters plus `.pdf`, which make
// 238 bytes where a 79th would make 241.
test.each([
  ['..\\..\\run/notes.txt', 'notes.txt'],
  ['', 'download'],
  ['..', 'download'],
  ['C:\\temp\\', 'download'],
  ['a<b>c:d.txt', 'a_b_c_d.txt'],
  ['bill\u0000\u0085.pdf. . ', 'bill.pdf'],
  ['con.tar.gz', '_con.tar.gz'],
  ['COM1', '_COM1'],
  ['console.txt', 'console.txt'],
  [`${'x'.repeat(300)}.pdf`, `${'x'.repeat(236)}.pdf`],
  [`${'x'.repeat(300)}.${'y'.repeat(25)}`, 'x'.repeat(240)],
  [`${'語'.repeat(200)}.pdf`, `${'語'.repeat(78)}.pdf`], // too many bytes for any disk
])('a download named %j', (given, kept) => {
  expect(sanitizeDownloadFilename(given)).toBe(kept);
});

test.each([
  ['report.tar.gz', '', undefined],
  ['README', '', undefined],
  ['report.pdf.EXE', 'application/pdf', '.exe files'],
  ['photo\u202egpj.exe', '', '.exe files'],
  ['..\\..\\run.bat', '', '.bat files'],
  [`${'x'.repeat(236)}.exe.${'y'.repeat(25)}`, '', '.exe files'], // the extension after truncation
  ['report.pdf', 'Application/X-MSDownload; charset=utf-8', 'application/x-msdownload content'],
])('%j with the type %j', (filename, mimeType, what) => {
  // An undefined `what` stays undefined through the `&&` below, so those rows expect an allowed
  // download.
  const verdict = assessDownload({ filename, mimeType });
  expect(verdict.action === 'block' ? verdict.detail : undefined).toBe(what && `${what} can run code on this device`);
});
