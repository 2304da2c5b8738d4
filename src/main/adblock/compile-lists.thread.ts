/** Making the engine of a hundred thousand rules takes seconds. */
import { serialize } from 'node:v8';
import { readRules } from './rules.ts';

export const run = (texts: string[]): Uint8Array => serialize(readRules(texts));
