/**
 * The voices of the service. They speak if `espeak-ng` is installed. Otherwise, each word is a tone, so that everything else about
 * listening can still be heard.
 */
import { spawn } from 'node:child_process';
import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';
import { SPEECH_PATH, type SpeechAnswer, type SpeechRequest } from '../src/shared/speech.ts';
import type { Store } from './store.ts';

const SAMPLE_RATE = 22_050;
const LONGEST = 700;
/** Samples per message: a quarter of a second. */
const CHUNK = 5512;

type Voice = { id: string; name: string; gender: string; accent: string; style: string; tags: string[]; tone: number };
const voices: Voice[] = [
  {
    id: 'inworld-Ashley',
    name: 'Ashley',
    gender: 'female',
    accent: 'American',
    style: 'warm',
    tags: ['story'],
    tone: 220,
  },
  { id: 'inworld-Rowan', name: 'Rowan', gender: 'male', accent: 'British', style: 'calm', tags: ['news'], tone: 130 },
  {
    id: 'inworld-Isla',
    name: 'Isla',
    gender: 'female',
    accent: 'Scottish',
    style: 'bright',
    tags: ['story'],
    tone: 262,
  },
  {
    id: 'inworld-Marek',
    name: 'Marek',
    gender: 'male',
    accent: 'American',
    style: 'deep',
    tags: ['news', 'long'],
    tone: 98,
  },
];
/** Our voices' names in the system's speech program. */
const SPEAKERS: Record<string, string> = {
  'inworld-Ashley': 'en-us+f3',
  'inworld-Rowan': 'en-gb+m3',
  'inworld-Isla': 'en-gb-scotland+f2',
  'inworld-Marek': 'en-us+m7',
};

export const voiceList = (origin: string) => ({
  voices: voices.map(({ tone: _, ...voice }) => ({ ...voice, previewUrl: `${origin}/voices/${voice.id}.wav` })),
});

export async function voicePreview(id: string): Promise<Buffer | null> {
  const voice = voices.find((one) => one.id === id);
  if (!voice) return null;
  const samples = await say(`Hello, my name is ${voice.name}.`, voice);
  return wavFile(samples, SAMPLE_RATE);
}

export function speechSocket(store: Store): (request: IncomingMessage, socket: Socket, head: Buffer) => void {
  const server = new WebSocketServer({ noServer: true, maxPayload: 64 * 1024 });
  return (request, socket, head) => {
    if (URL.parse(request.url ?? '', 'https://x')?.pathname !== SPEECH_PATH) return void socket.destroy();
    server.handleUpgrade(request, socket, head, (client) => converse(client, store));
  };
}

function converse(client: WebSocket, store: Store): void {
  let isKnown = false;
  let current = 0;
  const tell = (answer: SpeechAnswer) => client.send(JSON.stringify(answer));
  const answer = async (request: SpeechRequest) => {
    if ('token' in request) {
      if (!store.account(request.token)) return client.close(4401, 'Sign in first.');
      isKnown = true;
      return tell({ ready: true, sampleRate: SAMPLE_RATE });
    }
    if (!isKnown) return client.close(4401, 'Sign in first.');
    if ('stop' in request) {
      if (current === request.stop) current = 0;
      return;
    }
    const { speak: id, text, voice: name } = request;
    current = id;
    const voice = voices.find((one) => one.id === name);
    if (!voice) return tell({ failed: id, reason: 'There is no such voice.' });
    if (typeof text !== 'string' || text.length > LONGEST) return tell({ failed: id, reason: 'The text is too long.' });
    let sample = 0;
    for (const { start, words } of sentences(text)) {
      const sound = await say(words, voice);
      if (current !== id) return;
      for (const { index } of words.matchAll(/\S+/g))
        tell({ mark: id, char: start + index, sample: sample + Math.round((index / words.length) * sound.length) });
      for (let at = 0; at < sound.length; at += CHUNK) client.send(frame(id, sound.subarray(at, at + CHUNK)));
      sample += sound.length;
    }
    tell({ end: id });
  };
  client.on('message', (data: RawData) => {
    let request: SpeechRequest;
    try {
      request = JSON.parse(String(data));
    } catch {
      return client.close(1003);
    }
    answer(request).catch(
      (error: Error) => 'speak' in request && tell({ failed: request.speak, reason: error.message }),
    );
  });
  client.on('close', () => (current = 0));
  client.on('error', () => client.terminate());
}

function frame(id: number, samples: Int16Array): Buffer {
  const message = Buffer.alloc(4 + samples.length * 2);
  message.writeUInt32LE(id);
  for (const [at, sample] of samples.entries()) message.writeInt16LE(sample, 4 + at * 2);
  return message;
}

const sentences = (text: string) =>
  [...text.matchAll(/[^.!?\n]*(?:[.!?\n]+\s*|$)/g)]
    .filter(([words]) => words.trim())
    .map(({ 0: words, index }) => ({ start: index, words }));

let canSpeak = true;

async function say(words: string, voice: Voice): Promise<Int16Array> {
  if (canSpeak) {
    try {
      return await speak(words, SPEAKERS[voice.id]!);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
      canSpeak = false; // the program is not installed
    }
  }
  return tones(words, voice.tone);
}

/** Speaks with the system's program, which uses the service's sample rate. */
function speak(words: string, speaker: string): Promise<Int16Array> {
  return new Promise((resolve, reject) => {
    const child = spawn('espeak-ng', ['--stdout', '-s', '165', '-v', speaker], { stdio: ['pipe', 'pipe', 'ignore'] });
    const chunks: Buffer[] = [];
    child.stdout.on('data', (chunk: Buffer) => chunks.push(chunk));
    child.on('error', reject).on('close', (code) => {
      const sound = Buffer.concat(chunks);
      if (code !== 0 || sound.length < 44) return reject(new Error(`espeak-ng ended with ${code}.`));
      resolve(new Int16Array(new Uint8Array(sound.subarray(44, sound.length - (sound.length % 2))).buffer));
    });
    child.stdin.on('error', () => {}).end(words);
  });
}

/** One tone per word, as long as the word, followed by a short silence. */
function tones(words: string, tone: number): Int16Array {
  const letters = Math.round(SAMPLE_RATE * 0.055);
  const sound = new Int16Array(words.length * letters);
  for (const { 0: word, index } of words.matchAll(/\S+/g)) {
    const length = word.length * letters;
    const pitch = (tone * (1 + (word.charCodeAt(0) % 7) / 14) * 2 * Math.PI) / SAMPLE_RATE;
    for (let at = 0; at < length; at++) {
      const edge = Math.min(1, at / 400, (length - at) / 400);
      sound[index * letters + at] = Math.sin(at * pitch) * edge * 6000;
    }
  }
  return sound;
}

export function wavFile(samples: Int16Array, sampleRate: number): Buffer {
  const head = Buffer.alloc(44);
  const size = samples.length * 2;
  head.write('RIFF', 0);
  head.writeUInt32LE(36 + size, 4);
  head.write('WAVEfmt ', 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(sampleRate, 24);
  head.writeUInt32LE(sampleRate * 2, 28);
  head.writeUInt16LE(2, 32);
  head.writeUInt16LE(16, 34);
  head.write('data', 36);
  head.writeUInt32LE(size, 40);
  return Buffer.concat([head, Buffer.from(samples.buffer, samples.byteOffset, size)]);
}
