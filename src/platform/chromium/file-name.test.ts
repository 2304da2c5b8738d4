/*
 * Checks the name read from a range of content-disposition headers, with undefined expected when a
 * header names no file.
 */
import { expect, test } from 'vitest';
import { fileNameIn } from './file-name.ts';

// An unknown charset makes TextDecoder throw, so the "no-such" row falls back to the plain
// filename, although it comes second.
test.each([
  ['inline; filename="plan.pdf"', 'plan.pdf'],
  ['inline;FileName=plan.pdf ; size=3', 'plan.pdf'],
  ['inline; filename="old.pdf"; filename*=UTF-8\'de\'%C3%9Cbersicht%20%E2%82%AC.pdf', 'Übersicht €.pdf'],
  ["inline; filename*=ISO-8859-1''caf%E9.pdf", 'café.pdf'],
  ['inline; filename*=no-such\'\'x.pdf; filename="kept.pdf"', 'kept.pdf'],
  ['inline; filename="say \\"hi\\"; filename*=utf-8\'\'other.pdf"', 'say "hi"; filename*=utf-8\'\'other.pdf'],
  [`inline; filename="${Buffer.from('Grüße.pdf').toString('latin1')}"`, 'Grüße.pdf'], // as sent by many servers
  ['inline; filename="100%.pdf"', '100%.pdf'],
  ['inline', undefined],
])('%s gives the name %s', (disposition, name) => {
  expect(fileNameIn(disposition)).toBe(name);
});
