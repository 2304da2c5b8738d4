/** The note that tells whether somebody is signed in, readable before anything else is loaded. */
import { join } from 'node:path';
import { readJson } from '../base/files.ts';

export const signedInFile = (userData: string): string => join(userData, 'signed-in.json');

/** When the sign-in expires, in seconds since 1970; 0 when nobody is signed in. */
export const signedInUntil = (userData: string): number =>
  readJson(signedInFile(userData), (value) => {
    const { until } = value as { until?: unknown };
    return typeof until === 'number' ? until : null;
  }) ?? 0;

export const isSignedIn = (userData: string): boolean => signedInUntil(userData) > Date.now() / 1000;
