/*
 * Checks over real sockets which devices can reach each other. Every socket goes into a shared
 * list, which the hook after the test terminates before it closes the service. The test compares
 * complete lists of frames, so an unexpected frame fails it just as a missing one does.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { ServiceFrame } from '../src/shared/service-socket.ts';
import { type Service, startService } from './service.ts';
import { agentFor } from './testing/site-server.ts';

let service: Service;
const lines: WebSocket[] = [];
afterEach(async () => {
  for (const line of lines.splice(0)) line.terminate();
  await service.close();
});

/**
 * Resolves at the first frame, which shows that the service let the socket in, or with `isIn`
 * false at an error. That frame stays in `heard`, hence the `slice(1)` below.
 */
async function join(token: string, params = '', origin?: string, site = 'quibnet.test') {
  const { port, ca } = service.host;
  const line = new WebSocket(`wss://${site}:${port}/rpc?token=${token}${params}`, {
    ...{ ca, agent: agentFor(service) },
    ...(origin && { headers: { origin } }),
  });
  lines.push(line);
  const heard: ServiceFrame[] = [];
  line.on('message', (data) => heard.push(JSON.parse(String(data)) as ServiceFrame));
  const isIn = await new Promise<boolean>((resolve) => {
    line.on('message', () => resolve(true)).on('error', () => resolve(false));
  });
  return { heard, isIn, say: (frame: object) => line.send(JSON.stringify(frame)) };
}

test('only devices of the same account find each other, and the service sets the origin of requests', async () => {
  service = await startService();
  const [ada, bob] = [service.signIn('Ada'), service.signIn('Bob')];
  const host = await join(ada, '&isHost=true&deviceId=desk&deviceLabel=Desk');
  const [mine, other, elsewhere] = [
    await join(ada, '', 'https://notes.quibnet.test'),
    await join(bob, '', 'https://notes.quibnet.test'),
    await join(ada, '', undefined, 'notes.quibnet.test'),
  ];
  // Each socket claims a false `origin` and `from`. The query after the offer shows which hosts
  // that socket can see.
  for (const one of [other, elsewhere, mine]) {
    one.say({ emit: 'rtc:offer', data: { to: 'desk', sdp: 'v=0', origin: 'https://claimed.test', from: 'x' } });
    one.say({ ask: 1, name: 'presence:query', input: {} });
  }
  const answers = () => [mine, other, elsewhere].map(({ heard }) => heard.slice(1));
  const notThere = { emit: 'rtc:error', data: { from: 'desk', reason: 'That computer is not online.' } };
  await vi.waitFor(() =>
    expect(answers()).toEqual([
      [{ answer: 1, result: { hosts: [{ deviceId: 'desk', deviceLabel: 'Desk' }] } }],
      [notThere, { answer: 1, result: { hosts: [] } }],
      [notThere, { answer: 1, result: { hosts: [] } }],
    ]),
  );
  // Just one of three offers arrives, without `to` and with the real origin.
  expect(host.heard.slice(1)).toEqual([
    { emit: 'rtc:offer', data: { sdp: 'v=0', origin: 'https://notes.quibnet.test', from: expect.any(String) } },
  ]);
  // The host knows the client only by this generated id and must address its answer to it.
  const { data } = host.heard[1] as { data: { from: string } };
  host.say({ emit: 'rtc:answer', data: { to: data.from, sdp: 'v=1' } });
  await vi.waitFor(() =>
    expect(mine.heard[2]).toMatchObject({ emit: 'rtc:answer', data: { sdp: 'v=1', from: 'desk' } }),
  );

  expect((await join(ada, '', 'https://evil.test')).isIn).toBe(false);
});
