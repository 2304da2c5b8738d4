/**
 * What the speech socket of the Quibnet service says. The browser first says who it is, then asks for one text at a time. Sound
 * comes as binary messages: the text's number in four bytes, then 16-bit samples of one channel, the lower byte first in both.
 */
export const SPEECH_PATH = '/speech';

export type SpeechRequest =
  | { token: string }
  | { speak: number; text: string; voice: string }
  /** Stops speaking the text with this number. */
  | { stop: number };

export type SpeechAnswer =
  | { ready: true; sampleRate: number }
  /** The character at `char` is spoken from this sample of the text's audio on. */
  | { mark: number; char: number; sample: number }
  | { end: number }
  | { failed: number; reason: string };
