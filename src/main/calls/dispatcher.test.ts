/*
 * Puts a real `Dispatcher` on top of small invented tables of calls and topics, and checks who
 * gets an answer and how the others are refused. `setup` gives each test its own dispatcher,
 * identities, grants, and caller factory, so used-up rate limits do not carry over. The handlers
 * echo what they receive, so an expected value shows what the dispatcher passed on.
 */
import { expect, test, vi } from 'vitest';
import { z } from 'zod';
import { fakePlatform } from '../../platform/testing/fake-platform.ts';
import { call, everyKind, topic } from '../../shared/calls/declared.ts';
import { Identities } from '../identities/index.ts';
import type { Caller } from './caller.ts';
import { Dispatcher, type Follow } from './dispatcher.ts';

const first = { accounts: 'first', grant: null } as const;
/**
 * A key written after `...first` overrides it. In `a.picture`, the mere presence of `others` makes
 * the dispatcher return that value to a kind outside `from` instead of refusing.
 */
const calls = {
  'a.read': call<string>()({ ...first, from: everyKind, takes: () => z.object({ path: z.string() }), perMinute: 3 }),
  'a.picture': call<string>()({ ...first, from: ['page'], others: '', takes: () => z.unknown() }),
  'a.own': call<string>()({ ...first, from: ['page'], accounts: 'every', pageItself: true, takes: () => z.unknown() }),
  'a.run': call<string>()({ ...first, from: everyKind, grant: 'process', takes: () => z.unknown() }),
  'a.pressed': call<string>()({ ...first, from: everyKind, pressed: true, takes: () => z.unknown() }),
  'a.later': call()({ ...first, from: everyKind, takes: () => z.unknown() }),
};
const topics = { 'a.output': topic<string>()({ ...first, from: everyKind }) };

function setup() {
  const identities = new Identities(fakePlatform().sessions, '/data', { opened: () => {}, closed: () => {} });
  const held = { ann: identities.hold('ann'), secret: identities.holdPrivate('p', 'default') };
  const granted = new Set<string>();
  // Tells synchronously while the subscription is still being made, and tells again from its own
  // unsubscribe function. The second message must not arrive: the dispatcher's stack already
  // counts as disposed when it runs `stop`.
  const follow = vi.fn<Follow>((_caller, key, tell) => {
    tell(`${key} so far`);
    return () => tell('too late');
  });
  const dispatcher = new Dispatcher({
    calls,
    topics,
    answer: (name) => (name === 'a.later' ? undefined : (_caller, sent) => [name, sent]),
    follow: () => follow,
    isGranted: ({ origin }, grant) => granted.has(`${origin} ${grant}`),
  });
  const left = new AbortController();
  // The cast hides that `page` and `isPressed` are absent. An absent `isPressed` counts as not
  // pressed, so a test that needs it passes it in `more`.
  const caller = (more: object = {}) =>
    ({
      kind: 'page',
      identity: identities.default,
      origin: 'https://app.test',
      gone: left.signal,
      isPageItself: true,
      tell: () => {},
      ...more,
    }) as unknown as Caller;
  return { dispatcher, caller, granted, left, follow, ann: held.ann.identity, secret: held.secret.identity };
}

test('a call is answered only if a rule allows it', async () => {
  const { dispatcher, caller, granted, ann, secret } = setup();
  const ask = (name: string, more?: object, payload?: unknown) =>
    dispatcher.call(caller(more), name, payload).catch((error: Error & { code: string }) => error.message);
  const device = { kind: 'device' };
  const identity = 'QuibNative is unavailable for this browser identity';
  // The rows run from top to bottom, and the order matters for `a.read`, which allows 3 calls a
  // minute. The device's call counts with the page's because the limit is kept by identity,
  // origin, and name. The third counts although its payload is invalid, since the limit is checked
  // before the schema. So the fourth is refused.
  const outcomes = [
    [await ask('a.read', {}, { path: 'x' }), ['a.read', { path: 'x' }]],
    [await ask('a.read', device, { path: 'x' }), ['a.read', { path: 'x' }]],
    [await ask('a.read'), expect.stringMatching(/^InvalidRequest: a.read: path: /)],
    [await ask('a.read'), 'RateLimited: a.read may be called 3 times a minute'],
    [await ask('a.picture', device), ''],
    [await ask('a.own', { identity: ann }), ['a.own', {}]],
    [await ask('a.own', { isPageItself: false }), identity],
    [await ask('a.own', device), 'NativeUnavailable: a.own'],
    [await ask('a.picture', { identity: ann }), identity],
    [await ask('a.own', { identity: secret }), identity],
    [await ask('a.picture', { origin: '' }), 'quibNative is unavailable in this context'],
    [await ask('a.pressed'), expect.stringMatching(/^NotAllowedError: a.pressed needs a click/)],
    [await ask('a.pressed', { isPressed: true }), ['a.pressed', {}]],
    [await ask('a.pressed', device), ['a.pressed', {}]],
    [await ask('a.later'), 'NativeUnavailable: a.later'],
    [await ask('constructor'), 'NativeUnavailable: constructor'],
    [await ask('a.run'), 'PermissionDenied: a.run needs the permission "process"'],
  ];
  expect(outcomes.map(([got]) => got)).toEqual(outcomes.map(([, wanted]) => wanted));
  granted.add('https://app.test process');
  expect(await ask('a.run')).toEqual(['a.run', {}]);
  granted.clear();
  await expect(dispatcher.call(caller(), 'a.run')).rejects.toMatchObject({ code: 'not-granted' });
});

test('subscribers first get the current state, and nothing after they leave', () => {
  const { dispatcher, caller, left, follow, ann } = setup();
  const heard: unknown[] = [];
  const end = dispatcher.follow(caller(), 'a.output:p1', (news) => heard.push(news));
  end();
  end();
  // Only the first colon separates topic and key, so the handler gets `p2:x`.
  dispatcher.follow(caller(), 'a.output:p2:x', (news) => heard.push(news));
  left.abort();
  expect(heard).toEqual(['p1 so far', 'p2:x so far']);
  // The caller is already gone, so the handler is not called a third time.
  dispatcher.follow(caller(), 'a.output:p3', (news) => heard.push(news));
  expect(follow).toHaveBeenCalledTimes(2);
  // Who is calling is checked before whether the caller is gone, so this throws even after the
  // abort.
  expect(() => dispatcher.follow(caller({ identity: ann }), 'a.output:p1', () => {})).toThrow('identity');
  expect(() => dispatcher.follow(caller(), 'b.other', () => {})).toThrow('NativeUnavailable: b.other');
});
