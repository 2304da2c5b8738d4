/**
 * All capabilities of the main process, in the order in which they start and take part in the life of a window. A capability comes after
 * the ones that it builds on.
 */
import { accounts } from '../accounts/index.ts';
import { adblock } from '../adblock/index.ts';
import { autofill } from '../autofill/index.ts';
import { background } from '../background/index.ts';
import { browse } from '../browse/index.ts';
import { chat } from '../chat/index.ts';
import { configuration } from '../configuration/index.ts';
import { daemon } from '../daemon/index.ts';
import { demo } from '../demo/index.ts';
import { dock } from '../dock/index.ts';
import { downloads } from '../downloads/index.ts';
import { feedback } from '../feedback/index.ts';
import { extensions } from '../extensions/index.ts';
import { guard } from '../guard/index.ts';
import { history } from '../history/index.ts';
import { hosting } from '../hosting/index.ts';
import { browserImport } from '../import/index.ts';
import { inspect } from '../inspect/index.ts';
import { mcp } from '../mcp/index.ts';
import { media } from '../media/index.ts';
import { menu } from '../menu/index.ts';
import { native } from '../native/index.ts';
import { notices } from '../notices/index.ts';
import { pages } from '../pages/index.ts';
import { passkeys } from '../passkeys/index.ts';
import { passwords } from '../passwords/index.ts';
import { performance } from '../performance/index.ts';
import { permissions } from '../permissions/index.ts';
import { publish } from '../publish/index.ts';
import { push } from '../push/index.ts';
import { reader } from '../reader/index.ts';
import { serving } from '../serving/index.ts';
import { settingsWindows } from '../settings-windows/index.ts';
import { type Capability, shell } from '../shell/index.ts';
import { spelling } from '../spelling/index.ts';
import { sites } from '../sites/index.ts';
import { suggestions } from '../suggestions/index.ts';
import { sync } from '../sync/index.ts';
import { tabStorage } from '../tab-storage/index.ts';
import { tasks } from '../tasks/index.ts';
import { terminals } from '../terminals/index.ts';
import { threats } from '../threats/index.ts';
import { tools } from '../tools/index.ts';
import { translation } from '../translation/index.ts';
import { updates } from '../updates/index.ts';
import { webApps } from '../web-apps/index.ts';
import { windows } from '../windows/index.ts';
import { writing } from '../writing/index.ts';

export const capabilities: readonly Capability[] = [
  shell,
  configuration,
  dock, // before the accounts, which discard one still being added
  accounts,
  history,
  permissions,
  spelling,
  pages,
  writing,
  reader,
  translation,
  notices,
  windows,
  tabStorage,
  sites,
  feedback,
  threats, // before capabilities that would say less about the same page
  adblock, // a popup that is an ad needs no other reason
  downloads,
  guard, // still has the first say about downloads
  passwords,
  autofill,
  extensions,
  native,
  passkeys,
  sync,
  browserImport,
  menu,
  settingsWindows,
  media,
  inspect,
  performance,
  suggestions,
  background,
  push,
  tools,
  daemon,
  serving,
  browse,
  mcp,
  webApps,
  chat, // its links open as tabs, if the capabilities above allow it
  publish,
  terminals,
  tasks,
  hosting,
  updates,
  demo,
];
