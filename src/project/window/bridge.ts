/** Between the window's page and the program, in the world that no page reaches. */
import '../../shared/quib-host.ts';
import { STATE_CHANNEL, WISH_CHANNEL } from '../window-wire.ts';

quibHost.on(STATE_CHANNEL, (state) =>
  document.dispatchEvent(new CustomEvent(STATE_CHANNEL, { detail: JSON.stringify(state) })),
);
document.addEventListener(WISH_CHANNEL, (event) => quibHost.send(WISH_CHANNEL, (event as CustomEvent<string>).detail));
