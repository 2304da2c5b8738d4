/** When what a web app has started must end. */
import type { OriginGrant } from '../../shared/grants.ts';
import type { Caller } from '../calls/index.ts';
import { type Shell, siteLife } from '../shell/index.ts';
import { rights } from './rights.ts';

/** Names the owner of what a site has started. All pages of one site are the same owner, so each finds what another one started. */
export const ownerOf = ({ identity, origin }: Pick<Caller, 'identity' | 'origin'>): string =>
  `${identity.id} ${origin}`;

/** `end` is called with the last page of the caller's site, and when the user takes the right back. The result forgets it. */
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

/** Ends something that goes on without a page, once the user takes the right back. */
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
