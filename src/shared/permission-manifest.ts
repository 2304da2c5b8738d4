/** The words in which web apps ask for what only the browser can give, and where each of them is offered. */
export type Availability = 'always' | 'trusted-only' | 'unavailable';

type Entry = {
  key: string;
  /** 2: accesses files, programs, or the network of this machine. */
  tier: 1 | 2;
  /** Native channels; "fs.*" stands for all whose names start with "fs.". */
  channels: readonly string[];
  availability: Readonly<Record<'ios' | 'android' | 'desktop', Availability>>;
};

const entry = <Key extends string>(
  key: Key,
  tier: 1 | 2,
  channels: readonly string[] = [],
  ios: Availability = 'always',
  android: Availability = 'always',
) => ({ key, tier, channels, availability: { ios, android, desktop: 'always' } }) as const satisfies Entry;

export const PERMISSION_MANIFEST = {
  states: ['allow', 'block', 'pending'],
  /** The user must type this before a dangerous request can be allowed. */
  dangerConfirmWord: 'yes',
  capabilities: [
    entry('notifications', 1, ['push.*', 'alarm.*']),
    entry('geolocation', 1, ['gps.*']),
    entry('camera', 1),
    entry('microphone', 1),
    entry('clipboard-read', 1, ['clipboard.read']),
    entry('badge', 1, ['badge.*']),
    entry('share', 1, ['system.share']),
    entry('wakeLock', 1, ['wakeLock.*']),
    entry('orientation', 1, ['orientation.*']),
    entry('storage', 1),
    entry('tts', 1, ['tts.*']),
    entry('desktop', 1),
    entry('fs', 2, ['fs.*'], 'trusted-only'),
    entry('process', 2, ['process.*'], 'unavailable'),
    entry('secrets', 2, ['secrets.*'], 'trusted-only'),
    entry('net', 2, ['net.*'], 'trusted-only'),
    entry('serve', 2, ['serve.*'], 'trusted-only'),
    entry('workers', 2, ['workers.*'], 'unavailable'),
    entry('mcp', 2, ['mcp.*']),
    entry('terminal', 2, ['terminal.*']),
    entry('sandbox', 2, ['sandbox.*']),
    entry('browse', 2, ['browse.*'], 'trusted-only'),
  ],
} as const;

export type CapabilityKey = (typeof PERMISSION_MANIFEST)['capabilities'][number]['key'];

export const DANGER_CONFIRM_WORD: string = PERMISSION_MANIFEST.dangerConfirmWord;
