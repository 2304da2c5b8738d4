import { Play, X } from 'lucide-react';
import { type CSSProperties, useEffect, useRef, useState } from 'react';
import { IconButton } from '../ui/icon-button.tsx';
import { useRootMark } from '../ui/root-mark.ts';
import { findVoices, loadVoices, type NarratorVoice, saveVoicePref, voiceTint, voiceTrait } from './voices.ts';

export function VoicePicker({ value, onChange }: { value: string; onChange(id: string): void }) {
  const [isOpen, setOpen] = useState(false);
  useRootMark('voices', isOpen);
  const [search, setSearch] = useState('');
  const [voices, setVoices] = useState<NarratorVoice[] | null>(null);
  const [problem, setProblem] = useState('');
  const box = useRef<HTMLDivElement>(null);
  const chip = useRef<HTMLButtonElement>(null);
  const preview = usePreview();
  const close = () => {
    setOpen(false);
    chip.current?.focus();
  };

  useEffect(() => {
    if (!isOpen || voices) return;
    const closed = new AbortController();
    loadVoices(closed.signal).then(setVoices, () => closed.signal.aborted || setProblem('Voices unavailable'));
    return () => closed.abort();
  }, [isOpen, voices]);

  useEffect(() => {
    if (!isOpen) return;
    const leave = ({ target }: globalThis.PointerEvent) => {
      if (!box.current?.contains(target as Node)) setOpen(false);
    };
    addEventListener('pointerdown', leave, true);
    return () => removeEventListener('pointerdown', leave, true);
  }, [isOpen]);

  const current = voices?.find(({ id }) => id === value);
  const trait = current && voiceTrait(current).split(' · ')[0];
  const shown = findVoices(voices ?? [], search);
  const pick = (id: string) => {
    onChange(id);
    saveVoicePref(id);
    close();
  };
  return (
    <div ref={box} className="voice" data-keeps-escape={isOpen || undefined}>
      <button
        ref={chip}
        type="button"
        className="voice-chip"
        title="Narrator voice"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <Swatch id={value} />
        <span className="cut">{current?.name ?? value.split(/[-/]/).at(-1)}</span>
        {trait ? <small className="cut">{trait}</small> : null}
      </button>
      {isOpen ? (
        <div
          className="voice-panel surface"
          onKeyDown={(event) => {
            if (event.key !== 'Escape') return;
            event.stopPropagation();
            close();
          }}
          role="dialog"
          aria-label="Narrator voice"
        >
          <label className="voice-search">
            <input
              // biome-ignore lint/a11y/noAutofocus: the panel opens to be searched
              autoFocus
              value={search}
              placeholder="search voices…"
              aria-label="Search voices"
              onChange={(event) => setSearch(event.target.value)}
            />
            {search ? (
              <IconButton label="Clear" onClick={() => setSearch('')}>
                <X />
              </IconButton>
            ) : null}
          </label>
          <ul className="scrolls">
            {shown.map((voice) => (
              <li key={voice.id} className={voice.id === value ? 'on' : ''}>
                <button type="button" aria-current={voice.id === value} onClick={() => pick(voice.id)}>
                  <Swatch id={voice.id} />
                  <span>
                    <b className="cut">{voice.name}</b>
                    <small className="cut">{voiceTrait(voice)}</small>
                  </span>
                </button>
                {voice.previewUrl ? (
                  <IconButton label={`Preview ${voice.name}`} onClick={() => preview(voice.previewUrl!)}>
                    <Play />
                  </IconButton>
                ) : null}
              </li>
            ))}
          </ul>
          {shown.length === 0 ? (
            <p className="voice-none">{problem || (voices ? 'No voices match.' : 'Loading voices…')}</p>
          ) : null}
        </div>
      ) : null}
    </div>
  );
}

function Swatch({ id }: { id: string }) {
  const [from, to] = voiceTint(id);
  const colours = { '--from': `hsl(${from} 62% 52%)`, '--to': `hsl(${to} 58% 42%)` } as CSSProperties;
  return <i className="voice-swatch" style={colours} />;
}

/** Plays one sample at a time, the same way as the narration: the engine may mute this page's audio elements. */
function usePreview(): (url: string) => void {
  const stop = useRef(() => {});
  useEffect(() => () => stop.current(), []);
  return (url) => {
    stop.current();
    const ended = new AbortController();
    const context = new AudioContext();
    stop.current = () => {
      ended.abort();
      if (context.state !== 'closed') void context.close();
    };
    const play = async () => {
      const reply = await fetch(url, { credentials: 'omit', signal: ended.signal });
      const buffer = await context.decodeAudioData(await reply.arrayBuffer());
      if (ended.signal.aborted) return;
      const sound = new AudioBufferSourceNode(context, { buffer });
      sound.connect(context.destination);
      sound.onended = stop.current;
      sound.start();
    };
    play().catch(stop.current); // a sample that doesn't play doesn't matter
  };
}
