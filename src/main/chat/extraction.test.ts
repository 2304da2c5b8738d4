/*
 * Takes the chat's extraction commands through a started main process with fake pages: five tabs
 * in one group are authorized, then read with the token. The pages answer differently, so one
 * preview covers the shared length limit, a page without a summary, and a page that navigates
 * while it is read. Afterwards, altered selections and a private window must get no token.
 */
import { expect, test } from 'vitest';
import type { FakeContents } from '../../platform/testing/fake-windows.ts';
import type { ChatExtractResult } from '../../shared/chat.ts';
import type { ChromeTab, TabGroup } from '../../shared/records.ts';
import { startMain } from '../shell/testing/main.ts';

test('text is extracted once from each selected tab, unless it has navigated since', async () => {
  await using main = startMain();
  const { ask, open, told, platform } = main;
  const window = await open();
  // The last state that the window was told serves as a template, so the session below only has to
  // replace the fields under test.
  const state = told(window).findLast((patch) => 'tabs' in patch) as unknown as {
    tabs: ChromeTab[];
    groups: TabGroup[];
    dockVersion: number;
  };
  const pages = ['a', 'b', 'c', 'd', 'e'].map((id) => ({ id, url: `https://${id}.test/`, title: id }));
  const tabs = pages.map((page) => ({ ...state.tabs[0]!, ...page, app: null, group: 'g1' }));
  const group = { ...state.groups[0]!, id: 'g1', title: 'Research' };
  const session = { ...state, tabs, apps: [], groups: [group], activeTabId: 'a', activeAppId: null, split: null };
  expect(await ask(window, 'set-session', session)).toMatchObject({ ok: true });

  const guests = new Map(pages.map(({ id, url }) => [id, platform.guest(window, url)]));
  const says = (id: string, answer: (guest: FakeContents) => unknown) => {
    const guest = guests.get(id)!;
    guest.call = async () => answer(guest) as never;
  };
  for (const id of 'abc') says(id, () => ({ kind: 'description', text: `${id}\n`.repeat(500) }));
  says('d', () => null);
  // Navigates during the extraction itself: the address is right when the call starts and wrong
  // when it returns, so the text must be dropped.
  says('e', (guest) => {
    guest.url = 'https://e.test/secret';
    return { kind: 'selection', text: 'Of another page' };
  });
  const targets = pages.map(({ id, url }) => ({ tabId: id, url, webContentsId: guests.get(id)!.id }));
  const authorize = (given: object) => ask(window, 'chat-extraction-authorize', { groupId: 'g1', targets, ...given });

  const { capability } = (await authorize({})) as { capability: string };
  const answer = (await ask(window, 'chat-extraction-preview', { capability })) as { results: ChatExtractResult[] };
  const lengths = answer.results.map((one) => (one.status === 'included' ? one.text.length : one.reason));
  // Three texts of 1000 characters come back as 360, 360, and 180, because the first two leave 900
  // - 720 = 180 of the total.
  expect(lengths).toEqual([360, 360, 180, 'no-safe-summary', 'guest-changed']);
  expect(await ask(window, 'chat-extraction-preview', { capability })).toEqual({
    ok: false,
    reason: 'invalid-capability',
  });

  const [first] = targets;
  // A wrong group or list size is noticed before the targets are looked at, hence the two
  // different reasons. Naming a tab twice is found only while going through the targets.
  const refused: [object, string][] = [
    [{ groupId: 'g2' }, 'invalid-selection'],
    [{ targets: [] }, 'invalid-selection'],
    [{ targets: Array(9).fill(first) }, 'invalid-selection'],
    [{ targets: [first, first] }, 'selection-changed'],
    [{ targets: [{ ...first, url: 'https://a.test/#x' }] }, 'selection-changed'],
    [{ targets: [{ ...first, webContentsId: targets[1]!.webContentsId }] }, 'selection-changed'],
    [{ targets: [targets[4]] }, 'selection-changed'], // its page has navigated away
  ];
  for (const [given, reason] of refused) expect(await authorize(given)).toEqual({ ok: false, reason });
  const secret = await open({ privateSessionId: 'p' });
  expect(await ask(secret, 'chat-extraction-authorize', { groupId: 'g1', targets })).toEqual({
    ok: false,
    reason: 'restricted',
  });
});
