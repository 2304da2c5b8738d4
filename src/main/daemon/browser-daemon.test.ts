import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { BrowserDaemon, type BrowserDaemonConfig, type PromptRequest } from './browser-daemon.ts';
import type { GrantSnapshot } from './grant-store.ts';

const notes = 'https://notes.quibnet.test';

function daemonWith(config: Partial<BrowserDaemonConfig>) {
  const saved: GrantSnapshot[] = [];
  const daemon = new BrowserDaemon({
    baseDir: mkdtempSync(join(tmpdir(), 'daemon-')),
    bundledBinaries: ['bash', 'git'],
    prompt: async () => true,
    persistence: { load: () => saved.at(-1), save: (snapshot) => void saved.push(structuredClone(snapshot)) },
    ...config,
  });
  return { daemon, saved };
}

test('100 simultaneous requests cause one prompt, and the granted permissions are saved', async () => {
  const prompt = vi.fn(async () => true);
  const { daemon, saved } = daemonWith({ prompt });
  const grants = await Promise.all(
    Array.from({ length: 100 }, () => daemon.requestPermissions(notes, { fs: 'scoped', process: ['bash'] })),
  );
  expect(prompt).toHaveBeenCalledTimes(1);
  expect(prompt).toHaveBeenCalledWith({
    origin: notes,
    decision: { alreadyHeld: false, delta: { fs: 'scoped', process: ['bash'] }, requiresElevatedConfirm: true },
  });
  expect(grants.every(({ fs }) => fs === 'scoped')).toBe(true);
  const { daemon: next } = daemonWith({ persistence: { load: () => saved.at(-1), save: () => {} } });
  next.load();
  expect(next.store.query(notes)).toMatchObject({ fs: 'scoped', process: ['bash'], net: false });
  next.revokePermissions(notes);
  expect(next.store.query(notes)).toMatchObject({ fs: 'none', process: [] });
});

test('one refusal answers all pending requests and changes nothing', async () => {
  const prompt = vi.fn(async () => false);
  const { daemon, saved } = daemonWith({ prompt });
  const answers = await Promise.allSettled(
    Array.from({ length: 5 }, () => daemon.requestPermissions(notes, { net: true })),
  );
  expect(prompt).toHaveBeenCalledTimes(1);
  for (const answer of answers)
    expect(answer).toMatchObject({ reason: { message: `permission request denied by user for ${notes}` } });
  expect([saved, daemon.store.query(notes).net]).toEqual([[], false]);
});

test("an answer grants nothing once the asking page is gone, and the app's next page asks for itself", async () => {
  const left = new AbortController();
  const prompt = vi.fn(async ({ gone }: PromptRequest) => {
    if (gone === left.signal) left.abort();
    return true;
  });
  const { daemon } = daemonWith({ prompt });
  const [first, second] = await Promise.allSettled([
    daemon.requestPermissions(notes, { net: true }, left.signal),
    daemon.requestPermissions(notes, { serve: true }, new AbortController().signal),
  ]);
  expect(first).toMatchObject({ reason: { message: `permission request denied by user for ${notes}` } });
  expect(second).toMatchObject({ value: { net: false, serve: true } });
});

test('permissions granted by settings for this run need no prompt and are not saved', async () => {
  const prompt = vi.fn(async () => false);
  const { daemon, saved } = daemonWith({ prompt, trustedOrigins: [notes] });
  daemon.store.grant(notes, { fs: 'full' }, { forThisRun: true });
  expect((await daemon.requestPermissions(notes, { serve: true })).fs).toBe('full');
  expect(prompt).not.toHaveBeenCalled();
  expect(saved.at(-1)?.origins[notes]).toMatchObject({ fs: 'none', serve: true });
});

test('permission requests do not wait for tools, which are looked up each time', async () => {
  const ensureBinary = vi.fn();
  const { daemon } = daemonWith({ ensureBinary });
  await daemon.requestPermissions(notes, { process: ['bash', 'git'] });
  await daemon.requestPermissions(notes, { process: ['git'] });
  expect(ensureBinary.mock.calls).toEqual([
    [notes, ['bash', 'git']],
    [notes, ['git']],
  ]);
});

test('restoring a snapshot keeps only its valid entries', () => {
  const { daemon } = daemonWith({});
  expect([null, 3, 'text', { origins: 1 }].map((snapshot) => daemon.store.restore(snapshot))).not.toContain(true);
  daemon.store.restore({ origins: { [notes]: { fs: 'all', process: ['bash', '*', 7], net: true }, other: 'x' } });
  expect(daemon.store.snapshot().origins).toEqual({
    [notes]: expect.objectContaining({ fs: 'none', process: ['bash'], net: true, serve: false }),
  });
});

test('two browsers sharing one permission store never restore what the other revoked', async () => {
  let kept: GrantSnapshot | undefined;
  const persistence = {
    load: () => structuredClone(kept),
    save: (snapshot: GrantSnapshot) => void (kept = structuredClone(snapshot)),
  };
  const [here, there] = [daemonWith({ persistence }).daemon, daemonWith({ persistence }).daemon];
  await here.requestPermissions(notes, { fs: 'full', process: ['git'] });
  there.load();
  const ended = vi.fn();
  there.store.on('changed', ended);
  here.revokePermissions(notes);
  await there.requestPermissions('https://tasks.quibnet.test', { net: true });
  expect(Object.keys(kept!.origins)).toEqual(['https://tasks.quibnet.test']);
  expect([there.store.query(notes).fs, ended.mock.calls[0]]).toEqual(['none', [notes]]);
});
