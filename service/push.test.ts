import type { IncomingMessage } from 'node:http';
import { request } from 'node:https';
import { json } from 'node:stream/consumers';
import { afterEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { PushAddress as Address, PushFrame, PushWish } from '../src/shared/push.ts';
import { type Service, startService } from './service.ts';
import { agentFor, type Keys, newKeys, sendPush } from './testing/site-server.ts';

let service: Service;
const clients: WebSocket[] = [];
afterEach(async () => {
  for (const client of clients.splice(0)) client.terminate();
  await service.close();
});

const site = newKeys();
const other = newKeys();

function ask(method: string, address: string, token: string, body = ''): Promise<{ status: number; text: string }> {
  return new Promise((resolve, reject) => {
    request(
      address,
      { method, agent: agentFor(service), headers: { authorization: `Bearer ${token}` } },
      async (response) => {
        let text = '';
        for await (const chunk of response.setEncoding('utf8')) text += chunk;
        resolve({ status: response.statusCode ?? 0, text });
      },
    )
      .on('error', reject)
      .end(body);
  });
}

async function subscribe(token: string, wish: Partial<PushWish> = {}): Promise<Address> {
  const { publicKey: applicationServerKey } = site;
  const all = { deviceToken: 'd1', platform: 'desktop', origin: 'https://news.test', applicationServerKey, ...wish };
  const { status, text } = await ask('POST', `${service.origin}/push/subscriptions`, token, JSON.stringify(all));
  expect(status).toBe(201);
  return JSON.parse(text);
}

const send = (to: Address, text: string, options: { keys?: Keys; ttl?: number; topic?: string } = {}) =>
  sendPush(service, to, text, { keys: site, ...options });

/** Connects a browser and collects what it receives. `confirms`: whether the browser acknowledges messages. */
function listen(token: string, { device = 'd1', confirms = true } = {}) {
  const { port, ca } = service.host;
  const client = new WebSocket(`wss://quibnet.test:${port}/ws/push?token=${token}&device=${device}`, {
    ca,
    agent: agentFor(service),
  });
  clients.push(client);
  const heard: PushFrame[] = [];
  client.on('error', () => {});
  client.on('message', (data) => {
    const frame = JSON.parse(String(data)) as PushFrame;
    heard.push(frame);
    if (confirms) client.send(JSON.stringify({ got: frame.id }));
  });
  return { heard, client, isOpen: new Promise((resolve) => client.once('open', resolve)) };
}

test('a push message reaches only the subscribed browser, decrypted and with its notification text', async () => {
  service = await startService();
  const [ada, bo] = [service.signIn('Ada'), service.signIn('Bo')];
  const subscription = await subscribe(ada);
  const [mine, elsewhere, theirs] = [listen(ada), listen(ada, { device: 'd2' }), listen(bo)];
  await Promise.all([mine.isOpen, elsewhere.isOpen, theirs.isOpen]);
  const text = JSON.stringify({ notification: { title: 'Größe', body: 'Rain', data: { url: '/today' } } });
  expect(await send(subscription, text)).toBe(201);
  await vi.waitFor(() => expect(mine.heard).toHaveLength(1));
  const [frame] = mine.heard;
  expect(frame).toMatchObject({ appName: 'news.test', title: 'Größe', body: 'Rain', uri: '/today' });
  expect(Buffer.from(frame!.payload!, 'base64').toString()).toBe(text);
  service.push.send(
    JSON.parse((await ask('POST', `${service.origin}/api/accountMenu`, ada, '{"input":{}}')).text).result.userId,
    { title: 'To all' },
  );
  await vi.waitFor(() =>
    expect([mine, elsewhere].map(({ heard }) => heard.at(-1)?.title)).toEqual(['To all', 'To all']),
  );
  expect([elsewhere.heard.length, theirs.heard.length]).toEqual([1, 0]);
});

test('only the key used to subscribe can send messages, and only while the subscription exists', async () => {
  service = await startService();
  const [ada, bo] = [service.signIn('Ada'), service.signIn('Bo')];
  const subscription = await subscribe(ada);
  expect(await send(subscription, 'x', { keys: other })).toBe(403);
  const forged = { ...site, privateKey: other.privateKey };
  expect(await send(subscription, 'x', { keys: forged })).toBe(403);
  const misread = { ...subscription, keys: { ...subscription.keys, auth: Buffer.alloc(16).toString('base64url') } };
  expect(await send(misread, 'x')).toBe(400);
  expect((await ask('DELETE', subscription.endpoint, bo)).status).toBe(403);
  expect(await send(subscription, 'x')).toBe(201);
  expect((await ask('DELETE', subscription.endpoint, ada)).status).toBe(200);
  expect(await send(subscription, 'x')).toBe(410);
  expect((await ask('POST', `${service.origin}/push/subscriptions`, 'nobody', '{}')).status).toBe(401);
});

test('undelivered messages are kept until they are received, replaced, or expired', async () => {
  service = await startService();
  const ada = service.signIn('Ada');
  const subscription = await subscribe(ada);
  await send(subscription, 'at once or never', { ttl: 0 });
  await send(subscription, 'first score', { topic: 'score' });
  await send(subscription, 'last score', { topic: 'score' });
  const lost = listen(ada, { confirms: false });
  await vi.waitFor(() => expect(lost.heard.map(({ body }) => body)).toEqual(['last score']));
  service.push.cut();
  const next = listen(ada);
  await vi.waitFor(() => expect(next.heard).toEqual(lost.heard));
  await send(subscription, 'then');
  await vi.waitFor(() => expect(next.heard.at(-1)?.body).toBe('then'));
  next.client.close();
  const later = listen(ada);
  await later.isOpen;
  const closed = new Promise((resolve) => later.client.once('close', resolve));
  service.signOut(ada);
  expect(await closed).toBe(4401);
  expect(later.heard).toEqual([]);
  expect(await send(subscription, 'x')).toBe(410);
});

test('chat messages are pushed even while a chat page is open', async () => {
  service = await startService();
  const [ada, bo] = [service.signIn('Ada'), service.signIn('Bo')];
  const chat = (token: string, path: string, given?: object) =>
    new Promise<IncomingMessage>((resolve, reject) => {
      const options = {
        method: given ? 'POST' : 'GET',
        agent: agentFor(service),
        headers: { cookie: `auth_token=${token}` },
      };
      request(`https://chat.quibnet.test/chats/${path}`, options, resolve)
        .on('error', reject)
        .end(given && JSON.stringify(given));
    });
  const tell = async (name: string, given: object) => json(await chat(bo, name, given)) as Promise<never>;
  const { people } = (await tell('all', {})) as { people: { id: string }[] };
  const id = await tell('start', { people: people.map((one) => one.id) });
  const browser = listen(ada);
  const page = await chat(ada, 'news');
  await tell('say', { id, text: 'Are you there?', sent: '1' });
  await vi.waitFor(() =>
    expect(browser.heard[0]).toMatchObject({ appName: 'Chat', title: 'Bo', body: 'Are you there?' }),
  );
  page.destroy();
});
