/** Makes the engine from a hundred thousand rules. That takes seconds, so it happens in a thread. */
import { serialize } from 'node:v8';
import { readRules } from './rules.ts';

export const run = (texts: string[]): Uint8Array => serialize(readRules(texts));
