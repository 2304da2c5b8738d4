import type { GrantRow } from '../../shared/grants.ts';

/** Which web apps may use this machine, and the way to take it back. */
export type AppGrants = {
  name: 'app-grants';
  given: { apps: GrantedApp[] };
  says: { revoke: [origin: string]; 'show-audit': [] };
  hears: { apps: [GrantedApp[]] };
  answer: never;
};
export type GrantedApp = { origin: string; grants: GrantRow[] };
