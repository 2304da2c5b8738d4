/*
 * Runs the telemetry against a local HTTPS server that records each batch it receives. Console
 * calls go through the installed wrappers into the buffer, a flush posts them, and the test then
 * compares what the server got with what was printed and what the ring in ulog.ts kept. The
 * telemetry keeps its state in its module, so it is set up once for all tests here.
 */
import { mkdtempSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { PageGone } from '../../platform/errors.ts';
import { setLocalHosts } from './http.ts';
import {
  buildUpdateOutcomeEntry,
  connectTelemetry,
  type ErrorTelemetryEntry,
  flushErrorTelemetry,
  installErrorTelemetry,
} from './telemetry.ts';
import { authority, certificate, key } from './testing/certificate.ts';
import { recentLogs } from './ulog.ts';

type Batch = { authorization: string | undefined; entries: ErrorTelemetryEntry[] };
const batches: Batch[] = [];
const server = createServer({ key, cert: certificate }, async (request, response) => {
  let body = '';
  for await (const chunk of request.setEncoding('utf8')) body += chunk as string;
  expect(request.url).toBe('/api/errorLogCaptureNoAuth');
  batches.push({ authorization: request.headers.authorization, entries: JSON.parse(body).input.entries });
  response.end('{}');
});

const printed = vi.fn();
beforeAll(async () => {
  vi.stubEnv('QUIB_HOME', mkdtempSync(join(tmpdir(), 'vantle-telemetry-')));
  // Port 0 lets the system pick a free port, which can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  setLocalHosts([
    { name: 'site.test', address: '127.0.0.1', port: (server.address() as AddressInfo).port, ca: authority, spki: '' },
  ]);
  // The mocks must be in place before the install, which binds the console methods it finds and
  // wraps them. The other way round, the mocks would replace the wrappers and nothing would be
  // captured.
  Object.assign(console, { error: printed, warn: printed });
  installErrorTelemetry();
  connectTelemetry({ serviceOrigin: 'https://site.test', readToken: async () => 'token' });
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

test('errors and warnings are sent in one batch, without noise or private data', async () => {
  const problem = new Error('broken');
  console.warn('while opening https://ann:pw@a.test/x?token=1', problem);
  console.error('while asking a page', new PageGone('The page is gone.'));
  console.error('');
  console.error('x'.repeat(9000));
  console.error({ code: 7 });
  // All five calls are printed, but only three become entries: the closed page and the empty
  // message are dropped.
  expect(printed).toHaveBeenCalledTimes(5);
  // The first flush takes the three entries before it first waits; the second finds it running and
  // returns. "meanwhile" lands in the new buffer, so it goes out only with the third flush, as a
  // batch of one.
  const flushes = [flushErrorTelemetry(), flushErrorTelemetry()];
  console.error('meanwhile');
  await Promise.all(flushes);
  await flushErrorTelemetry();
  expect(batches.map(({ authorization, entries }) => [authorization, entries.length])).toEqual([
    ['Bearer token', 3],
    ['Bearer token', 1],
  ]);
  const [warning, long, record] = batches[0]!.entries;
  expect(warning).toMatchObject({
    level: 'warn',
    type: 'console',
    message: `while opening https://a.test/x broken\n${problem.stack}`,
    stack: problem.stack,
  });
  expect([long!.message.length, record!.message]).toEqual([8000, '{"code":7}']);
  // The ring holds the same shortened messages: 10 is the length of {"code":7}, and 9 that of
  // "meanwhile".
  expect(recentLogs(4).map(({ message }) => message.length)).toEqual([warning!.message.length, 8000, 10, 9]);
});

test('an update report names the old and new versions', () => {
  const report = {
    outcome: 'failed',
    reason: 'no space',
    fromVersion: '',
    targetVersion: '2.0',
    currentVersion: '1.0',
    trigger: 'user',
    elapsedMs: 5,
    argv: Array.from({ length: 20 }, String),
    logTail: null,
  };
  const entry = buildUpdateOutcomeEntry(report, 1, 'id');
  expect(entry).toMatchObject({ level: 'error', message: '[updater:failed] ? → 2.0 (now 1.0): no space' });
  expect((entry.context.updater as { argv: string[] }).argv).toHaveLength(12);
});
