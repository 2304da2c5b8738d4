import { expect, test } from 'vitest';
import { dockScope } from '../dock/index.ts';
import { startMain } from '../shell/testing/main.ts';
import type { DockEnvelope } from './engine.ts';
import { takeEnvelope } from './from-devices.ts';

test('a sent tab stands among the ordinary ones, once, and the page in use stays in front', async () => {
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
