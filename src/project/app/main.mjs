// The program's first file; the others are built into one script, which Node loads sooner.
import { createRequire, enableCompileCache } from 'node:module';

const require = createRequire(import.meta.url);
enableCompileCache(`${import.meta.dirname}/../../../.cache/code`);
await require('../../../dist/project/app/start.cjs').start();
