import { expect, test } from 'vitest';
import { safeChatExtractTargetUrl, sanitizeChatConversationMetadata, sanitizeChatExtractText } from './chat.ts';

const list = (conversations: unknown, rest: object = { complete: true }) =>
  sanitizeChatConversationMetadata({ conversations, ...rest });

test('conversation data from the chat is sanitized and limited in size', () => {
  const given = {
    id: ' a ',
    title: '\u202e\u0007',
    unread: 1500.7,
    pinned: 'yes',
    lastMessage: 'Hi\u2066 there',
    image: 'javascript:alert(1)',
  };
  expect(list([given], { complete: true, activeConversationId: 'a' })).toEqual({
    conversations: [{ id: 'a', title: 'Conversation', unread: 999, lastMessage: 'Hi there' }],
    activeConversationId: 'a',
    complete: true,
  });
  expect(list([{ id: 'b', title: 'B', unread: '5', pinned: true, image: 'https://a.test' }])).toMatchObject({
    conversations: [{ id: 'b', unread: 0, pinned: true, image: 'https://a.test/' }],
    activeConversationId: null,
  });
});

test('a list is complete only if nothing was left out, and an empty one only if the chat has loaded', () => {
  const many = Array.from({ length: 25 }, (_, id) => ({ id: `${id}` }));
  const rows: [unknown, object, number, boolean][] = [
    [many, { complete: true }, 24, false],
    [many.slice(1), { complete: true }, 24, true],
    [[{ id: 'a' }, { id: 'a' }], { complete: true }, 1, false],
    [[{ id: 'a' }, null], { complete: true }, 1, false],
    [[], { complete: true }, 0, false],
    [[], { complete: true, loaded: true }, 0, true],
    ['rubbish', { complete: true, loaded: true }, 0, false],
  ];
  for (const [given, rest, length, complete] of rows) {
    const { conversations, complete: isWhole } = list(given, rest);
    expect([conversations.length, isWhole]).toEqual([length, complete]);
  }
});

test('only pages without credentials in their address are read', () => {
  const isRead = (url: string) => safeChatExtractTargetUrl(url) === url;
  expect(['https://a.test/?statement=1', 'https://a.test/x', 'http://a.test/?tokens=2'].map(isRead)).toEqual([
    true,
    true,
    true,
  ]);
  for (const url of [
    'https://a.test/?state=1',
    'https://a.test/?Access_Token=1',
    'https://a.test/?api-key=1',
    'https://a.test/#part',
    'https://me:secret@a.test/',
    'https://A.test/',
    'https://a.test',
    'ftp://a.test/',
    `https://a.test/${'x'.repeat(2048)}`,
  ])
    expect(isRead(url), url).toBe(false);
  expect([sanitizeChatExtractText(' a\n\u202e b '), sanitizeChatExtractText('\u0001')]).toEqual(['a b', null]);
});
