import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startMain } from '../shell/testing/main.ts';

test('shared interface settings reach all windows of the identity, and the rest stay in one window', async () => {
  await using main = startMain();
  const { userData, ask, open, told } = main;
  const [own, sibling] = [await open(), await open()];
  told(sibling);
  told(own);
  expect(await ask(own, 'set-chrome-config', { width: 900, metrics: true, unknown: 1 })).toBeNull();
  expect(told(own)).toMatchObject([{ channel: 'vantle:state', config: { width: 560, metrics: true } }]);
  expect(told(sibling)).toEqual([{ channel: 'vantle:state', sharedConfig: { metrics: true } }]);
  expect(await ask(own, 'toggle-chrome-config', { field: 'mode' })).toBeNull();
  expect(told(sibling)).toEqual([]);
  expect(JSON.parse(readFileSync(join(userData, 'chrome-config.json'), 'utf8'))).toMatchObject({
    width: 560,
    metrics: true,
    mode: 'min',
  });
  expect(JSON.parse(readFileSync(join(userData, 'chrome-config.json'), 'utf8'))).not.toHaveProperty('unknown');
  expect(await ask(own, 'media-set-pref', { audioinput: 'mic', videoinput: 'cam' })).toEqual({
    audioinput: 'mic',
    videoinput: 'cam',
  });
  expect(await ask(own, 'media-set-pref', { audioinput: '' })).toEqual({ videoinput: 'cam' });
});

test('ad blocking is on or off for all identities at once, and every window is told', async () => {
  await using main = startMain();
  const { shell, userData, ask, open, told } = main;
  const [own, secret] = [await open(), await open({ privateSessionId: 'p' })];
  told(own);
  await ask(secret, 'set-chrome-config', { adblock: false });
  expect(told(own)).toEqual([{ channel: 'vantle:state', sharedConfig: { adblock: false } }]);
  expect(JSON.parse(readFileSync(join(userData, 'chrome-config.json'), 'utf8'))).toMatchObject({ adblock: false });
  const profile = await open({ profileId: shell.accounts.bind('bob', 'Bob').localId });
  told(profile);
  await ask(profile, 'set-chrome-config', {});
  expect(told(profile)).toMatchObject([{ config: { adblock: false } }]);
});
