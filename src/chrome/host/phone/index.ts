/** The app has put its own `vantle` into the page before the frame starts. */
import type { Host } from '../host.ts';
import { ask, tell } from '../vantle.ts';
import { mobileHistory, mobileRecentlyClosed } from './pushed-lists.ts';

export const host: Host = {
  ask,
  tell,
  historySize: 2_000_000, // characters; the web view stores five million for the entire frame
  get bridge() {
    return vantle;
  },
  desktop: null,
  phone: { ask, tell, history: mobileHistory, recentlyClosed: mobileRecentlyClosed },
};
