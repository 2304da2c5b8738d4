/** What the main menu shows of the whole program, and which browser the desktop opens links with. */
import { setTimeout as delay } from 'node:timers/promises';
import type { MenuInfo } from '../../shared/records.ts';
import { fetchAccountMenu, knownAccount, refreshAccount, searchEngine } from '../accounts/index.ts';
import { pageZoomPercent } from '../pages/index.ts';
import { type Capability, type CommandAnswer, perShell, type Shell, type ShellWindowContext } from '../shell/index.ts';

const DESKTOP_PATIENCE_MS = 150;

export const menu: Capability = {
  name: 'menu',
  commands: { 'menu-info': menuInfo, 'make-default-browser': makeDefaultBrowser },
};

async function menuInfo(context: ShellWindowContext): Promise<MenuInfo> {
  const { shell, isPrivate } = context;
  const own = { version: shell.version, zoomPct: pageZoomPercent(shell), platform: process.platform };
  if (isPrivate)
    return {
      ...own,
      searchQueryUrl: '',
      isDefaultBrowser: false,
      account: null,
      accountAvailable: false,
      localOnly: true,
      reason: 'private-window',
    };
  const [isDefaultBrowser, account] = await Promise.all([askForDefaultBrowser(shell), accountOf(context)]);
  return { ...own, searchQueryUrl: searchEngine.of(shell).prefix, isDefaultBrowser, account };
}

/** The menu opens with the last known account; if the service's answer differs, it follows as a patch. */
async function accountOf({ shell, localId, contentSession }: ShellWindowContext): Promise<MenuInfo['account']> {
  const known = knownAccount(shell, localId);
  if (!known) return fetchAccountMenu(shell, contentSession);
  void refreshAccount(shell, false, localId);
  return known;
}

/** Whether this is the default browser, as last reported by the desktop. */
const isDefault = perShell(() => false);

/** A desktop may take seconds to answer. The menu does not wait that long: it shows the last answer, and the new one next time. */
async function askForDefaultBrowser(shell: Shell): Promise<boolean> {
  const asked = shell.platform.system
    .isDefaultBrowser('http')
    .catch(() => false)
    .then((answer) => isDefault.set(shell, answer));
  await Promise.race([asked, delay(DESKTOP_PATIENCE_MS, undefined, { ref: false })]);
  return isDefault.of(shell);
}

async function makeDefaultBrowser({ shell }: ShellWindowContext): Promise<CommandAnswer<'make-default-browser'>> {
  const { system } = shell.platform;
  const ask = (question: Promise<boolean>) => question.catch(() => false);
  const ok = (await ask(system.makeDefaultBrowser('http'))) && (await ask(system.makeDefaultBrowser('https')));
  return { ok, isDefault: await ask(system.isDefaultBrowser('http')) };
}
