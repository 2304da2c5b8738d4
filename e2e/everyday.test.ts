import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';

test('pages have what web applications are built on, and keep their data over a restart', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/abilities'] });
  const works = {
    worker: 'works', shared: 'works', wasm: true, webgl: true, files: true, caches: true, locks: 'held', channel: 'heard', calls: 'connected', cookie: 'kept=yes',
  };
  expect(await (await app.tab('/abilities')).run('results')).toMatchObject({ ...works, database: 1 });
  await app.stop();
  await app.start();
  expect(await (await app.tab('/abilities')).run('results')).toMatchObject({ ...works, database: 2 });
});
