// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { forgetProfileStorage, storageFor } from './storage.ts';

test('identities have separate storage, and private sessions leave nothing behind', async () => {
  const everyday = storageFor({});
  const work = storageFor({ profileId: 'a-1' });
  const hidden = storageFor({ privateSessionId: 's1' });
  everyday.setItem('history', 'mine');
  work.setItem('history', 'work');
  hidden.setItem('history', 'secret');
  expect([everyday, work, hidden].map((storage) => storage.getItem('history'))).toEqual(['mine', 'work', 'secret']);
  expect(JSON.stringify({ ...localStorage })).not.toContain('secret');
  forgetProfileStorage('a-1');
  expect([everyday, work].map((storage) => storage.getItem('history'))).toEqual(['mine', null]);
  work.setItem('history', 'work');
  forgetProfileStorage('default');
  expect([everyday, work].map((storage) => storage.getItem('history'))).toEqual([null, 'work']);
});

test('all windows of a private session share its storage, including those opened later', async () => {
  const first = storageFor({ privateSessionId: 's2' });
  first.setItem('history', 'a');
  const second = storageFor({ privateSessionId: 's2' });
  const heard = vi.fn();
  second.onChange(heard);
  await vi.waitFor(() => expect(second.getItem('history')).toBe('a'));
  first.setItem('history', 'b');
  await vi.waitFor(() => expect(second.getItem('history')).toBe('b'));
  expect(heard).toHaveBeenCalledWith('history');
});
