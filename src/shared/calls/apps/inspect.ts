/** The inspector's questions, for the user's own apps and devices that look into open pages. */
import { z } from 'zod';
import { call } from '../declared.ts';

const ask = () =>
  call<unknown>()({
    from: ['page', 'device'],
    accounts: 'first',
    grant: null,
    takes: () => z.record(z.string(), z.unknown()),
  });

export const inspectCalls = {
  'inspect.listTargets': ask(),
  'inspect.openTarget': ask(),
  'inspect.storage': ask(),
  'inspect.storage.set': ask(),
  'inspect.storage.remove': ask(),
  'inspect.network.buffer': ask(),
  'inspect.network.reload': ask(),
  'inspect.network.setCacheDisabled': ask(),
  'inspect.setThrottle': ask(),
  'inspect.screenshot': ask(),
  'inspect.eval': ask(),
  'inspect.expand': ask(),
  'inspect.console.buffer': ask(),
  'inspect.dom.capture': ask(),
  'inspect.dom.highlight': ask(),
  'inspect.element': ask(),
  'inspect.picker.set': ask(),
  'inspect.vitals': ask(),
  'inspect.profile': ask(),
  'inspect.perfVitals': ask(),
  'inspect.perfSnapshot': ask(),
  'inspect.perfUnload': ask(),
};
