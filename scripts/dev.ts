/** npm run dev: opens the browser, and on each change of the chrome page's sources builds them and loads its windows again. */
import { watch } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { userDataPath } from '../src/main/base/paths.ts';
import { buildAll } from './build.ts';
import { root, runFile } from './setup.mjs';

const SETTLE_MS = 80; // editors write several files at once
/** A window objects to being reloaded, because only the main process should do that. */
const AGREE = "addEventListener('beforeunload', (event) => event.stopImmediatePropagation(), true)";

let timer: NodeJS.Timeout | undefined;
let building = Promise.resolve();

await buildAll({ development: true });
for (const folder of ['src/chrome', 'src/shared', 'src/guest']) {
  watch(join(root, folder), { recursive: true }, () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      building = building.then(update);
    }, SETTLE_MS);
  });
}
process.exit(await runFile('src/main/app/main.mjs', process.argv.slice(2), { QUIB_REMOTE_CONTROL: '1' }));

async function update(): Promise<void> {
  const started = Date.now();
  try {
    await buildAll({ development: true, pagesOnly: true }); // the main process is running, and is rebuilt on the next start
    await reloadWindows();
    console.log(`Built and loaded again in ${Date.now() - started} ms.`);
  } catch (error) {
    console.error((error as Error).message); // an error in the sources; the next change triggers another build
  }
}

async function reloadWindows(): Promise<void> {
  const [port] = (await readFile(join(userDataPath(), 'engine/DevToolsActivePort'), 'utf8')).split('\n');
  const pages = (await (await fetch(`http://127.0.0.1:${port}/json/list`)).json()) as {
    url: string;
    webSocketDebuggerUrl: string;
  }[];
  for (const { webSocketDebuggerUrl } of pages.filter(({ url }) => /^isolated-app:.*\/chrome\.html/.test(url))) {
    const socket = new WebSocket(webSocketDebuggerUrl);
    const send = (id: number, method: string, params: object) => socket.send(JSON.stringify({ id, method, params }));
    socket.onopen = () => {
      send(1, 'Runtime.evaluate', { expression: AGREE });
      send(2, 'Page.reload', { ignoreCache: true });
    };
    socket.onmessage = ({ data }) => JSON.parse(data).id === 2 && socket.close();
  }
}
