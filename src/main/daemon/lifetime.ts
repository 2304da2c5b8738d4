/** When what a web app has started must end. */
import type { OriginGrant } from '../../shared/grants.ts';
import type { Caller } from '../calls/index.ts';
import { type Shell, siteLife } from '../shell/index.ts';
import { rights } from './rights.ts';

/** Whose it is: what one page of a site has started, the others find. */
export const ownerOf = ({ identity, origin }: Caller): string => `${identity.id} ${origin}`;

/** `end` is called with the last page of the caller's site, and when the user takes the right back. The result forgets it. */
export function endWithRight(
  shell: Shell,
  caller: Caller,
  isHeld: (grant: OriginGrant) => boolean,
  end: () => void,
): () => void {
  const { store } = rights.of(shell).daemon;
  const stops = [
    siteLife.of(shell).endWith(caller, end),
    store.on('changed', (origin) => {
      if (origin === caller.origin && !isHeld(store.query(origin))) end();
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
