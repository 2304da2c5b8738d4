import type { AddressInfo } from 'node:net';
import { createServer } from 'node:http';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { pageOf } from './app-news.ts';
import { PushStream } from './stream.ts';

const http = createServer();
let lines: WebSocketServer;
beforeEach(async () => {
  lines = new WebSocketServer({ server: http });
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve));
});
afterEach(async () => {
  for (const line of lines.clients) line.terminate();
  await new Promise((resolve) => http.close(resolve));
});

test('a lost connection is reopened after three seconds, and duplicate messages are ignored', async () => {
  const heard: unknown[] = [];
  const opened: { time: number; token: string | null; line: WebSocket }[] = [];
  const receipts: string[] = [];
  lines.on('connection', (line, { url = '' }) => {
    opened.push({ time: Date.now(), token: new URLSearchParams(url.slice(2)).get('token'), line });
    line.on('message', (data) => receipts.push(String(data)));
    for (const text of ['{"id":"1","title":"Hello"}', 'rubbish', '{"title":"No id"}']) line.send(text);
  });
  const stream = new PushStream(`ws://127.0.0.1:${(http.address() as AddressInfo).port}/`, ({ title }) =>
    heard.push(title),
  );
  stream.open('ada');
  stream.open('ada');
  await vi.waitFor(() => expect(heard).toEqual(['Hello', 'No id']));
  const lost = Date.now();
  opened[0]!.line.terminate();
  await vi.waitFor(() => expect(opened).toHaveLength(2), 10_000);
  expect(opened[1]!.time - lost).toBeGreaterThan(2900);
  await vi.waitFor(() => expect(heard).toEqual(['Hello', 'No id', 'No id']));
  await vi.waitFor(() => expect(receipts).toEqual(['{"got":"1"}', '{"got":"1"}']));

  stream.open('bo');
  await vi.waitFor(() => expect(opened.map(({ token }) => token)).toEqual(['ada', 'ada', 'bo']));
  await vi.waitFor(() => expect(lines.clients.size).toBe(1));
  stream.stop();
  await vi.waitFor(() => expect(lines.clients.size).toBe(0));
});

test.each([
  ['/today', 'https://news.test/today'],
  ['today?a=b', 'https://news.test/today?a=b'],
  ['https://other.test/x', 'https://other.test/x'],
  ['//other.test/x', 'https://other.test/x'],
  ['javascript:alert(1)', ''],
  ['file:///etc/passwd', ''],
  ['', ''],
])('the address %j in a message leads to %j', (address, page) => {
  expect(pageOf(address, 'https://news.test')).toBe(page);
});
