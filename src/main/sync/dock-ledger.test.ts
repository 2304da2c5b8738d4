import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PushName } from '../../shared/sync-wire.ts';
import { DockStore } from '../dock/dock-store.ts';
import { DockLedger, type DockPush, dockDocs, type LedgerState, readLedger, takeBack } from './dock-ledger.ts';
import { openDock, sealPush } from './dock-wire.ts';
import { generateMSK } from './envelope.ts';
import { firstLoss, type Step } from './testing/hostile.ts';

type Tab = { tabId: string; appId: string; url: string; rev: string };
type Files = { tabs: Tab[] | null; ledger: LedgerState | null };

/** A device whose program, files, key, and connection can fail, and a service that loses, delays, repeats, and forgets. */
function play(steps: readonly Step[]): string | undefined {
  let count = 0;
  let key = 'key';
  let service = { name: 'first', docs: new Map<string, unknown>(), last: { id: '', number: 0 } as PushName };
  let sent: DockPush[] = [];
  let tabs: Tab[] = [];
  let files: Files = {
    tabs: ['t0', 't1'].map((tabId) => ({ tabId, appId: 'a', url: tabId, rev: tabId })),
    ledger: null,
  };
  let backup = structuredClone(files);
  let olderDisk = structuredClone(service);
  let flight: DockPush | null = null;
  let wanted: string[] = [];
  let ledger: DockLedger;

  const start = () => {
    flight = null;
    ledger = new DockLedger(
      readLedger(files.ledger),
      files.tabs !== null,
      (state) => (files.ledger = structuredClone(state)),
    );
    tabs = structuredClone(files.tabs) ?? [{ tabId: `seed${++count}`, appId: 'a', url: 'home', rev: `${++count}` }];
  };
  const arrive = ({ id, number, whole, put, remove }: DockPush) => {
    if (number <= service.last.number) return;
    service.last = { id, number };
    if (whole) service.docs.clear();
    for (const doc of put) service.docs.set(doc.key, structuredClone(doc.body));
    for (const gone of remove) service.docs.delete(gone);
  };
  const act: Record<string, (pick: number) => void> = {
    open: (pick) => {
      const tabId = `t${pick % 3}`;
      tabs = [...tabs.filter((tab) => tab.tabId !== tabId), { tabId, appId: 'a', url: `${++count}`, rev: `${count}` }];
    },
    close: (pick) => {
      const gone = tabs[pick % tabs.length]?.tabId;
      tabs = tabs.filter(({ tabId }) => tabId !== gone);
      wanted = wanted.filter((id) => id !== gone);
    },
    save: () => (files.tabs = structuredClone(tabs)),
    flush: () => {
      const push = ledger.take(dockDocs({ apps: [], tabs, currentTabId: '' }));
      if (push) sent.push((flight = push));
    },
    answer: () => {
      if (!flight) return;
      arrive(flight);
      ledger.answered(flight, service.last);
      flight = null;
    },
    lose: () => {
      act.flush!(0);
      if (flight) ledger.failed(flight);
      flight = null;
    },
    late: (pick) => void (sent.length > 0 && arrive(sent.at(-1 - (pick % sent.length))!)),
    connect: () => {
      flight = null;
      ledger.connected(service.name, key, service.last.number);
      if (!ledger.owesDock) return;
      const kept = [...service.docs].filter(([name]) => name.startsWith('tab:')).map(([, body]) => body as Tab);
      tabs = takeBack({ apps: [], tabs, currentTabId: '' }, { apps: [], tabs: kept, currentTabId: '' }).tabs.slice();
      act.save!(0);
      ledger.tookBack();
    },
    crash: start,
    otherKey: () => {
      key = `key${++count}`;
      ledger.disconnected();
    },
    emptied: () => {
      service = { name: `s${++count}`, docs: new Map(), last: { id: '', number: 0 } };
      sent = []; // its sockets broke
      wanted = [];
      ledger.disconnected();
      flight = null;
    },
    serviceBacksUp: () => (olderDisk = structuredClone(service)),
    serviceRestores: () => {
      service = structuredClone(olderDisk);
      sent = [];
      wanted = [];
      ledger.disconnected();
      flight = null;
    },
    loseDock: () => {
      const isThere = (tab: Tab) => (service.docs.get(`tab:${tab.tabId}`) as Tab | undefined)?.rev === tab.rev;
      const onItsWay = sent.filter(({ number }) => number > service.last.number);
      const wasClosed = (id: string) =>
        onItsWay.some(({ whole, put, remove }) =>
          whole ? !put.some(({ key }) => key === `tab:${id}`) : remove.includes(`tab:${id}`),
        );
      // Unsent changes are in no file, and a push that is still on its way may yet remove closed tabs.
      wanted = tabs.every(isThere) ? tabs.map(({ tabId }) => tabId).filter((id) => !wasClosed(id)) : [];
      files.tabs = null;
      start();
    },
    loseLedger: () => {
      files.ledger = null;
      wanted = []; // with both files lost, nothing shows that there was more
      start();
    },
    backUp: () => (backup = structuredClone(files)),
    restore: () => {
      files = structuredClone(backup);
      sent = []; // no connection lasts that long
      wanted = [];
      start();
    },
  };
  const synchronise = () => {
    for (const op of ['connect', 'flush', 'answer', 'flush', 'answer']) act[op]!(0);
  };
  start();
  synchronise();
  for (const { op, pick } of steps) act[op]!(pick);
  synchronise();
  const [here, there] = [new Map(tabs.map((tab) => [`tab:${tab.tabId}`, tab.url])), service.docs];
  for (const name of there.keys())
    if (name !== 'current' && !here.has(name)) return 'a closed tab lives on at the service';
  for (const [name, url] of here) {
    if (!there.has(name)) return 'an open tab is missing at the service';
    if ((there.get(name) as Tab).url !== url) return 'the service has an old page of a tab';
  }
  if (wanted.some((id) => !here.has(`tab:${id}`))) return 'tabs of a lost dock did not come back';
  return undefined;
}

test("after any failure, the service ends up with exactly the device's tabs", () => {
  const often = ['open', 'open', 'close', 'save', 'flush', 'flush', 'answer', 'answer', 'connect', 'connect'];
  const rarely = [
    'lose',
    'lose',
    'late',
    'late',
    'crash',
    'otherKey',
    'emptied',
    'loseDock',
    'loseLedger',
    'backUp',
    'restore',
    'serviceBacksUp',
    'serviceRestores',
  ];
  expect(firstLoss({ ops: [...often, ...rarely], devices: 1, play }, 20_000)).toBe('');
});

test('every change to the stored dock is sent', () => {
  const folder = mkdtempSync(join(tmpdir(), 'dock-ledger-'));
  const store = new DockStore({ file: join(folder, 'dock-store.json'), defaultApps: [] });
  const ledger = new DockLedger(null, true, () => {});
  ledger.connected('service', 'key', 0);
  const sent = () => {
    const push = ledger.take(dockDocs(store));
    if (push) ledger.answered(push, push);
    return push && [...push.put.map(({ key }) => key), ...push.remove.map((key) => `-${key}`)].sort();
  };
  store.createApp({ appId: 'a', type: 'group' });
  store.createApp({ appId: 'b', type: 'group', pinned: true });
  for (const tabId of ['1', '2']) store.createTab({ tabId, appId: 'a', url: 'https://site.example/' });
  expect(sent()).toEqual(['app:a', 'app:b', 'current', 'tab:1', 'tab:2']);
  expect(sent()).toBeNull();

  const changes: [() => void, string[]][] = [
    [() => store.navigateTab('1', { title: 'News' }), ['tab:1']],
    [() => store.setAppContent('a', { title: 'Work' }), ['app:a']],
    [() => store.reorderApps(['b', 'a']), ['app:a', 'app:b']],
    [() => store.selectTab('1'), ['app:a', 'current', 'tab:1']],
    [() => store.moveTab('2', 'b'), ['app:b', 'tab:2']],
    [() => store.closeTab('2'), ['-tab:2', 'app:b']],
  ];
  for (const [change, expected] of changes) {
    change();
    expect(sent()).toEqual(expected);
  }
  store.close();
  rmSync(folder, { recursive: true });
});

test('a lost dock is restored without duplicating the default tabs', () => {
  const tab = (tabId: string, url: string) => ({ tabId, appId: 'chat', customUrl: url, rev: tabId });
  const app = { appId: 'chat', rev: '1' };
  const kept = { apps: [app], tabs: [tab('old', 'https://chat/'), tab('mail', 'https://mail/')], currentTabId: 'mail' };
  const now = { apps: [app], tabs: [tab('new', 'https://chat/'), tab('news', 'https://news/')], currentTabId: 'new' };
  const back = takeBack(now, kept);
  expect(back.apps).toEqual([app]);
  expect(back.tabs.map(({ tabId }) => tabId)).toEqual(['old', 'mail', 'news']);
  expect(back.currentTabId).toBe('mail');
});

test("a dock is fully encrypted, and can be decrypted only as that device's dock", async () => {
  const owner = { msk: generateMSK(), userId: 'u1', sessionId: 'd1' };
  const apps = [{ appId: 'pwa:bank.example', rev: '1', title: 'My bank' }];
  const tabs = [{ tabId: 't1', appId: 'pwa:bank.example', rev: '2', customUrl: 'https://bank.example/' }];
  const put = dockDocs({ apps, tabs, currentTabId: 't1' });
  const sealed = await sealPush({ id: 'p1', number: 1, whole: true, put, remove: ['app:pwa:shop.example'] }, owner);
  expect(JSON.stringify(sealed)).not.toMatch(/example|pwa:|My bank/);
  expect(await openDock(sealed.put, owner)).toEqual({ apps, tabs, currentTabId: 't1', unread: 0 });
  const empty = { apps: [], tabs: [], currentTabId: '', unread: 3 };
  expect(await openDock(sealed.put, { ...owner, sessionId: 'd2' })).toEqual(empty);
  expect(await openDock(sealed.put, { ...owner, msk: generateMSK() })).toEqual(empty);
});
