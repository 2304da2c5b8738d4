import type { PageScripts } from '../../shared/page-scripts.ts';
import { isTrustedOrigin } from '../../shared/settings.ts';
import { lay } from '../laid.ts';
import { offerSystemPasskeys } from '../passkeys/system.ts';

const run: PageScripts['system-passkeys'] = (place, trust) =>
  lay(place, (host) => {
    if (!isTrustedOrigin(location.origin, trust)) offerSystemPasskeys(host); // the user's own apps use the browser's passkeys
  });
export default run;
