/**
 * Between the world of our scripts, which alone can talk to the main process, and our scripts in other worlds of the same
 * document, the page's own included. The worlds share nothing but what belongs to the page, so what they say are events on its
 * window: a frame's first document is replaced by one of its own site, and only the window stays. The page does not know their
 * name, and can neither speak nor listen.
 */
import type { HostMessage, PageMessage } from '../shared/host-wire.ts';
import type { QuibHost } from '../shared/quib-host.ts';
import { makeHost } from './host.ts';

type DoorMessage = PageMessage | [kind: 'listen', id: 0, channel: string];

/** For a script in another world: the same as `quibHost` there. */
export function throughDoor(door: string): QuibHost {
  // Taken now, since a page could replace each of them and so learn the name.
  const dispatch = window.dispatchEvent.bind(window);
  const { CustomEvent, Reflect } = globalThis;
  const { apply } = Reflect;
  const detailOf = Object.getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')!.get!;
  const post = (message: DoorMessage) =>
    dispatch(new CustomEvent(door, { __proto__: null, detail: JSON.stringify(message) } as CustomEventInit));

  const { host, receive } = makeHost(post, (channel) => post(['listen', 0, channel]));
  addEventListener(`${door} in`, (event) => receive(JSON.parse(apply(detailOf, event, []))));
  return host;
}

/** In the world of our scripts. `mayAsk` looks at what the main process cannot see, before it is asked. */
export function keepDoor(door: string, mayAsk: (channel: string, question: unknown) => boolean): void {
  const tell = (...message: HostMessage) =>
    dispatchEvent(new CustomEvent(`${door} in`, { detail: JSON.stringify(message) }));
  addEventListener(door, (event) => {
    const [kind, id, channel, args = []] = JSON.parse((event as CustomEvent<string>).detail) as DoorMessage;
    if (kind === 'listen') quibHost.on(channel, (...news) => tell('event', channel, news));
    else if (kind === 'send') quibHost.send(channel, ...args);
    else if (!mayAsk(channel, args[0])) tell('reply', id, true, null);
    else
      quibHost.invoke(channel, ...args).then(
        (value) => tell('reply', id, true, value),
        ({ message, code }: Error & { code?: string }) => tell('reply', id, false, message, code),
      );
  });
}
