/** The program's first file. It only makes the rest load fast: compiled code is kept between runs. */
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { cachePath } from './paths.ts';

enableCompileCache(join(cachePath(), 'code'));
const { start } = await import('./start.ts');
await start();
