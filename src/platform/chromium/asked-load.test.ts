import { expect, test } from 'vitest';
import { AskedLoad } from './asked-load.ts';
import { RequestReports } from './request-reports.ts';

test.each([
  ['once if its request has been sent', true, ['navigate']],
  ['again if the engine still waits for the page before', false, ['navigate', 'Page.stopLoading', 'navigate']],
])('an address is requested %s when another document arrives', async (_name, isSent, expected) => {
  const sent: string[] = [];
  const send = async (method: string) => ({ sent: sent.push(method) });
  const asked = new AskedLoad(send, new RequestReports(send));
  asked.started({ loaderId: 'home' }, false);
  asked.ask(() => sent.push('navigate'));
  asked.started({ loaderId: 'address' }, false);
  if (isSent) asked.sent({ requestId: 'address' });
  asked.committed({ loaderId: 'home' });
  await new Promise(setImmediate);
  expect(sent.filter((method) => !method.startsWith('Network.'))).toEqual(expected);
  asked.started({ loaderId: 'address' }, false);
  asked.committed({ loaderId: 'address' });
  expect(sent.at(-1)).toBe('Network.disable');
});

test('an address entered just as the engine reloads an error page is requested again', async () => {
  const sent: string[] = [];
  const send = async (method: string) => ({ sent: sent.push(method) });
  const asked = new AskedLoad(send, new RequestReports(send));
  asked.started({ loaderId: 'home' }, false);
  asked.committed({ loaderId: 'home' });
  asked.ask(() => sent.push('navigate'));
  asked.started({ loaderId: 'address', navigationType: 'differentDocument' }, false);
  asked.started({ loaderId: 'home again', navigationType: 'reload' }, false);
  asked.committed({ loaderId: 'home again' });
  await new Promise(setImmediate);
  expect(sent.filter((method) => !method.startsWith('Network.'))).toEqual(['navigate', 'Page.stopLoading', 'navigate']);
});
