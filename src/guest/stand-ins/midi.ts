/** Chromium 156 refuses musical instruments to embedded pages without asking anybody, so the user is asked by us first. */

import { USE_MIDI } from '../../shared/page-questions.ts';
import type { QuibHost } from '../../shared/quib-host.ts';

export function offerMidi(host: QuibHost): void {
  const engine = globalThis.Navigator.prototype.requestMIDIAccess;
  if (!engine) return; // not in plain http pages
  Navigator.prototype.requestMIDIAccess = async function requestMIDIAccess(options) {
    await host.invoke(USE_MIDI).catch(() => null);
    return engine.call(this, options); // which refuses by itself what was not allowed
  };
}
