// npm test: installs what is missing, then runs everything that CI runs. Ends with one line: "N passed, N failed". npm test -- FILTER …
// runs only tests whose path contains one of the filters, and skips the check.
import { installChromium, installPackages, installTestPrograms, main, runFile } from './setup.mjs';

await main(async () => {
  installPackages();
  installChromium();
  installTestPrograms();
  return runFile('scripts/test.ts', process.argv.slice(2));
});
