import { expect, test } from 'vitest';
import { questionAbout, sourceOf } from './tab-question.ts';

const tab = (id: string, url: string, title = id) => sourceOf({ id, url, title })!;

test('addresses are stripped of credentials and listed once', () => {
  const one = tab('a', 'https://me:pass@a.test/p?access_token=1&page=2#part', 'A\u202e page');
  expect(one).toEqual({ tabId: 'a', title: 'A page', url: 'https://a.test/p?page=2' });
  expect(sourceOf({ id: 'b', url: 'about:blank', title: 'B' })).toBe(null);
  const { share, included, omitted } = questionAbout(
    [one, tab('b', 'https://a.test/p?page=2'), tab('c', 'https://c.test/')],
    null,
  );
  expect([share?.url, share?.excerpt, included, omitted]).toEqual([one.url, 'c — https://c.test/', 2, 0]);
});

test('tabs that do not fit are counted, and only text that the user has seen is included', () => {
  const long = Array.from({ length: 8 }, (_, at) => tab(`${at}`, `https://${at}.test/${'x'.repeat(300)}`));
  const { share, included, omitted } = questionAbout(long, null);
  expect([included, omitted, share!.excerpt!.length <= 1200]).toEqual([4, 4, true]);
  const previews = [
    { tabId: 'a', status: 'included', kind: 'selection', text: 'Quiet' },
    { tabId: 'b', status: 'changed', reason: 'guest-changed' },
  ] as const;
  const seen = questionAbout([tab('a', 'https://a.test/'), tab('b', 'https://b.test/')], [...previews]);
  expect(seen.share!.excerpt).toBe('[1] a — https://a.test/\n[1] Selected text: Quiet\n[2] b — https://b.test/');
});
