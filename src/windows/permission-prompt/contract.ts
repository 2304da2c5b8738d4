import type { GrantRow } from '../../shared/grants.ts';

/** An app of the user asks for this machine. */
export type PermissionPrompt = {
  name: 'permission-prompt';
  given: {
    /** Host and port. */
    host: string;
    grants: GrantRow[];
    /** Typed by hand before "Allow" works; empty when a press is enough. */
    word: string;
  };
  /** How high the window must be to show everything. */
  says: { height: [pixels: number] };
  hears: Record<string, never>;
  answer: boolean;
};
