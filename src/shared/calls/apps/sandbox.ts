/** A project of an app can have its own system account, which its programs run under. */
import { z } from 'zod';
import { call, everyKind } from '../declared.ts';

export type SandboxStatus = {
  supported: boolean;
  initialized: boolean;
  platform: string;
  /** The account's name. */
  username: string | null;
};
/** Refusals are returned as answers, for an app to show. */
export type SandboxChange = { ok: true } | { ok: false; error: string };

const rule = { from: everyKind, accounts: 'first', grant: null } as const;
const change = {
  ...rule,
  perMinute: 10,
  takes: () => z.object({ projectId: z.string(), projectDir: z.string() }),
} as const;

export const sandbox = {
  'sandbox.status': call<SandboxStatus>()({ ...rule, takes: () => z.object({ projectId: z.string() }) }),
  'sandbox.initialize': call<SandboxChange>()(change),
  'sandbox.teardown': call<SandboxChange>()(change),
};
