/**
 * What the project client and the sidecar behind it say to each other. Each subject has its own table in this folder, from which both
 * sides get their types and checks. Nothing in this project runs it: client and sidecar are made elsewhere and import it from here.
 */
import type { z } from 'zod';
import { wrongFields } from '../../shared/wrong-fields.ts';
import { accountRequests } from './accounts.ts';
import { chatRequests } from './chat.ts';
import { collectionRequests } from './collections.ts';
import { fileRequests } from './files.ts';
import { gitRequests } from './git.ts';
import { languageRequests } from './language.ts';
import { planRequests } from './plans.ts';
import { processRequests } from './processes.ts';
import { projectRequests } from './projects.ts';
import { publishRequests } from './publish.ts';
import { searchRequests } from './search.ts';
import { settingsRequests } from './settings.ts';
import { worktreeRequests } from './worktrees.ts';

export const requests = {
  ...fileRequests,
  ...languageRequests,
  ...searchRequests,
  ...gitRequests,
  ...processRequests,
  ...projectRequests,
  ...chatRequests,
  ...worktreeRequests,
  ...planRequests,
  ...settingsRequests,
  ...accountRequests,
  ...collectionRequests,
  ...publishRequests,
};

/** One-way messages. There are none: the sidecar sends events instead. */
export const messages = {};

export type AppRegistry = { requests: typeof requests; messages: typeof messages };

export type RequestName = keyof typeof requests;
export type Side = 'input' | 'output';
/** A record as the sender writes it: fields with defaults are optional. */
export type Sent<Name extends RequestName, Part extends Side> = z.input<(typeof requests)[Name][Part]>;
/** A record as the receiver reads it, with defaults filled in. */
export type Read<Name extends RequestName, Part extends Side> = z.output<(typeof requests)[Name][Part]>;

/** Validates a request's input or output and fills in defaults, or reports which fields are wrong. */
export function readRecord<Name extends RequestName, Part extends Side>(
  name: Name,
  part: Part,
  value: unknown,
): { ok: true; value: Read<Name, Part> } | { ok: false; error: string } {
  const { data, error } = requests[name][part].safeParse(value);
  return error ? { ok: false, error: `${name}: ${wrongFields(error)}` } : { ok: true, value: data as Read<Name, Part> };
}
