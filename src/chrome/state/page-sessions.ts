/**
 * What the pages of sleeping tabs had in `sessionStorage`, by tab. The engine drops it with the page, but sites count on it for as long as
 * the tab is open: many keep their sign-in there. It stays in memory, like session cookies.
 */
import type { PageSession } from '../../shared/guest-wire.ts';

export const pageSessions = new Map<string, PageSession>();
