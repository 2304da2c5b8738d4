/** In the pages of the user's own apps, in their own world. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { isTrustedOrigin } from '../../shared/settings.ts';
import { lay } from '../laid.ts';
import { preferDevices } from '../app-media.ts';
import { offerAppPush } from '../app-push.ts';
import { offerBadge, offerClipboard, offerPosition } from '../app-shims.ts';
import { offerNative } from '../native.ts';
import { offerPasskeys } from '../passkeys/own-apps.ts';
import { openPrepared } from '../prepared-popups.ts';
import { offerPublishViews } from '../publish-view.ts';
import { offerWindowApi } from '../window-api.ts';

const run: PageScripts['trusted-page'] = (place, trust, hasPosition) => {
  if (!isTrustedOrigin(origin, trust)) return;
  // A blank frame or popup has its creator's origin, and keeps this window for its site's next document. That document's first script would
  // run before ours, so everything is offered right away; requests from a blank document are refused.
  lay({ ...place, match: null, frames: null }, (host) => {
    offerNative(host);
    offerPasskeys(host);
    offerWindowApi(host);
    offerPublishViews(host);
    offerBadge(host);
    offerAppPush(host);
    offerClipboard(host);
    if (hasPosition) offerPosition(host);
    preferDevices(host);
    openPrepared(host);
  });
};
export default run;
