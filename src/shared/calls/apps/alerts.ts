/** How a web app makes itself heard: alarms, a voice, and a notice that goes along with what is going on. */
import { z } from 'zod';
import { call, everyKind } from '../declared.ts';

const rule = { from: everyKind, accounts: 'first', grant: null } as const;
const nothing = () => z.unknown();
const text = (most: number) =>
  z
    .string()
    .catch('')
    .transform((value) => value.slice(0, most));
const activity = () => z.record(z.string(), z.unknown()).catch({});
const ongoing = () => call<void>()({ ...rule, perMinute: 120, takes: activity });

/** The longest argument a program accepts. */
const LONGEST_SPEECH = 30_000;

export const alerts = {
  'alarm.schedule': call<void>()({
    ...rule,
    perMinute: 120,
    takes: () =>
      z.object({ id: z.coerce.string().min(1).max(200), delaySeconds: z.number(), title: text(200), body: text(1000) }),
  }),
  /** Without an id, cancels all alarms of the app. */
  'alarm.cancel': call<void>()({ ...rule, takes: () => z.object({ id: z.coerce.string().nullish() }) }),
  'alarm.playAudio': call<void>()({ ...rule, takes: nothing }),
  /** "tts.state" reports the progress. */
  'tts.start': call<void>()({
    ...rule,
    perMinute: 60,
    takes: () => z.object({ text: z.string().max(LONGEST_SPEECH), voice: text(100) }),
  }),
  'tts.pause': call<void>()({ ...rule, takes: nothing }),
  'tts.resume': call<void>()({ ...rule, takes: nothing }),
  'tts.stop': call<void>()({ ...rule, takes: nothing }),
  'liveActivity.startWorkout': ongoing(),
  'liveActivity.updateWorkout': ongoing(),
  'liveActivity.endWorkout': ongoing(),
  'liveActivity.startCardio': ongoing(),
  'liveActivity.updateCardio': ongoing(),
  'liveActivity.endCardio': ongoing(),
};
