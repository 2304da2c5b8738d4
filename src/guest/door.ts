/**
 * Between the world of our scripts, which alone can talk to the main process, and our scripts in other worlds of the same
 * document. They share nothing but the document's own objects, so they meet once, by an event with a secret name before the page's
 * first script, and talk from then on through an object that nobody else has.
 *
 * There are two doors, since the page's own world cannot be trusted: what comes from there may be the page's words, whoever seems to
 * say them, and is marked as such.
 */
import {
  type Doors,
  FOR_PAGE,
  GUARDED_FEATURES,
  type HostMessage,
  LONGEST_MESSAGE,
  LONGEST_PLEA,
  type Plea,
} from '../shared/host-wire.ts';
import { putTogether, takeApart } from '../shared/long-texts.ts';
import type { PageHost } from '../shared/quib-host.ts';
import type { Voice } from './host.ts';

const TO_US = 'out';
const FROM_US = 'in';
/** Carries long text for the next message, as a string that both worlds share without copying. */
const TEXT_TO_US = 'text-out';
const TEXT_FROM_US = 'text-in';
/** Contains no arrays, since the page may have changed how those are serialized. */
type DoorMessage = {
  kind: 'invoke' | 'send' | 'listen';
  id: number;
  channel: string;
  args: Record<number, unknown>;
};
type Listener = (...args: unknown[]) => void;
/** A page that sends requests in a loop would block the main process for everyone else. */
const MOST_AT_ONCE = 1000;

/**
 * For a script in another world: works like `quibHost`. In a page's own world, it only uses functions saved before the page could change
 * them, and never reads anything that a page could have put on a prototype. That rules out most of the language.
 */
export function throughDoor(door: string): PageHost {
  const { CustomEvent, Error, Promise, queueMicrotask, reportError } = globalThis;
  const { apply } = Reflect;
  const { defineProperty, freeze } = Object;
  const { dispatchEvent } = EventTarget.prototype;
  const detailOf = Object.getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')!.get!;

  const way = new EventTarget();
  const waiting = { __proto__: null } as unknown as Record<number, [(value: unknown) => void, (error: Error) => void]>;
  const listeners = { __proto__: null } as unknown as Record<string, Record<number, Listener>>;
  let lastId = 0;

  const post = (kind: DoorMessage['kind'], id: number, channel: string, args: unknown[]) => {
    const given = { __proto__: null } as unknown as Record<number, unknown>;
    for (let index = 0; index < args.length; index++) given[index] = args[index] ?? null;
    const long = { __proto__: null } as unknown as Record<number, string>;
    let count = 0;
    const head = takeApart({ __proto__: null, kind, id, channel, args: given }, (text) => {
      long[count++] = text;
    });
    const hand = (name: string, detail: string) =>
      apply(dispatchEvent, way, [new CustomEvent(name, { __proto__: null, detail } as CustomEventInit)]);
    for (let index = 0; index < count; index++) hand(TEXT_TO_US, long[index]!);
    hand(TO_US, head);
  };
  const receive = (message: HostMessage) => {
    if (message[0] === 'reply') {
      const request = waiting[message[1]];
      delete waiting[message[1]];
      if (message[2]) request?.[0](message[3]);
      else {
        const error = new Error(`${message[3]}`);
        if (message[4]) defineProperty(error, 'code', { __proto__: null, value: message[4] } as PropertyDescriptor);
        request?.[1](error);
      }
      return;
    }
    const known = listeners[message[1]];
    for (const id in known) {
      try {
        apply(known[id as unknown as number]!, undefined, message[2]);
      } catch (error) {
        reportError(error);
      }
    }
  };
  let texts = { __proto__: null } as unknown as Record<number, string>;
  let count = 0;
  way.addEventListener(TEXT_FROM_US, (event) => {
    texts[count++] = apply(detailOf, event, []);
  });
  way.addEventListener(FROM_US, (event) => {
    const head = apply(detailOf, event, []);
    const own = texts;
    texts = { __proto__: null } as unknown as Record<number, string>;
    count = 0;
    let at = 0;
    // While a listener runs, the page could reach our object through `window.event`.
    apply(queueMicrotask, globalThis, [() => receive(putTogether(head, () => own[at++]!) as HostMessage)]);
  });
  dispatchEvent.call(window, new FocusEvent(door, { relatedTarget: way }));

  return freeze({
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise<unknown>((resolve, reject) => {
        const id = ++lastId;
        waiting[id] = [resolve, reject];
        post('invoke', id, channel, args);
      }),
    send: (channel: string, ...args: unknown[]) => post('send', 0, channel, args),
    on(channel: string, listener: Listener) {
      const id = ++lastId;
      let known = listeners[channel];
      if (!known) {
        known = listeners[channel] = { __proto__: null } as unknown as Record<number, Listener>;
        post('listen', 0, channel, []);
      }
      known[id] = listener;
      return () => void delete known[id];
    },
  });
}

/** Runs in our own world. `isOurs` tells whether a site may say more than others. */
export function keepDoors(doors: Doors, voice: Voice, isOurs: () => boolean): void {
  const open = (
    door: string,
    enter: (message: DoorMessage, args: unknown[], tell: (...message: HostMessage) => void) => void,
  ) =>
    addEventListener(door, (event) => {
      const way = (event as FocusEvent).relatedTarget!;
      const tell = (...message: HostMessage) => {
        const long: string[] = [];
        const head = takeApart(message, (text) => void long.push(text));
        for (const detail of long) way.dispatchEvent(new CustomEvent(TEXT_FROM_US, { detail }));
        way.dispatchEvent(new CustomEvent(FROM_US, { detail: head }));
      };
      if (door === doors.page) voice.hearForPage((channel, args) => tell('event', channel, args));
      const said = (event: Event) => String((event as CustomEvent<unknown>).detail);
      let texts: string[] = [];
      way.addEventListener(TEXT_TO_US, (event) => void texts.push(said(event)));
      way.addEventListener(TO_US, (event) => {
        const [head, own] = [said(event), texts];
        texts = [];
        const length = own.reduce((sum, text) => sum + text.length, head.length);
        const message = putTogether(head, () => own.shift() ?? '') as DoorMessage;
        const isTooLong = length > (door === doors.own || isOurs() ? LONGEST_MESSAGE : LONGEST_PLEA);
        if (isTooLong) tell('reply', Number(message.id), false, 'The message is too long.');
        else enter(message, Object.assign([], message.args), tell);
      });
    });
  const answer = (id: number, reply: Promise<unknown>, tell: (...message: HostMessage) => void) =>
    reply.then(
      (value) => tell('reply', id, true, value),
      ({ message, code }: Error & { code?: string }) => tell('reply', id, false, message, code),
    );

  open(doors.own, ({ kind, id, channel }, args, tell) => {
    if (kind === 'listen') quibHost.on(channel, (...news) => tell('event', channel, news));
    else if (channel === FOR_PAGE) voice.tellPage(String(args[0]), args.slice(1));
    else if (kind === 'send') quibHost.send(channel, ...args);
    else void answer(id, quibHost.invoke(channel, ...args), tell);
  });
  let unanswered = 0;
  open(doors.page, ({ kind, id, channel }, args, tell) => {
    if (kind === 'send') voice.send(String(channel), args, plea());
    if (kind !== 'invoke') return;
    if (unanswered === MOST_AT_ONCE) return tell('reply', id, false, 'Too many requests are pending.');
    unanswered++;
    void answer(id, voice.invoke(String(channel), args, plea()), tell).finally(() => unanswered--);
  });
}

type WithPolicy = Document & { featurePolicy: { allowsFeature(name: string): boolean } };

const plea = (): Plea => ({
  pressed: navigator.userActivation.isActive,
  features: GUARDED_FEATURES.filter((name) => (document as WithPolicy).featurePolicy.allowsFeature(name)),
});
