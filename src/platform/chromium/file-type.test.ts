/*
 * Checks the type found for pairs of file name and first bytes, some of which contradict each
 * other.
 */
import { expect, test } from 'vitest';
import { typeOf } from './file-type.ts';

// "MZ,Main Zone" contains no null character, so the name decides.
test.each([
  ['notes.txt', '#!/bin/sh\n', 'text/plain'],
  ['setup', '#!/usr/bin/env -S bash -e\n', 'application/x-shellscript'],
  ['tool.py', '#!/usr/bin/env python3\n# like sh', ''],
  ['paper.pdf', '\x7fELF\x02', 'application/x-executable'],
  ['paper.pdf', 'MZ\x90\0\x03', 'application/vnd.microsoft.portable-executable'],
  ['names.csv', 'MZ,Main Zone\n', 'text/csv'],
])('%s that begins with %j', (name, start, type) => {
  expect(typeOf(name, start)).toBe(type);
});
