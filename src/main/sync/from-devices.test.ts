import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ServiceSocket } from '../base/service-socket.ts';
import { dockScope } from '../dock/index.ts';
import { startMain } from '../shell/testing/main.ts';
import { type DockEnvelope, SyncEngine } from './engine.ts';
import { docContext, generateMSK, keyIdFor, sealDoc } from './envelope.ts';
import { takeEnvelope } from './from-devices.ts';

test('a received tab is added once as an ordinary tab, without changing the active one', async () => {
  await using main = startMain();
  const { shell, open, told } = main;
  const [window, secret] = [await open(), await open({ privateSessionId: 'p' })];
  const identity = shell.identities.default;
  const scope = dockScope(shell);
  const [before, active] = [scope.current.tabs.length, scope.view.activeTabId];
  const sent: DockEnvelope = {
    envelopeId: 'e1',
    fromSessionId: 'd2',
    kind: 'tab',
    payload: { tab: { url: 'https://sent.test/', title: 'Sent' } },
  };
  for (const envelope of [sent, sent, { ...sent, envelopeId: 'e2', payload: {} }])
    takeEnvelope(shell, identity, envelope);
  expect(readFileSync(join(shell.userData, 'dock-store.json'), 'utf8')).toContain('https://sent.test/'); // the service deletes it now
  takeEnvelope(shell, identity, { ...sent, envelopeId: 'e3', payload: { tab: { url: 'javascript:0', title: '' } } });
  expect(scope.current.tabs.slice(before)).toMatchObject([
    { url: 'https://sent.test/', title: 'Sent', app: null, group: null },
  ]);
  expect(scope.view.activeTabId).toBe(active);

  for (const each of [window, secret]) told(each);
  takeEnvelope(shell, identity, { ...sent, kind: 'shutdown', payload: {} });
  expect([told(window).map(({ channel }) => channel), told(secret)]).toEqual([['vantle:run-command'], []]);
  expect(scope.current.tabs).toHaveLength(before + 1);
});

test('a received item is processed once, even if the service keeps sending it until it is confirmed', async () => {
  vi.useFakeTimers();
  try {
    const msk = generateMSK();
    const enc = sealDoc(msk, docContext.envelope('u', 'e1'), { tab: { url: 'https://sent.test/', title: '' } });
    const request = vi.fn().mockRejectedValueOnce(new Error('busy')).mockResolvedValue({ ok: true });
    let tell = (_: object[]) => {};
    const trackDocs = (_: string, __: object, told: typeof tell) => {
      tell = told;
    };
    const socket = { welcome: { user: { userId: 'u' } }, request, trackDocs } as unknown as ServiceSocket;
    const engine = new SyncEngine('d1', socket);
    const take = vi.fn();
    engine.onEnvelope(take);
    engine.useKey({ msk, keyId: keyIdFor(msk) });
    tell([{ envelopeId: 'e1', sessionId: 'd1', fromSessionId: 'd2', kind: 'tab', enc }]);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(take).toHaveBeenCalledTimes(1);
    expect(request).toHaveBeenCalledTimes(2);
  } finally {
    vi.useRealTimers();
  }
});
