import { expect, test } from 'vitest';
import { Emitter } from '../../platform/index.ts';
import { Questions } from './questions.ts';

/** A question queue and a log of what its windows show, in order. */
function setUp() {
  const news: string[] = [];
  const questions = new Questions({
    refusal: false,
    show: ({ message }) => void news.push(`show ${message.text}`),
    hide: ({ message }) => void news.push(`hide ${message.text}`),
    mostRefusals: 3,
  });
  const owner = { win: new Emitter(), contentSession: {} } as never;
  const page = (shown = true) => Object.assign(new Emitter<Record<string, unknown[]>>(), { shown });
  const ask = (guest: ReturnType<typeof page>, text: string, subject?: string) =>
    questions.ask(owner, guest as never, { text }, { subject });
  const take = () => news.splice(0);
  return { questions, page, ask, take };
}

test('one prompt is shown at a time, and only for the visible page', async () => {
  const { questions, page, ask, take } = setUp();
  const [front, behind] = [page(), page(false)];
  ask(behind, 'behind');
  expect(take()).toEqual([]);
  const first = ask(front, 'first');
  const second = ask(front, 'second');
  expect(take()).toEqual(['show first']);
  questions.answer(first, true);
  expect(take()).toEqual(['hide first', 'show second']);
  behind.shown = true;
  front.shown = false;
  front.emit('shown', false);
  expect(take()).toEqual(['hide second', 'show behind']);
  front.emit('navigation-start', { mainFrame: true, sameDocument: false });
  expect([await first.answer, await second.answer]).toEqual([true, false]);
});

test('one answer settles identical requests, and three refusals block a page until it navigates', async () => {
  const { questions, page, ask, take } = setUp();
  const guest = page();
  const same = Array.from({ length: 100 }, () => ask(guest, 'notes', 'a.test notifications'));
  const other = ask(guest, 'place', 'a.test geolocation');
  questions.answer(same[0]!, false);
  expect(await Promise.all(same.map(({ answer }) => answer))).not.toContain(true);
  questions.answer(other, false);
  const many = Array.from({ length: 100 }, (_, index) => ask(guest, `${index}`, `${index}.test notifications`));
  questions.answer(many[0]!, false);
  expect(await Promise.all([...many, ask(guest, 'late')].map(({ answer }) => answer))).not.toContain(true);
  expect(take()).toEqual(['show notes', 'hide notes', 'show place', 'hide place', 'show 0', 'hide 0']);
  guest.emit('committed', { mainFrame: true, sameDocument: false });
  ask(guest, 'again');
  expect(take()).toEqual(['show again']);
});
