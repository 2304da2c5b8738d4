/** What the user has decided about the site of a page, for the functions that replace the engine's there. */
import { FOR_PAGE } from '../../shared/host-wire.ts';
import { SITE_DECISIONS } from '../../shared/page-notes.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';
import { lay } from '../laid.ts';

const run: PageScripts['site-decisions'] = (place, decisions) =>
  lay(place, (host) => host.send(FOR_PAGE, SITE_DECISIONS, decisions));
export default run;
