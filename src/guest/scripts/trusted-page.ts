/** In the pages of the user's own apps, in their own world. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { isTrustedOrigin } from '../../shared/settings.ts';
import { lay } from '../laid.ts';
import { offerNative } from '../native.ts';
import { offerPasskeys } from '../passkeys/own-apps.ts';

const run: PageScripts['trusted-page'] = (place, trust) => {
  // A blank frame has the origin of its maker, and keeps this window for the next document of its site.
  if (!isTrustedOrigin(origin, trust)) return;
  lay(place, (host) => {
    offerNative(host);
    offerPasskeys(host);
  });
};
export default run;
