/** In the client that a window for projects shows, in its own world. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { lay } from '../laid.ts';
import { offerPublishViews } from '../publish-view.ts';
import { offerWindowApi } from '../window-api.ts';

const run: PageScripts['project-client'] = (place) =>
  lay(place, (host) => {
    if (top !== window) return;
    offerWindowApi(host, { hasWindow: true });
    offerPublishViews(host);
  });
export default run;
