/** The voices of the Quibnet speech service, and the one that somebody likes. */
import { ask } from '../host/vantle.ts';
import { settings } from '../state/boot-record.ts';
import { pageStorage } from '../state/storage.ts';

export type NarratorVoice = {
  id: string;
  name: string;
  gender?: string;
  style?: string;
  accent?: string;
  age?: string;
  description?: string;
  tags?: string[];
  previewUrl?: string;
};

export const VOICE_PREF = 'reader.voice';
export const DEFAULT_VOICE = 'inworld-Ashley';

export function loadVoicePref(): string {
  try {
    return pageStorage().getItem(VOICE_PREF) || DEFAULT_VOICE;
  } catch {
    return DEFAULT_VOICE;
  }
}

export function saveVoicePref(id: string): void {
  try {
    pageStorage().setItem(VOICE_PREF, id);
  } catch {} // if storage is full, the choice lasts as long as the window
}

export const voiceTrait = ({ gender, style, accent, age, description = '' }: NarratorVoice): string =>
  [gender, style, accent, age].filter(Boolean).join(' · ') || description;

/** Two hues that identify a voice. */
export function voiceTint(id: string): [number, number] {
  let hash = 0;
  for (let at = 0; at < id.length; at++) hash = (Math.imul(hash, 31) + id.charCodeAt(at)) >>> 0;
  const hue = hash % 360;
  return [hue, (hue + 40 + (hash % 60)) % 360];
}

export function findVoices(voices: NarratorVoice[], search: string): NarratorVoice[] {
  const wanted = search.trim().toLowerCase();
  return voices.filter((voice) =>
    [voice.name, voiceTrait(voice), ...(voice.tags ?? [])].some((text) => text.toLowerCase().includes(wanted)),
  );
}

export async function loadVoices(signal: AbortSignal): Promise<NarratorVoice[]> {
  const token = await ask('quib-token');
  if (typeof token !== 'string' || !token) throw new Error('Nobody is signed in.');
  const reply = await fetch(`${settings().serviceOrigin}/request`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
    body: JSON.stringify({ op: 'voiceList', input: { includeCloned: true } }),
    signal,
  });
  if (!reply.ok) throw new Error(`The service answered ${reply.status}.`);
  const { voices } = await reply.json();
  return Array.isArray(voices)
    ? voices.filter((voice) => typeof voice?.id === 'string' && typeof voice.name === 'string')
    : [];
}
