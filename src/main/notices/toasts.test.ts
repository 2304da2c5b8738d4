import { expect, test } from 'vitest';
import type { Window } from '../../platform/index.ts';
import { demoToast, downloadsToast, ToastClicks, type ToastedDownload } from './toasts.ts';

const file = (state: ToastedDownload['state'], received = 0, total = 0): ToastedDownload => ({
  id: state,
  name: 'a',
  state,
  received,
  total,
});

test.each([
  [['completed', 'completed', 'failed'], { title: '2 downloads complete', meta: '1 failed', state: 'completed' }],
  [['failed'], { title: 'Download failed', state: 'failed', pct: 0 }],
  [['failed', 'failed', 'failed'], { title: '3 downloads failed' }],
  [['progressing', 'completed'], { title: 'Downloading 1 file', meta: '1 of 2 complete', pct: 50 }],
] as const)('downloads %j', (states, expected) => {
  expect(downloadsToast(states.map((state) => file(state)))).toMatchObject(expected);
});

test('the notification shows the sizes and progress of running downloads', () => {
  expect(downloadsToast([file('cancelled')])).toBeNull();
  expect(demoToast('download')).toMatchObject({
    id: 'demo-download',
    title: 'Downloading 1 file',
    pct: 45,
    downloads: [
      { pct: 36, meta: '4.2 / 11.8 MB' },
      { pct: 100, meta: '2.0 MB', actions: [{ label: 'Open' }, { label: 'Show in folder' }] },
    ],
  });
});

test('clicking a notification acts once, in the window that shows it', () => {
  const [one, other] = [{}, {}] as Window[];
  const clicks = new ToastClicks();
  const heard: string[] = [];
  clicks.register('download', one!, (action) => heard.push(`one ${action}`));
  clicks.register('download', other!, (action) => heard.push(`other ${action}`));
  expect([clicks.run('download', 'open', one!), clicks.run('download', 'open', one!)]).toEqual([true, false]);
  expect(heard).toEqual(['one open']);
});
