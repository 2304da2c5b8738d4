import type { GrantRow } from '../../shared/grants.ts';

/** Which web apps may use this machine, and the way to take it back. */
export type AppGrants = {
  name: 'app-grants';
  /** `atCodeHost`: the user's account at the code host is connected. */
  given: { apps: GrantedApp[]; atCodeHost: boolean };
  says: { revoke: [origin: string]; 'remove-project': [id: string]; 'show-audit': []; 'leave-code-host': [] };
  hears: { apps: [GrantedApp[]]; 'at-code-host': [boolean] };
  answer: never;
};
export type GrantedApp = {
  origin: string;
  grants: GrantRow[];
  /** Projects whose programs run under an account of their own. These accounts stay when the app's rights are taken back. */
  projects: { id: string; folder: string; account: string }[];
};
