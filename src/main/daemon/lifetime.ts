/** When what a web app has started must end. */
import type { OriginGrant } from '../../shared/grants.ts';
import type { Caller } from '../calls/index.ts';
import { type Shell, siteLife } from '../shell/index.ts';
import { rights } from './rights.ts';

/**
 * Identifies the owner of programs that a site has started. All pages of a site are the same owner, so each finds what another one started.
 */
export const ownerOf = ({ identity, origin }: Pick<Caller, 'identity' | 'origin'>): string =>
  `${identity.id} ${origin}`;

/** Calls `end` when the last page of the caller's site closes, or when the user revokes the right. Call the result to unsubscribe. */
export function endWithRight(
  shell: Shell,
  caller: Caller,
  isHeld: (grant: OriginGrant) => boolean,
  end: () => void,
): () => void {
  const stops = [siteLife.of(shell).endWith(caller, end), endWithoutRight(shell, caller.origin, isHeld, end)];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Ends something that runs without a page when the user revokes the right. */
export function endWithoutRight(
  shell: Shell,
  origin: string,
  isHeld: (grant: OriginGrant) => boolean,
  end: () => void,
): () => void {
  const { store } = rights.of(shell).daemon;
  return store.on('changed', (changed) => {
    if (changed === origin && !isHeld(store.query(origin))) end();
  });
}
