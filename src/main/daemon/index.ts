/** What web apps can do with this computer, and the files and secrets that this gives them. */
import { existsSync, mkdtempSync, renameSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import type { OwnWindow } from '../../platform/own-window.ts';
import { grantsFromDelta, type OriginGrant } from '../../shared/grants.ts';
import type { AppGrants, GrantedApp } from '../../windows/app-grants/contract.ts';
import { setBackgroundEnabled } from '../background/index.ts';
import type { Caller } from '../calls/index.ts';
import { codeHostAccount } from '../code-host/index.ts';
import { DEFAULT_LOCAL_ID } from '../identities/index.ts';
import { type Capability, perShell, type Shell } from '../shell/index.ts';
import { answers } from './answers.ts';
import { appsFolder, type CapabilityGate } from './capability-gate.ts';
import { processAnswers, processNews } from './processes.ts';
import { projectAnswers, projectsOf, removeProject } from './projects.ts';
import { rights } from './rights.ts';
import { WorkersAdapter } from './workers.ts';

export { requestRights } from './answers.ts';
export type { CapabilityGate } from './capability-gate.ts';
export { endWithoutRight, endWithRight, ownerOf } from './lifetime.ts';
export { openRegular } from './node-fs.ts';
export { Output } from './output.ts';
export { isProgramRunning } from './processes.ts';
export { confineAt, startAt, startPlace } from './projects.ts';
export { expandTilde } from './scoped-path.ts';

/** Checked before each use of the machine by a web app. */
export const gateOf = (shell: Shell): CapabilityGate => rights.of(shell).daemon.gate;

/** Resolves an app's path to the real file, if the app may use it. */
export const resolveForApp = (shell: Shell, { origin }: Pick<Caller, 'origin'>, path: string): Promise<string> =>
  rights.of(shell).daemon.gate.resolveFsPath(origin, path);

/** Nothing runs pages without a tab yet, so all requests are refused. */
const workers = perShell(
  (shell) =>
    new WorkersAdapter({
      manager: null,
      setBackgroundEnabled: (enabled) => setBackgroundEnabled(shell, enabled, 'workers'),
    }),
);

export const daemon: Capability = {
  name: 'rights of web apps',
  start: (shell) => void workers.of(shell).rehydrate(),
  calls: {
    ...answers,
    ...processAnswers,
    ...projectAnswers,
    'workers.register': ({ origin }, { path, boot }, shell) => workers.of(shell).register(origin, path, boot),
    'workers.unregister': ({ origin }, { id }, shell) => workers.of(shell).unregister(origin, id),
    'workers.list': ({ origin }, _, shell) => ({ ids: workers.of(shell).list(origin) }),
  },
  topics: processNews,
  isGranted: ({ origin }, grant, shell) => {
    const held = rights.of(shell).daemon.store.query(origin)[grant];
    return Array.isArray(held) ? held.length > 0 : held !== false && held !== 'none';
  },
  /** The next user must not inherit what the previous one allowed. Only the first account has such rights. */
  accountDeleted({ localId }, shell) {
    if (localId !== DEFAULT_LOCAL_ID) return;
    const { baseDir, daemon, audit } = rights.of(shell);
    for (const origin of daemon.store.origins()) daemon.revokePermissions(origin);
    audit.forget();
    codeHostAccount.of(shell).clearToken();
    void throwAwayFiles(baseDir, shell).catch((error: Error) =>
      console.error(`[rights] could not delete the files of removed apps in ${baseDir}: ${error.message}`),
    );
  },
  accountSignedOut({ localId }, shell) {
    if (localId === DEFAULT_LOCAL_ID) for (const window of shown.of(shell)) window.close();
  },
  commands: {
    'app-grants': async ({ shell }) => {
      await showAppGrants(shell);
      return { ok: true };
    },
  },
};

/** The next user's apps start without files. They may contain someone's work, so they go to the system's trash. */
async function throwAwayFiles(baseDir: string, { platform }: Shell): Promise<void> {
  const files = appsFolder(baseDir);
  if (!existsSync(files)) return;
  const aside = mkdtempSync(join(baseDir, 'deleted-'));
  const last = join(aside, 'Files of web apps');
  renameSync(files, last);
  await platform.system.moveToTrash(last);
  rmdirSync(aside);
}

/** Open windows with the permissions of the first account's apps. */
const shown = perShell(() => new Set<OwnWindow<AppGrants>>());

async function showAppGrants(shell: Shell): Promise<void> {
  const { daemon, audit, auditFile } = rights.of(shell);
  const account = codeHostAccount.of(shell);
  const window = await shell.platform.openWindow<AppGrants>('app-grants', {
    title: 'Web apps on this computer',
    width: 520,
    height: 560,
    resizable: true,
    given: { apps: grantedApps(shell), atCodeHost: account.hasToken() },
  });
  const show = () => window.say('apps', grantedApps(shell));
  const stop = daemon.store.on('changed', show);
  shown.of(shell).add(window);
  void window.answer.then(() => {
    stop();
    shown.of(shell).delete(window);
  });
  window.on('revoke', (origin) => daemon.revokePermissions(origin));
  window.on('remove-project', (id) => void removeProject(shell, id, window.window).finally(show));
  window.on('leave-code-host', () => {
    account.clearToken();
    window.say('at-code-host', account.hasToken());
  });
  window.on('show-audit', async () => {
    await audit.flush();
    const { dialogs, system } = shell.platform;
    if (!existsSync(auditFile)) return void dialogs.messageBox({ message: 'No web app has done anything here yet' });
    const problem = await system.openPath(auditFile);
    if (problem) await dialogs.messageBox({ message: 'The log could not be opened', detail: problem });
  });
}

function grantedApps(shell: Shell): GrantedApp[] {
  const { store } = rights.of(shell).daemon;
  const projects = projectsOf(shell);
  return [...new Set([...store.origins(), ...projects.keys()])].map((origin) => ({
    origin,
    grants: rowsOf(store.query(origin)),
    projects: projects.get(origin) ?? [],
  }));
}

const rowsOf = ({ fs, ...grant }: OriginGrant) => grantsFromDelta({ ...grant, ...(fs !== 'none' && { fs }) });
