/*
 * Runs the two decisions with plain values, without pages or windows. The popup table turns each
 * verdict into one string, so that a row shows the reason and the link to restore together. The
 * download cases change one or two fields of a request that has no gestures at all.
 */
import { expect, test } from 'vitest';
import { decideDownload, decidePopup, type Gesture } from './decide.ts';

/**
 * Its site is `example.co.uk`, since `co.uk` is a public suffix; that is why `other.co.uk` counts
 * as foreign below.
 */
const openerUrl = 'https://news.example.co.uk/today?a';
/**
 * The time can stay 0 because decidePopup never looks at a gesture's age.
 */
const link = (url: string, newTab = false): Gesture => ({ at: 0, on: 'link', url, newTab });

test.each<[what: string, gesture: Gesture | null, url: string, outcome: string, site?: 'allow' | 'block']>([
  ['no user action', null, 'https://shop.test/', 'no-gesture'],
  ['no user action, on an allowed site', null, 'https://shop.test/', 'allowed', 'allow'],
  ['a click, on a blocked site', link('https://shop.test/'), 'https://shop.test/', 'site-blocked', 'block'],
  ['a key', { at: 0 }, 'https://shop.test/', 'allowed'],
  ['a button', { at: 0, on: 'control' }, 'about:blank', 'allowed'],
  ['plain text', { at: 0, on: 'content' }, 'https://shop.test/', 'popunder'],
  ['plain text, for a page of the same site', { at: 0, on: 'content' }, 'https://www.example.co.uk/', 'allowed'],
  ['plain text, for a blob of the page', { at: 0, on: 'content' }, 'blob:https://news.example.co.uk/1', 'allowed'],
  ['plain text, for a site that shares only the suffix', { at: 0, on: 'content' }, 'https://other.co.uk/', 'popunder'],
  ['its own link', link('https://shop.test/a'), 'https://pay.shop.test/b', 'allowed'],
  [
    'another link',
    link('https://friend.test/', true),
    'https://shop.test/',
    'popunder, then https://friend.test/ in a tab',
  ],
  ['a link, for an empty window', link('https://friend.test/'), 'about:blank', 'allowed'],
  ['a link that is a button', link('javascript:share()'), 'https://shop.test/', 'allowed'],
  ['a link to nowhere that is a button', link(`${openerUrl}#`), 'https://shop.test/', 'allowed'],
])('a popup after %s', (_what, gesture, url, outcome, site) => {
  // Rows without a site setting use `ask`, the only one here that lets the gesture decide.
  const verdict = decidePopup({ url, openerUrl, isBackgroundTab: false, site: site ?? 'ask', gesture });
  const restore =
    verdict.block && verdict.restore ? `, then ${verdict.restore.url}${verdict.restore.newTab ? ' in a tab' : ''}` : '';
  expect(verdict.block ? verdict.reason + restore : 'allowed').toBe(outcome);
});

test('a download needs a recent click in its page, its opener, or the frame', () => {
  // At 10,000, a gesture at 5100 is 4900 ms old and within the limit of 5000, while one at 4900 is
  // too old. The frame's limit is 2000, so 8100 passes and 7900 doesn't. A blocked site stays
  // blocked even 1 ms after a click.
  const none = { now: 10_000, site: 'ask', page: null, opener: null, frame: null } as const;
  const isBlocked = (more: object) => decideDownload({ ...none, ...more }).block;
  expect(
    [
      {},
      { page: { at: 5100 } },
      { page: { at: 4900 } },
      { opener: { at: 5100 } },
      { frame: { at: 8100 } },
      { frame: { at: 7900 } },
      { site: 'allow' },
      { site: 'block', page: { at: 9999 } },
    ].map(isBlocked),
  ).toEqual([true, false, true, false, false, true, false, true]);
});
