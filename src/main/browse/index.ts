/** Lets web apps read and use pages that nobody sees, signed in as the user. */
import type { Caller } from '../calls/index.ts';
import { endWithRight, gateOf } from '../daemon/index.ts';
import { type Capability, perShell, type Shell } from '../shell/index.ts';
import { BrowseHost } from './browse-host.ts';
import { BrowseManager } from './browse-manager.ts';

/**
 * The sites of a shell share one host, and with it the engine, the page limit and the cookies of
 * the default identity. Only the manager tells their pages apart. Nothing waits for the engine to
 * stop when that identity ends.
 */
const manager = perShell((shell) => {
  const { platform, identities } = shell;
  const host = new BrowseHost(platform.openUnseen, identities.default.session.cookies);
  identities.default.ends.defer(() => void host.end());
  return new BrowseManager(gateOf(shell), host);
});

/**
 * Ties a page to the caller's `browse` right. The manager passes in an `end` that aborts the
 * signal of the page, and calls the returned function once the page no longer needs watching.
 */
const lifeOf = (shell: Shell, caller: Caller) => (end: () => void) =>
  endWithRight(shell, caller, ({ browse }) => browse, end);

/**
 * Only `extract` and `open` create pages, so only they need `lifeOf`. Most other calls go through
 * `use`, which throws before the host is reached if the permission is missing or the page belongs
 * to another origin. They name the id twice because the host knows no origins and would accept any
 * id.
 */
export const browse: Capability = {
  name: 'unseen pages of web apps',
  calls: {
    'browse.extract': (caller, { url, opts }, shell) =>
      manager.of(shell).extract(caller.origin, url, opts, lifeOf(shell, caller)),
    'browse.open': (caller, { url, opts }, shell) =>
      manager.of(shell).open(caller.origin, url, opts, lifeOf(shell, caller)),
    'browse.navigate': ({ origin }, { id, url, opts }, shell) => manager.of(shell).navigate(origin, id, url, opts),
    'browse.click': ({ origin }, { id, selector }, shell) => manager.of(shell).use(origin, id).click(id, selector),
    'browse.type': ({ origin }, { id, selector, text, opts }, shell) =>
      manager.of(shell).use(origin, id).type(id, selector, text, opts),
    'browse.waitForSelector': ({ origin }, { id, selector, timeoutMs }, shell) =>
      manager.of(shell).use(origin, id).waitForSelector(id, selector, timeoutMs),
    'browse.content': ({ origin }, { id, opts }, shell) => manager.of(shell).use(origin, id).content(id, opts.format),
    'browse.links': ({ origin }, { id }, shell) => manager.of(shell).use(origin, id).links(id),
    'browse.eval': ({ origin }, { id, expression }, shell) => manager.of(shell).use(origin, id).eval(id, expression),
    'browse.screenshot': ({ origin }, { id }, shell) => manager.of(shell).use(origin, id).screenshot(id),
    'browse.info': ({ origin }, { id }, shell) => manager.of(shell).use(origin, id).info(id),
    'browse.close': ({ origin }, { id }, shell) => manager.of(shell).close(origin, id),
  },
};
