// node scripts/run.mjs FILE.ts [ARGUMENTS]: runs a TypeScript file of this project, after installing what is missing.
import { installPackages, main, runFile } from './setup.mjs';

const [file, ...args] = process.argv.slice(2);
await main(() => {
  installPackages();
  return runFile(file, args);
});
