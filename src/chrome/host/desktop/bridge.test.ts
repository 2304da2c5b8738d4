/*
 * Runs the page's client and the main process's server against each other over a real
 * `MessageChannel`, with only the main process replaced by a stub. Requests go from
 * `bridgeFromPort` through `serveBridgePort` to the `answer` function, and events go the other way
 * through `emit`. Messages arrive asynchronously, so the event tests wait for `settled` before
 * they check what was heard.
 */
import { expect, test, vi } from 'vitest';
import { bridgeFromPort } from './bridge-client.ts';
import { serveBridgePort } from './bridge-port.ts';
import type { VantleBridge } from '../vantle.ts';

/** Both ends of the bridge over a real channel. `emit` acts as the main process. */
function connected(answer: (route: string, command: unknown, args: unknown) => unknown = () => null) {
  // Holds one listener per channel, which is enough because the server subscribes once to each.
  const listeners = new Map<string, (...args: unknown[]) => void>();
  const { port1, port2 } = new MessageChannel();
  const warn = vi.fn();
  serveBridgePort(port1, {
    invoke: async (route, command, args) => answer(route, command, args),
    on: (channel, listener) => {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
    warn,
  });
  const vantle = bridgeFromPort(port2);
  // Responses arrive after the events sent before them.
  const settled = () => vantle.getUpdateStatus();
  return {
    vantle,
    port2,
    warn,
    settled,
    // Throws if the server has not subscribed to the channel, so a misspelled name fails the test
    // instead of passing silently.
    emit: (channel: string, ...args: unknown[]) => listeners.get(channel)!(...args),
  };
}

test('requests get answers, errors keep their message, and unknown commands are never sent', async () => {
  const { vantle, port2, warn } = connected((route, command, args) => {
    if (command === 'set-theme') throw new Error('no such theme');
    return command ? { command, args } : { route, args };
  });
  await expect(vantle.invoke('clipboard-write', 'text')).resolves.toEqual({ command: 'clipboard-write', args: 'text' });
  await expect(vantle.remoteSuggestions.cancel('r1')).resolves.toEqual({
    route: 'vantle:remote-suggestions:cancel',
    args: { requestId: 'r1' },
  });
  await expect(vantle.invoke('set-theme', 'dark')).rejects.toThrow('no such theme');
  // The cast gets an undeclared command past the compiler, to reach the client's own check at run
  // time.
  const invoke = vantle.invoke as (command: string) => Promise<unknown>;
  await expect(invoke('format-disk')).rejects.toThrow("unknown vantle command vantle.invoke('format-disk')");
  // Posting straight to the port bypasses the client's check, so this time the refusal has to come
  // from the server.
  port2.postMessage({ id: 'x', route: 'vantle:invoke', command: 'format-disk' });
  await vi.waitFor(() => expect(warn).toHaveBeenCalledWith('refused bridge request: unknown command format-disk'));
});

test('events wait for their first listener, and every listener gets the latest state', async () => {
  const { vantle, emit, settled } = connected();
  // One more than the 200 toasts expected to be kept: number 1 is dropped, leaving 2 to 201.
  for (let number = 1; number <= 201; number++) emit('vantle:toast', { id: String(number) });
  emit('update-status', { status: 'checking' });
  emit('update-status', { status: 'available' });
  emit('window-fullscreen-changed', true, 24);
  await settled();
  const collect = <T>(listen: (listener: (value: T) => void) => unknown) => {
    const heard: T[] = [];
    listen((value) => heard.push(value));
    return heard;
  };
  const toasts = collect(vantle.onToast as (listener: (value: { id: string }) => void) => unknown);
  expect([toasts.length, toasts[0], toasts.at(-1)]).toEqual([200, { id: '2' }, { id: '201' }]);
  // Waiting toasts are delivered once, so a second listener gets none of them, whereas the update
  // status below is repeated to each new listener, latest value only.
  expect(collect(vantle.onToast as VantleBridge['onToast'])).toEqual([]);
  for (let times = 0; times < 2; times++) expect(collect(vantle.onUpdateStatus)).toEqual([{ status: 'available' }]);
  const full = vi.fn();
  vantle.onFullscreenChange(full);
  expect(full).toHaveBeenCalledWith(true, 24);
});

test('an event that does not match its declaration is dropped and logged', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { vantle, emit, settled } = connected();
  const heard = vi.fn();
  vantle.onDownloads(heard);
  vantle.onRecentlyClosedWindows(heard);
  emit('vantle:downloads', { id: 'dl-1' });
  emit('vantle:recently-closed-windows');
  await settled();
  // The single call comes from the second event, which is valid without a payload. The downloads
  // event, a bare record, never reaches its listener and accounts for the one warning.
  expect(heard.mock.calls).toEqual([[undefined]]);
  expect(warn).toHaveBeenCalledOnce();
});
