/**
 * The program's first file. The others are built into a few plain scripts, which Node loads in a third of the time: the engine
 * starts that much earlier.
 */
import { createRequire, enableCompileCache } from 'node:module';

const require = createRequire(import.meta.url);
enableCompileCache(`${import.meta.dirname}/../../../.cache/code`);
await require('../../../dist/main/app/start.cjs').start();
