/**
 * A page that opens a window without a click gets none. Pages expect null in that case, and then ask people to allow popups, but the
 * engine returns a window that is closed a moment later.
 */
import { SITE_DECISIONS, type SiteDecisions } from '../../shared/page-notes.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { standIn } from '../stand-in.ts';

export function tellRefusedPopups(host: PageHost): void {
  let isAllowed = false;
  host.on(SITE_DECISIONS, (decisions) => {
    isAllowed = (decisions as SiteDecisions).popups;
  });
  const known = new WeakSet<Window>();
  const { userActivation } = navigator;
  standIn(
    window,
    'open',
    (open) =>
      function (...given) {
        const mayOpen = isAllowed || userActivation.isActive;
        const opened = open.apply(this, given);
        if (opened && !mayOpen && !known.has(opened) && isNew(opened)) return null;
        if (opened) known.add(opened);
        return opened;
      },
  );
}

/** Whether the window was just opened, as opposed to an existing one with that name. */
function isNew(opened: Window): boolean {
  try {
    return opened.top === opened && opened !== window && opened.location.href === 'about:blank';
  } catch {
    return false; // another site's
  }
}
