import { expect, test, vi } from 'vitest';
import { Loads } from './loads.ts';

test('a page with a rejected certificate keeps the reason', async () => {
  vi.useFakeTimers();
  const url = 'https://bad.test/';
  const refused = { code: -202, description: 'ERR_CERT_AUTHORITY_INVALID', url, mainFrame: true };
  const failures: unknown[] = [];
  const word = Promise.withResolvers<boolean>();
  const loads = new Loads({
    send: async () => ({ entries: [{ id: 1, url }], currentIndex: 0 }),
    emit: (...[name, failure]: unknown[]) => void (name === 'failed-load' && failures.push(failure)),
    retries: () => word.promise,
    pastChanged() {},
  });
  loads.started({ url, navigationType: 'differentDocument' });
  loads.aborted(refused);
  loads.committed({ url: 'chrome-error://chromewebdata/', unreachableUrl: url });
  loads.stopped();
  word.resolve(false); // the user's
  await vi.advanceTimersByTimeAsync(60_000);
  expect(failures).toEqual([refused]);
  vi.useRealTimers();
});

test('a load failure is never attributed to the next page, even if a busy window reports it late', async () => {
  const [closed, next] = ['https://closed.test/', 'https://alpha.test/'];
  const told: unknown[] = [];
  let here = '';
  const loads = new Loads({
    send: async () => ({ entries: [{ id: here.length, url: here }], currentIndex: 0 }),
    emit: (...[name, failure]: unknown[]) =>
      void (/load/.test(String(name)) && told.push(failure ? (failure as { code: number }).code : name)),
    retries: () => false,
    pastChanged() {},
  });
  const late = () => loads.aborted({ code: -102, description: 'ERR_CONNECTION_REFUSED', url: closed, mainFrame: true });
  loads.started({ url: closed, navigationType: 'differentDocument' });
  loads.started({ url: next, navigationType: 'differentDocument' });
  late();
  loads.committed({ url: (here = next) });
  late();
  loads.stopped();
  await loads.told();
  expect(told).toEqual(['start-loading', -3, -3, 'stop-loading']);
});

test('a form that is sent again before the site has answered is still loading, until it is stopped', async () => {
  const url = 'https://alpha.test/order';
  const told: string[] = [];
  const loads = new Loads({
    send: async () => ({}),
    emit: (...[name]: unknown[]) => void (/load/.test(String(name)) && told.push(String(name))),
    retries: () => false,
    pastChanged() {},
  });
  const aborted = () => loads.aborted({ code: -3, description: 'ERR_ABORTED', url, mainFrame: true });
  for (const _ of [1, 2]) loads.started({ url, navigationType: 'differentDocument' });
  aborted();
  expect(told).toEqual(['start-loading', 'failed-load']);
  aborted();
  expect(told).toEqual(['start-loading', 'failed-load', 'failed-load', 'stop-loading']);
});

test('a page is known as the response to a form also after the user has gone back to it', async () => {
  const entries = ['order', 'thanks', 'next'].map((name, id) => ({ id, url: `https://alpha.test/${name}` }));
  let currentIndex = 0;
  const loads = new Loads({
    send: async () => ({ entries: entries.slice(0, Math.max(2, currentIndex + 1)), currentIndex }),
    emit: () => {},
    retries: () => false,
    pastChanged() {},
  });
  const arrive = async (index: number, navigationType = 'differentDocument') => {
    const { url } = entries[(currentIndex = index)]!;
    loads.started({ url, navigationType });
    loads.committed({ url });
    loads.stopped();
    await loads.told();
    return loads.posted;
  };
  await arrive(0);
  loads.asked(entries[1]!.url, 'formSubmissionPost');
  expect(await arrive(1)).toBe(true);
  expect(await arrive(2)).toBe(false);
  expect(await arrive(1, 'historyDifferentDocument')).toBe(true);
  expect(await arrive(1, 'reload')).toBe(true);
  expect(await arrive(0, 'historyDifferentDocument')).toBe(false);
});

test('a page that changes its address many times at once holds up neither its events nor the way back', async () => {
  vi.useFakeTimers(); // nothing may wait for time to pass
  const addresses = Array.from({ length: 30 }, (_, step) => `https://alpha.test/?${step}`);
  const told: unknown[] = [];
  const loads = new Loads({
    send: async () => ({ entries: addresses.map((url, id) => ({ id, url })), currentIndex: 29 }),
    emit: (...[, details]: unknown[]) => void told.push((details as { url: string }).url),
    retries: () => false,
    pastChanged() {},
  });
  for (const address of addresses) loads.moved(address);
  expect(await loads.step(-1)).toEqual({ id: 28, url: addresses[28] });
  expect(told).toEqual(addresses);
  vi.useRealTimers();
});

test('going back leads out of pages that send the user on again', async () => {
  const history = { entries: [] as { id: number; url: string }[], currentIndex: -1 };
  const loads = new Loads({ send: async () => history, emit: () => {}, retries: () => false, pastChanged() {} });
  let last = 0;
  const add = (url: string) => {
    history.entries = [...history.entries.slice(0, history.currentIndex + 1), { id: ++last, url }];
    history.currentIndex++;
  };
  const open = async (url: string, { byPage = false, isStep = false } = {}) => {
    if (byPage) loads.asked(url, 'scriptInitiated');
    loads.started({ url, navigationType: isStep ? 'historyDifferentDocument' : 'differentDocument' });
    if (!isStep) add(url);
    loads.committed({ url });
    await loads.told();
  };
  const push = (url: string) => {
    add(url);
    loads.moved(url);
  };
  const back = async () => {
    const step = await loads.step(-1);
    history.currentIndex = history.entries.findIndex(({ id }) => id === step?.id);
    return step!.url;
  };
  const [first, redirect, next] = ['https://alpha.test/', 'https://alpha.test/leads-on', 'https://beta.test/'];
  await open(first);
  await open(redirect);
  await open(next, { byPage: true });
  expect(await back()).toBe(redirect);
  await open(redirect, { isStep: true });
  await open(next, { byPage: true });
  expect(await back()).toBe(first);
  await open(first, { isStep: true });

  const pushAgain = async () => {
    loads.moved(await back());
    push(`${next}?again`);
    await loads.told();
  };
  await open(next);
  for (let step = 0; step < 9; step++) push(`${next}?${step}`);
  await pushAgain();
  expect(await back()).toBe(first);
  await open(first, { isStep: true });

  await open(next);
  loads.pressed(); // someone uses this app, and leaves it step by step
  for (let step = 0; step < 3; step++) push(`${next}?${step}`);
  await pushAgain();
  expect(await back()).toBe(`${next}?0`);
});
