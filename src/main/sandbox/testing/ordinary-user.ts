/** For tests: a user who is not root, and answers the system's question for the password with yes. */
import { execFileSync, spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { appRoot } from '../../base/paths.ts';

/** The user created by the test setup. */
export const USER = 'quib-tests';

export function sh(script: string, user = USER): { code: number | null; output: string } {
  const { status, stdout, stderr } = spawnSync('sudo', ['-n', '-u', user, 'sh', '-c', `cd /; ${script}`], {
    encoding: 'utf8',
  });
  return { code: status, output: stdout + stderr };
}

/** Why account tests can't run here, or "". */
export const whyNot = (() => {
  if (process.getuid?.() !== 0) return 'making accounts needs root';
  if (spawnSync('id', ['-u', USER]).status !== 0) return `there is no user ${USER}`;
  if (sh('true').code !== 0) return 'sudo does not work here';
  if (sh(`test -r '${appRoot()}/package.json'`).code !== 0) return `${USER} cannot read ${appRoot()}`;
  return '';
})();
if (whyNot) console.warn(`Accounts of projects are not tested: ${whyNot}.`);

export const idsOfUser = (): { uid: number; gid: number } => {
  const [uid = 0, gid = 0] = ['-u', '-g'].map((what) => Number(execFileSync('id', [what, USER], { encoding: 'utf8' })));
  return { uid, gid };
};

/**
 * Puts a `pkexec` that always says yes into the folder. Programs with this folder first on PATH are never prompted. Call the result at the
 * end.
 */
export function sayYes(folder: string): () => void {
  const rule = `/etc/sudoers.d/${USER}-${randomUUID().slice(0, 8)}`;
  writeFileSync(rule, `${USER} ALL=(ALL) NOPASSWD: ALL\n`, { mode: 0o440 });
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'pkexec'), '#!/bin/sh\nexec sudo -n "$@"\n', { mode: 0o755 });
  return () => rmSync(rule, { force: true });
}

/** Removes whatever a failed test has left of a project's account. */
export function forget(id: string): void {
  spawnSync('sudo', ['-n', '-u', `qvt-${id}`, '/bin/kill', '-KILL', '--', '-1']);
  spawnSync('userdel', [`qvt-${id}`]);
  rmSync(`/etc/sudoers.d/qvt-${id}`, { force: true });
}
