/** Before the code of an extension's background page. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { offerExtensionApi } from '../extension-api.ts';
import { lay } from '../laid.ts';

const run: PageScripts['extension-page'] = (place, facts) =>
  lay(place, (host) => {
    offerExtensionApi(host, facts, true);
    // Developers read the console in the browser's log, where uncaught errors would be missing.
    addEventListener('error', ({ error, message }) => console.error(error?.stack ?? message));
    addEventListener('unhandledrejection', ({ reason }) => console.error(reason?.stack ?? reason));
  });
export default run;
