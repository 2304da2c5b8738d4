// The program's entry point; everything else is bundled into one script, which Node loads faster.
import { createRequire, enableCompileCache } from 'node:module';

const require = createRequire(import.meta.url);
enableCompileCache(`${import.meta.dirname}/../../../.cache/code`);
await require('../../../dist/project/app/start.cjs').start();
