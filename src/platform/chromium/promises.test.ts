/*
 * Runs the shared checks of keepsItsPromises against the engine platform, with one served page and
 * a started platform.
 */
import { afterAll, beforeAll, describe } from 'vitest';
import { OWN_WORLD } from '../contents.ts';
import { keepsItsPromises } from '../testing/promises.ts';
import { serveSite, startTestPlatform, type TestPlatform } from './testing/site.ts';

describe('the engine platform', () => {
  let platform: TestPlatform;
  let site: Awaited<ReturnType<typeof serveSite>>;
  beforeAll(async () => {
    site = await serveSite({ '/a': '<title>A</title>' });
    platform = await startTestPlatform();
  }, 90_000);
  afterAll(async () => {
    await platform?.end();
    site?.close();
  }, 30_000);

  // Passed as a function because `platform` and `site` are still undefined while the tests are
  // being registered; beforeAll assigns them later.
  keepsItsPromises(() => ({
    platform,
    address: `${site.origin}/a`,
    ask: (window, channel, ...args) =>
      window.contents.run(`quibHost.invoke(...${JSON.stringify([channel, ...args])})`, { world: OWN_WORLD }),
  }));
});
