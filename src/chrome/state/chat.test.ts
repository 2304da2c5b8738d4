// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';

// Chat state lives in the module, so each test imports it afresh. The returned function runs after
// the test and restores the timers.
beforeEach(() => {
  vi.resetModules();
  vi.useFakeTimers();
  localStorage.clear();
  return () => vi.useRealTimers();
});
const bob = { id: 'b', title: 'Bob', unread: 2 };

test('conversations are kept, even after a restart, until the chat reports that there are none', async () => {
  const chat = await import('./chat.ts');
  chat.updateChatConversationMetadata({ conversations: [bob], complete: true });
  // Changes whether the list is complete, but not the known conversations.
  chat.updateChatConversationMetadata({ conversations: [], complete: false });
  expect(chat.chatCompanionSnapshot()).toMatchObject({ conversations: [bob], complete: false, live: true });
  // Stands for a restart: a new module has only the stored list, and the chat hasn't reported yet.
  vi.resetModules();
  const later = await import('./chat.ts');
  expect(later.chatCompanionSnapshot()).toMatchObject({ conversations: [bob], live: false });
  later.updateChatConversationMetadata({ conversations: [], complete: true, loaded: true });
  vi.resetModules();
  expect((await import('./chat.ts')).chatCompanionSnapshot().conversations).toEqual([]);
});

test('a removal that times out is dropped and not carried out later', async () => {
  const chat = await import('./chat.ts');
  const { attempt } = chat.chatCompanionSnapshot();
  chat.requestChatAction({ type: 'remove', conversationId: 'b' });
  // IDs start at 1 in each fresh module. Receipt alone doesn't stop the 15 seconds.
  chat.ackChatAction(1);
  vi.advanceTimersByTime(14_000);
  expect(chat.chatCompanionSnapshot().actions).toHaveLength(1);
  vi.advanceTimersByTime(1000);
  const { actions, actionResult, attempt: next } = chat.chatCompanionSnapshot();
  expect([actions, actionResult?.ok, next]).toEqual([[], false, attempt + 1]);
  chat.clearChatActionResult();
  // Too late: no action waits for this result anymore, so it is ignored.
  chat.reportChatActionResult({ type: 'remove', conversationId: 'b', ok: true });
  expect(chat.chatCompanionSnapshot().actionResult).toBe(null);
});
