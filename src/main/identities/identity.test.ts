import { expect, test } from 'vitest';
import { fakePlatform } from '../../platform/testing/fake-platform.ts';
import { partitionDataRoot } from './account-names.ts';
import { Identities } from './identity.ts';

test('an identity lives as long as something holds it, and the first one always does', () => {
  const heard: string[] = [];
  const { sessions } = fakePlatform();
  const identities = new Identities(sessions, '/data', {
    opened: ({ id, kind }) => heard.push(`${kind} ${id} opened`),
    closed: ({ id }) => heard.push(`${id} closed`),
  });
  const window = identities.hold('a-1');
  const sync = identities.hold('a-1');
  const { identity } = sync;
  identity.ends.defer(() => heard.push(`its things ended, ${identity.closed.aborted}`));
  expect([window.identity, identities.bySession(identity.session), identity.root]).toEqual([
    identity,
    identity,
    '/data/accounts/a-1',
  ]);
  window[Symbol.dispose]();
  window[Symbol.dispose]();
  expect(heard).toEqual(['profile a-1 opened']);
  sync[Symbol.dispose]();
  expect(heard.splice(0)).toEqual(['profile a-1 opened', 'a-1 closed', 'its things ended, true']);
  expect([identities.byId('a-1'), identities.bySession(identity.session)]).toEqual([null, null]);

  const late = identities.hold('a-2');
  identities.close('a-2');
  late[Symbol.dispose]();
  expect([late.identity.closed.aborted, ...heard.splice(0)]).toEqual([true, 'profile a-2 opened', 'a-2 closed']);

  identities.hold('default')[Symbol.dispose]();
  const secret = identities.holdPrivate('p', 'a-1').identity;
  expect([secret.accountId, secret.root, secret.session.persistent]).toEqual(['a-1', null, false]);
  for (const { root, session } of [identity, identities.default, secret])
    expect(partitionDataRoot('/data', session.partition)).toBe(root);
  identities.end();
  expect(heard).toEqual(['default default opened', 'private p opened', 'default closed', 'p closed']);
  expect(() => identities.hold('../x')).toThrow('Invalid account local id.');
});
