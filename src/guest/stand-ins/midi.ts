/** Chromium 156 refuses MIDI devices to embedded pages without asking anyone, so we ask the user first. */

import { USE_MIDI } from '../../shared/page-questions.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { standIn } from '../stand-in.ts';

export function offerMidi(host: PageHost): void {
  standIn(
    Navigator.prototype,
    'requestMIDIAccess',
    (engine) =>
      async function (options) {
        await host.invoke(USE_MIDI).catch(() => null);
        return engine.call(this, options); // which refuses on its own if access was not granted
      },
  );
}
