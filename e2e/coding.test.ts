/*
 * Checks coding turns from the request to its outcome: a request put into the service's store is
 * picked up by the app, run in the local project and given a new status. The test plays the site
 * and the service, so it serves the task bundle, writes the grants and marks the folder as project
 * "shop" before the start.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { until } from './harness/page.ts';

const SITE = 'https://coding.quibnet.test';
/**
 * Runs the prompt itself as a bash command in the project folder, so a prompt decides its outcome:
 * "pwd > where" leaves a file, and "exit 3" rejects the call.
 */
const BUNDLE = `
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
const run = promisify(execFile);
defineTask({ onCall: {
  send: ({ text }) => run('bash', ['-c', text], { cwd: quibTask.params.projectPath }).then(({ stdout }) => stdout),
} });`;

test('coding turns from the coding site run in the local project, and are released when this device goes offline', async () => {
  await using app = await startApp({ start: false });
  const { coding } = app.service;
  app.service.behave('/b1/tasks/coding.js', { headers: { 'content-type': 'text/javascript' }, body: BUNDLE });
  const grants = join(app.home, '.quib-browser/grants.json');
  mkdirSync(dirname(grants));
  writeFileSync(grants, JSON.stringify({ origins: { [SITE]: { fs: 'full', process: ['node'] } } }));
  const project = join(app.home, 'shop');
  mkdirSync(project);
  writeFileSync(join(project, '.quibapp'), '{"projectId":"shop"}');
  await app.start();
  // The id exists only after the app has started, and the recent project needs it to tie the
  // folder to this device.
  const deviceId = await until(() => app.read('sync-device-id'), 'a name of this device');
  coding.put('Ada', 'recentProject', { _id: 'p', deviceId, path: project });
  const leave = (_id: string, prompt: string) =>
    coding.put('Ada', 'codingRunRequest', {
      ...{ _id, prompt, status: 'pending', projectId: 'shop', sessionId: 's', buildId: 'b1' },
    });
  const statusOf = (id: string) => coding.docs('Ada', 'codingRunRequest').find(({ _id }) => _id === id)?.status;

  leave('one', 'pwd > where');
  await until(() => statusOf('one') === 'done', 'the end of the turn');
  expect(readFileSync(join(project, 'where'), 'utf8')).toBe(`${project}\n`);
  leave('two', 'exit 3');
  await until(() => statusOf('two') === 'error', 'the turn that failed');
  const session = await until(() => coding.docs('Ada', 'codingSession')[0], 'word of it');
  expect(session).toMatchObject({ status: 'error', lastError: expect.stringContaining("Couldn't dispatch the turn") });

  leave('three', 'touch began; sleep 1000');
  // The file proves that the command is under way when the app stops, and the sleep of 1000
  // seconds outlasts the test's limit of 240.
  await until(() => existsSync(join(project, 'began')), 'the long turn');
  expect(statusOf('three')).toBe('running');
  await app.stop();
  await until(() => statusOf('three') === 'pending', 'the turn to be free again');
}, 240_000);
