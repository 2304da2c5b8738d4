import { expect, test } from 'vitest';
import { SHARE_SCREEN, SHARE_STEP } from '../../shared/page-questions.ts';
import type { Sender } from '../channels.ts';
import { PageChannels } from './channels.ts';
import { serveScreenShares } from './screen-share.ts';

test('only the page that requested a shared screen can control it', async () => {
  const channels = new PageChannels();
  serveScreenShares(channels);
  const done: object[] = [];
  const host = {
    call: async (_name: string, [order]: [object]) => ('start' in order ? { id: 1 } : void done.push(order)),
  };
  const openPage = (id: string) => {
    const document = new AbortController();
    const sender = {
      contents: {
        kind: 'guest',
        window: { contents: host },
        session: { shareJudge: async () => ({ id: 'screen', name: '' }) },
      },
      document: { gone: document.signal },
      frame: { id, url: '', origin: 'https://a.test', top: true },
      plea: { pressed: true, features: ['display-capture'] },
    } as unknown as Sender;
    return {
      leave: () => document.abort(),
      ask: (channel: string, wish: object) => channels.receive(['invoke', 1, channel, [wish]], sender, () => {}),
    };
  };
  const [owner, other] = [openPage('one'), openPage('two')];
  await owner.ask(SHARE_SCREEN, { video: true, audio: false });
  await other.ask(SHARE_STEP, { id: 1, answer: {} });
  await other.ask(SHARE_STEP, { id: 1, end: true });
  expect(done).toEqual([]);
  await owner.ask(SHARE_STEP, { id: 1, answer: {} });
  owner.leave();
  await owner.ask(SHARE_STEP, { id: 1, end: true }); // over already
  expect(done).toEqual([{ connect: 1, answer: {} }, { end: 1 }]);
});
