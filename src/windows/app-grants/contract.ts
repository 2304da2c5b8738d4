import type { GrantRow } from '../../shared/grants.ts';

/** The web apps that may use this machine, with a way to revoke access. */
export type AppGrants = {
  name: 'app-grants';
  /** `atCodeHost`: whether the user's account at the code host is connected. */
  given: { apps: GrantedApp[]; atCodeHost: boolean };
  says: { revoke: [origin: string]; 'remove-project': [id: string]; 'show-audit': []; 'leave-code-host': [] };
  hears: { apps: [GrantedApp[]]; 'at-code-host': [boolean] };
  answer: never;
};
export type GrantedApp = {
  origin: string;
  grants: GrantRow[];
  /** Projects whose programs run under their own accounts, which remain when the app's access is revoked. */
  projects: { id: string; folder: string; account: string }[];
};
