/** Before the code of an extension's background page. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { offerExtensionApi } from '../extension-api.ts';
import { lay } from '../laid.ts';

const run: PageScripts['extension-page'] = (place, facts) => lay(place, (host) => offerExtensionApi(host, facts, true));
export default run;
