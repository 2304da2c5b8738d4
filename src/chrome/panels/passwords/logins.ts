/** What the panel asks the vault, and how the answers are worded. */
import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import type { CredentialMetadata } from '../../../shared/bridge/passwords.ts';
import type { RouteAnswer } from '../../../shared/bridge/bridge-port-protocol.ts';
import { idInUse } from '../../state/refs.ts';

/** What the panel says after an action. With a `rollbackId`, the action can still be undone. */
export type Notice = { text: string; isError?: true; rollbackId?: string };
export const problem = (text: string): Notice => ({ text, isError: true });

const FAILED = { ok: false, error: 'failed' } as const;
export type Asked<Answer> = Answer | typeof FAILED;

/** The response to a request; a failure if the main process sent none. */
export async function asked<Answer>(request: Promise<Answer>): Promise<Asked<NonNullable<Answer>>> {
  try {
    return (await request) ?? FAILED;
  } catch {
    return FAILED;
  }
}

type Logins = Asked<RouteAnswer<'vantle:passwords:list'>>;

/** How many logins are requested at a time: enough to fill any window. Thousands would slow down the frame for nothing. */
const PART = 100;

/** The logins that the panel opens with at this site, until the vault changes. */
let known: { site: string | undefined; answer: Logins } | null = null;
let hearsChanges = false;

function remember(site: string | undefined, answer: Logins): void {
  known = answer.ok ? { site, answer } : null;
  if (hearsChanges) return;
  hearsChanges = true;
  vantle.onPasswordsChanged(() => {
    known = null;
  });
}

/**
 * The logins that match the query, as far as the user has scrolled, and at least up to the one for `site`. Updated when pages and other
 * windows save some.
 */
export function useLogins(query: string, ids: string[] | null, site: string | undefined) {
  const [answer, setAnswer] = useState<Logins | null>(() => (known?.site === site ? (known?.answer ?? null) : null));
  const [parts, setParts] = useState(1);
  const asks = useRef(0);
  const reload = useCallback(async () => {
    const mine = ++asks.current;
    const next = await asked(
      vantle.passwords.list({ query, limit: parts * PART, ...(!query && { site }), ...(ids && { ids }) }),
    );
    if (mine !== asks.current) return;
    setAnswer(next);
    if (!query && !ids && parts === 1) remember(site, next);
  }, [query, ids, parts, site]);
  // Request the logins before the panel first paints, so that the rows appear with it.
  useLayoutEffect(() => {
    void reload();
    return vantle.onPasswordsChanged(() => void reload());
  }, [reload]);
  const logins = answer?.ok ? answer.credentials : null;
  const total = answer?.ok ? answer.total : 0;
  return {
    logins,
    total,
    error: answer?.ok === false ? answer.error : null,
    reload,
    more: () => {
      if (logins && logins.length < total) setParts(Math.floor(logins.length / PART) + 1);
    },
  };
}

/** The message for an error; null if the user canceled the action. */
const reading = (error: string, words: Record<string, string>, otherwise: string): Notice | null =>
  error === 'cancelled' ? null : problem(words[error] ?? otherwise);

export async function savePage(tabId: string | null): Promise<Notice | null> {
  const answer = await asked(vantle.passwords.capture({ webContentsId: idInUse(tabId) }));
  if (answer.ok) return null;
  const words = {
    'no-login-form': 'No filled login form was found in the selected page or its same-origin frames.',
  };
  return reading(answer.error, words, 'The login could not be saved from this page.');
}

export async function generateForPage(tabId: string | null): Promise<Notice | null> {
  const answer = await asked(vantle.passwords.generateForPage({ webContentsId: idInUse(tabId) }));
  if (answer.ok) return null;
  const words = {
    'no-password-form': 'No eligible password form was found in the selected top-level page.',
    'not-filled':
      'The page changed before filling. The generated password is safely stored and can be filled from this list.',
  };
  return reading(answer.error, words, 'A password could not be generated for this page.');
}

export async function fillPage(tabId: string | null, { id, origin }: CredentialMetadata): Promise<Notice | null> {
  const answer = await asked(vantle.passwords.autofill({ webContentsId: idInUse(tabId), id, origin }));
  if (answer.ok) return null;
  const words = {
    'origin-mismatch': 'This login belongs to a different HTTPS origin.',
    'no-login-form': 'No eligible login form was found in the selected page or its same-origin frames.',
  };
  return reading(answer.error, words, 'The login could not be filled on this page.');
}

export async function undoImport(rollbackId: string): Promise<Notice> {
  const answer = await asked(vantle.passwords.importUndo({ rollbackId }));
  if (answer.ok) return { text: 'Password import undone.' };
  return problem(
    answer.error === 'vault-changed'
      ? 'Undo was refused because the password vault changed after import.'
      : 'The password import can no longer be undone.',
  );
}
