/**
 * For apps that put a project online. The provider's pages lie over a part of the app's own page, where the user signs in by hand; the
 * app then leads through them. They share a storage that no other page has.
 */
import { type Contents, PAGE_WORLD, type PageOver, type Session } from '../../platform/index.ts';
import { log } from '../base/ulog.ts';
import { type PageCaller, Refusal } from '../calls/index.ts';
import { allowNextOf } from '../guard/index.ts';
import { type AppCalls, attachPageOver, type Capability, perShell, type Shell } from '../shell/index.ts';
import { openLoginWindow } from './login-window.ts';
import { runSteps, waitForValue } from './steps.ts';

const PUBLISH_PARTITION = 'persist:publish';

const sessionOf = perShell((shell): Session => {
  const session = shell.platform.sessions.of(PUBLISH_PARTITION);
  const identity = shell.identities.default;
  shell.eachCapability((capability) => capability.storageOpened?.({ session, identity }, shell));
  return session;
});

/** By the numbers of their pages. */
const viewsOf = perShell(() => new Map<number, PageOver & { below: Contents }>());

const calls: AppCalls = {
  'publish:view-open'(caller, { url, place }, shell) {
    const context = caller.page.window && shell.contextOf(caller.page.window);
    if (!context) throw new Refusal('context', 'A provider’s page needs a window around it');
    const { page: below } = caller;
    const view = shell.platform.contents.createOver(below, {
      session: sessionOf.of(shell),
      url: webAddress(url),
      place,
    });
    const { contents } = view;
    const { id } = contents;
    const views = viewsOf.of(shell);
    views.set(id, { ...view, below });
    contents.once('destroyed', () => {
      views.delete(id);
      caller.tell('publish:view', { id, event: 'close' });
    });
    contents.on('dom-ready', () => caller.tell('publish:view', { id, event: 'dom-ready' }));
    attachPageOver(context, contents, below);
    return { id };
  },
  'publish:view-change'(caller, { id, url, place }, shell) {
    const view = viewOf(shell, caller, id);
    if (place) view?.move(place);
    if (url !== undefined) void view?.contents.load(webAddress(url)).catch(() => {}); // it has gone
  },
  'publish:view-close': (caller, { id }, shell) => viewOf(shell, caller, id)?.contents.close(),

  'publish:execute-js'(_caller, { guestId, code }, shell) {
    const page = resolveWebContent(shell, guestId, 'publish:execute-js');
    if (typeof code !== 'string' || !code) throw new Error('publish:execute-js: empty code');
    allowNextOf(shell, page);
    return page.run(code, { world: PAGE_WORLD, gesture: true });
  },
  'publish:run-click-sequence'(_caller, { guestId, actions }, shell) {
    const page = resolveWebContent(shell, guestId, 'publish:run-click-sequence');
    if (!Array.isArray(actions)) throw new Error('publish:run-click-sequence: actions must be an array');
    return runSteps(page, actions, { log, allow: () => allowNextOf(shell, page) });
  },
  'publish:wait-for-selector'(_caller, { guestId, ...wanted }, shell) {
    const page = resolveWebContent(shell, guestId, 'publish:wait-for-selector');
    if (!Array.isArray(wanted.selectors) || wanted.selectors.length === 0)
      throw new Error('publish:wait-for-selector: empty selector list');
    return waitForValue(page, wanted, log);
  },
  async 'publish:read-cookie'(_caller, { name }, shell) {
    if (typeof name !== 'string' || !name) throw new Error('publish:read-cookie: missing name');
    const [first] = await sessionOf.of(shell).cookies.get({ name });
    return first?.value ?? '';
  },
  'publish:clear-session': (_caller, _, shell) => sessionOf.of(shell).clearStorage(),

  'github:open-login-window': (caller, { authorizeUrl }, shell) =>
    openLoginWindow(shell, sessionOf.of(shell), authorizeUrl, caller.page.window),
};

export const publish: Capability = { name: 'publishing', calls };

function resolveWebContent(shell: Shell, id: unknown, channel: string): Contents {
  const page = typeof id === 'number' ? shell.platform.contents.byId(id) : null;
  if (!page || page.destroyed || page.session !== sessionOf.of(shell))
    throw new Error(`${channel}: webview ${String(id)} gone`);
  return page;
}

/** Only the page over which it lies may move it. */
function viewOf(shell: Shell, { page }: PageCaller, id: number): PageOver | null {
  const view = viewsOf.of(shell).get(id);
  return view?.below === page ? view : null;
}

function webAddress(text: string): string {
  const url = URL.parse(text);
  if (!url || !/^https?:$/.test(url.protocol)) throw new Refusal('invalid', 'A provider’s page has a web address');
  return url.href;
}
