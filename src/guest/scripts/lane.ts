/**
 * Runs in documents of the user's own apps, in the world of our scripts: opens a socket to the main process once either side has a lot
 * to say. From then on, everything that the document says goes through it, because messages would otherwise arrive in a different order.
 */
import { LANE_WANTED, LONG_TEXT } from '../../shared/host-wire.ts';
import { Lane } from '../../shared/lane.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';

const run: PageScripts['lane'] = () => {
  const narrow = (text: string) => globalThis.quibSend!(text);
  /** Messages waiting for the socket. */
  let early: string[] = [];
  const wait = (text: string) => void early.push(text);
  const useNarrow = () => {
    quibConnect(narrow);
    for (const text of early.splice(0)) narrow(text);
  };

  const widen = (address: string | null) => {
    if (address === null) {
      useNarrow();
      return Promise.resolve(false);
    }
    quibConnect(wait);
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const socket = new WebSocket(address);
    const lane = new Lane((text) => socket.send(text), quibReceive);
    socket.onopen = () => {
      quibConnect((text) => void lane.say(text));
      for (const text of early.splice(0)) void lane.say(text);
      resolve(true);
    };
    socket.onmessage = ({ data }) => lane.heard(data as string);
    socket.onclose = () => {
      resolve(false);
      if (globalThis.quibWiden !== widen) return; // the window already shows its next document
      early = [...lane.rest().map(({ text }) => text), ...early];
      useNarrow();
    };
    return promise;
  };
  globalThis.quibWiden = widen;
  quibConnect((text) => {
    if (text.length < LONG_TEXT) return narrow(text);
    early.push(text);
    quibConnect(wait);
    narrow(LANE_WANTED);
  });
};
export default run;
