/*
 * Follows one extension's background page in strict mode through being started by a message,
 * closed when idle, started by another message and stopped. startBackground writes a one-script
 * extension to disk, loads it into a registry and gives both to a Background. The page is looked
 * up afresh each time, so the helpers see whichever hidden page is open now.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { startMain } from '../shell/testing/main.ts';
import { Background } from './background.ts';
import { ExtensionRegistry } from './registry.ts';

afterEach(() => vi.useRealTimers());

function startBackground(main: ReturnType<typeof startMain>) {
  const dir = join(main.userData, 'sample');
  mkdirSync(dir);
  const manifest = { manifest_version: 3, name: 'Sample', version: '1', background: { service_worker: 'a.js' } };
  writeFileSync(join(dir, 'manifest.json'), JSON.stringify(manifest));
  const registry = new ExtensionRegistry(join(main.userData, 'extensions'));
  const { id } = registry.load(dir).entry;
  const background = new Background({ ...main.shell, env: { QUIB_EXT_STRICT: '1' } }, registry);
  const page = () => main.platform.contents.all().find(({ kind }) => kind === 'hidden');
  /** Resolves when the page has received the message, with the request id for its answer. */
  const send = async (message: string) => {
    const answer = background.deliver(id, message, {});
    // Marks a later rejection as handled, while a test can still await the same promise and see
    // it.
    answer.catch(() => {});
    await vi.waitFor(() => expect(page()?.sent.length).toBeGreaterThan(0));
    const [, , { requestId }] = page()!.sent.pop() as [string, string, { requestId: string }];
    return { answer, requestId };
  };
  return { id, background, isOpen: () => page() !== undefined, send };
}

test('an idle background page is closed and restarts for the next message', async () => {
  await using main = startMain();
  const logged = vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { id, background, isOpen, send } = startBackground(main);
  const first = await send('one');
  vi.advanceTimersByTime(20_000);
  background.resolve(id, first.requestId, 'answered');
  expect(await first.answer).toBe('answered');
  // The answer restarted the countdown: 49 seconds after the message, but only 29 after the
  // answer, the page is still open. The post leaves the countdown alone, so one more second
  // completes the 30.
  vi.advanceTimersByTime(29_000);
  background.post(id, 'alarms.fired', {}); // does not keep the page awake
  expect(isOpen()).toBe(true);
  vi.advanceTimersByTime(1000);
  await vi.waitFor(() => expect(isOpen()).toBe(false));
  expect(logged).toHaveBeenCalledWith(expect.stringContaining('terminating the background after 30000ms idle'));
  // An event does not start a closed page; only a message does.
  background.post(id, 'alarms.fired', {});
  expect(isOpen()).toBe(false);

  const second = await send('two');
  // The restarted page counts its requests from 1 again.
  expect(second.requestId).toBe(`${id}:1`);
  background.stop(id);
  await expect(second.answer).rejects.toThrow(`${id} background stopped before replying`);
});
