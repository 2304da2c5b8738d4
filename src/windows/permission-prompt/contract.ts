import type { GrantRow } from '../../shared/grants.ts';

/** One of the user's apps requests access to this machine. */
export type PermissionPrompt = {
  name: 'permission-prompt';
  given: {
    /** Host and port. */
    host: string;
    grants: GrantRow[];
    /** Must be typed before "Allow" works; empty if a click is enough. */
    word: string;
  };
  /** The height that the window needs to show everything. */
  says: { height: [pixels: number] };
  hears: Record<string, never>;
  answer: boolean;
};
