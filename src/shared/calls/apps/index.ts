/** Every call and every topic for the user's own apps, a file for each subject. */
import { webauthn } from './webauthn.ts';

export const APP_CALLS = { ...webauthn } as const;
export const APP_TOPICS = {} as const;
