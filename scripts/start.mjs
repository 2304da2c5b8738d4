// npm start [-- --headless --capture=FILE --url=ADDRESS …]: installs what is missing, builds what changed, and opens the browser. npm run
// project [-- FOLDER]: the same for the windows in which people build their apps.
import { installChromium, installPackages, main, Missing, runFile } from './setup.mjs';

const isProject = process.argv[2] === '--project';
const args = process.argv.slice(isProject ? 3 : 2);
await main(async () => {
  installPackages();
  installChromium();
  if (
    process.platform === 'linux' &&
    !args.includes('--headless') &&
    !process.env.DISPLAY &&
    !process.env.WAYLAND_DISPLAY
  ) {
    throw new Missing(
      'There is no display to open a window on. Start it from a desktop session, or with "xvfb-run -a npm start".',
    );
  }
  if (args.includes('--dev'))
    return runFile(
      'scripts/dev.ts',
      args.filter((arg) => arg !== '--dev'),
    );
  if (isProject) {
    const code = await runFile('scripts/build.ts', ['--project']);
    return code === 0 ? runFile('src/project/app/main.mjs', args) : code;
  }
  const { needsBuild } = await import('./sources.mjs');
  if (needsBuild()) {
    const code = await runFile('scripts/build.ts');
    if (code !== 0) return code;
  }
  return runFile('src/main/app/main.mjs', args);
});
