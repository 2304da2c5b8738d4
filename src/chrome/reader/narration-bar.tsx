/*
 * Connects a narration to the controls at the foot of the reader. ReaderTTS creates a narration
 * for the body and ends it when the body changes or the bar goes away; until it exists, an empty
 * footer takes its place. Bar reads the narration's state as an external store and passes clicks,
 * slider moves, and voice choices back to it, so the position is kept in the narration and not
 * here.
 */
import { Pause, Play } from 'lucide-react';
import { type CSSProperties, useEffect, useState, useSyncExternalStore } from 'react';
import { IconButton } from '../ui/icon-button.tsx';
import { useRootMark } from '../ui/root-mark.ts';
import { Narration } from './narration.ts';
import { VoicePicker } from './voice-picker.tsx';
import './narration.css';

/** Reads the article in `body` aloud. */
export function ReaderTTS({ body }: { body: HTMLElement }) {
  const [narration, setNarration] = useState<Narration | null>(null);
  useRootMark('narration');
  useEffect(() => {
    let made: Narration | null = null;
    // Cleanup covers both cases: a frame still to come is cancelled, and a narration already made
    // is ended through this variable.
    const frame = requestAnimationFrame(() => setNarration((made = new Narration(body))));
    return () => {
      cancelAnimationFrame(frame);
      made?.end();
    };
  }, [body]);
  return narration ? <Bar narration={narration} /> : <footer className="narration" />;
}

function Bar({ narration }: { narration: Narration }) {
  const { isListening, at, length, voice } = useSyncExternalStore(narration.subscribe, narration.read);
  // At least 1, so that an empty text gives 0% and not 0 / 0.
  const most = Math.max(1, length);
  const share = `${Math.round((at / most) * 100)}%`;
  return (
    <footer className="narration" data-id="narration">
      <IconButton label={isListening ? 'Pause' : 'Listen'} disabled={length === 0} onClick={() => narration.toggle()}>
        {isListening ? <Pause /> : <Play />}
      </IconButton>
      <input
        type="range"
        aria-label="Reading position"
        min={0}
        max={most}
        value={at}
        style={{ '--done': share } as CSSProperties}
        onChange={(event) => narration.scrub(Number(event.target.value))}
        onPointerUp={() => narration.release()}
        onKeyUp={() => narration.release()}
      />
      <output>{share}</output>
      <VoicePicker value={voice} onChange={(id) => narration.speakWith(id)} />
    </footer>
  );
}
