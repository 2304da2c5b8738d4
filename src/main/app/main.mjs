/**
 * The program's first file, in plain JavaScript: with the compiled code of the last run at hand, the part of Node that reads
 * TypeScript is not even loaded. That halves the time until the engine starts.
 */
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

enableCompileCache(join(import.meta.dirname, '../../../.cache/code'));
const { start } = await import('./start.ts');
await start();
