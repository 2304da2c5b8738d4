import { mkdirSync, mkdtempSync, readdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { AuditEntry } from './audit.ts';
import { CapabilityGate } from './capability-gate.ts';
import { GrantStore } from './grant-store.ts';

const notes = 'https://notes.quibnet.test';

function setUp() {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'gate-')));
  const baseDir = join(home, '.quib-browser');
  const own = join(baseDir, 'apps/notes.quibnet.test');
  mkdirSync(join(own, 'inside'), { recursive: true });
  mkdirSync(join(home, 'documents'));
  writeFileSync(join(baseDir, 'grants.json'), '{}');
  writeFileSync(join(home, 'documents/letter'), 'dear');
  symlinkSync(join(home, 'documents'), join(own, 'out'));
  symlinkSync(join(home, 'documents/new'), join(own, 'dangling'));
  symlinkSync('inside', join(own, 'in'));
  symlinkSync('loop', join(own, 'loop'));
  symlinkSync(baseDir, join(home, 'rights'));
  const store = new GrantStore();
  const audit: AuditEntry[] = [];
  const gate = new CapabilityGate({
    store,
    baseDir,
    bundledBinaries: ['bash', 'git'],
    audit: (entry) => void audit.push(entry),
    confined: () => [join(home, 'project')],
  });
  return { home, baseDir, own, store, gate, audit };
}

test('an app limited to its own folder cannot reach other files through any path', async () => {
  const { home, own, store, gate, baseDir } = setUp();
  await expect(gate.resolveFsPath(notes, 'a')).rejects.toThrow(/^PermissionDenied: /);
  store.grant(notes, { fs: 'scoped' });
  const allowed: Record<string, string> = {
    a: join(own, 'a'),
    './inside/../b': join(own, 'b'),
    'in/new/deep': join(own, 'inside/new/deep'),
    [own]: own,
    '': own,
  };
  for (const [path, target] of Object.entries(allowed)) expect(await gate.resolveFsPath(notes, path)).toBe(target);
  const refused = [
    '..',
    '../other/x',
    'inside/../../x',
    'out',
    'out/letter',
    'out/../../x',
    'dangling',
    'loop/x',
    '~',
    '~/documents/letter',
    '/etc/passwd',
    `${own}2`,
    join(baseDir, 'grants.json'),
    `${own}/../../grants.json`,
    'a\0b',
  ];
  for (const path of refused) await expect(gate.resolveFsPath(notes, path), path).rejects.toThrow();
  // Created after the grant.
  symlinkSync(join(home, 'documents'), join(own, 'later'));
  await expect(gate.resolveFsPath(notes, 'later/letter')).rejects.toThrow(/^ScopeViolation: /);
  // Removing a link that points outside is harmless. The folder itself stays.
  expect(await gate.resolveFsPath(notes, 'out', 'itself')).toBe(join(own, 'out'));
  await expect(gate.resolveFsPath(notes, '', 'itself')).rejects.toThrow(/^ScopeViolation: /);
  expect(readdirSync(join(home, 'documents'))).toEqual(['letter']);
});

test('an app with full file access does not follow links that lead out of a project', async () => {
  const { home, store, gate } = setUp();
  store.grant(notes, { fs: 'full' });
  mkdirSync(join(home, 'project'));
  symlinkSync('../documents', join(home, 'project/out'));
  symlinkSync('in', join(home, 'project/link'));
  symlinkSync('project', join(home, 'way'));
  for (const path of ['project/out/letter', 'way/out'])
    await expect(gate.resolveFsPath(notes, join(home, path)), path).rejects.toThrow(/^ScopeViolation: /);
  expect(await gate.resolveFsPath(notes, join(home, 'way/link'))).toBe(join(home, 'project/in'));
  expect(await gate.resolveFsPath(notes, join(home, 'project/out'), 'itself')).toBe(join(home, 'project/out'));
});

test('full file access does not include the stored permissions', async () => {
  const { home, baseDir, store, gate, own } = setUp();
  store.grant(notes, { fs: 'full' });
  expect(await gate.resolveFsPath(notes, join(home, 'documents/letter'))).toBe(join(home, 'documents/letter'));
  expect(await gate.resolveFsPath(notes, 'a')).toBe(join(own, 'a'));
  for (const path of [baseDir, join(home, 'rights/grants.json'), join(baseDir, 'apps/other')])
    await expect(gate.resolveFsPath(notes, path), path).rejects.toThrow(/^ScopeViolation: /);
  await expect(gate.resolveFsPath(notes, home, 'itself')).rejects.toThrow(/^ScopeViolation: /);
});

test("only granted programs can run, only in the app's folders, and every use is logged", async () => {
  const { own, store, gate, audit } = setUp();
  store.grant(notes, { process: ['bash', 'rg'] });
  gate.checkProcess(notes, 'bash');
  for (const command of ['git', 'rg', '/bin/bash', '*'])
    expect(() => gate.checkProcess(notes, command)).toThrow(/^PermissionDenied: /);
  expect(await gate.resolveProcessCwd(notes)).toBe(own);
  await expect(gate.resolveProcessCwd(notes, '/')).rejects.toThrow(/^ScopeViolation: /);
  store.revoke(notes);
  expect(() => gate.checkProcess(notes, 'bash')).toThrow(/^PermissionDenied: /);
  expect(audit.map(({ subject, allowed }) => `${subject} ${allowed}`)).toEqual([
    'bash true',
    'git false',
    'rg false',
    '/bin/bash false',
    '* false',
    `${own} true`,
    '/ false',
    'bash false',
  ]);
});
