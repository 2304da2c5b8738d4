/** npm run service: the local service alone, for a browser that is started with QUIB_LOCAL_HOSTS, or for a look with another one. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { startService } from './service.ts';

const folder = join(import.meta.dirname, '../.cache/service');
const service = await startService({
  file: join(folder, 'service.json'),
  releases: join(homedir(), '.quib-vantle/releases'),
});
const hosts = join(folder, 'hosts.json');
mkdirSync(folder, { recursive: true });
writeFileSync(hosts, JSON.stringify([service.host]));
console.log(
  `${service.origin} is served on port ${service.host.port}. Start the browser with it:\n  QUIB_LOCAL_HOSTS="$(cat ${hosts})" npm start`,
);
setInterval(() => {}, 2 ** 30); // keeps running until it is stopped, even without a terminal
