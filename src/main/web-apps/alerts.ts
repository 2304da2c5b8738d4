/** How web apps get attention: alarms, a voice, and one notification that follows what is going on. */
import { join } from 'node:path';
import { quibDir } from '../base/paths.ts';
import { ulog } from '../base/ulog.ts';
import type { Caller } from '../calls/index.ts';
import { showNews, showSite } from '../notices/index.ts';
import { type AppCalls, perShell, type Shell, siteLife, tellApps } from '../shell/index.ts';
import { Alarms } from './alarms.ts';
import { Speech } from './speech.ts';

const LONGEST_S = 100 * 365 * 24 * 60 * 60;

export const alarms = perShell(
  (shell) =>
    new Alarms({
      file: join(quibDir(), 'alarms.json'),
      fire({ id, origin, title, body = '' }) {
        const identity = shell.identities.default;
        tellApps(shell, identity, 'alarm.fired', { id }, origin);
        void showNews(shell, identity, {
          from: new URL(origin).host,
          title: title || 'Alarm',
          body,
          isUrgent: true,
          clicked: () => showSite(shell, identity, origin),
        }).catch(notShown);
      },
    }),
);

const speech = perShell(
  (shell) => new Speech((state) => tellApps(shell, shell.identities.default, 'tts.state', { state })),
);
const endSpeech = perShell<() => void>(() => () => {});

/** Closes the notification about the current activity. */
const live = perShell<Promise<() => void> | null>(() => null);

export const alertCalls: AppCalls = {
  'alarm.schedule': ({ origin }, { id, delaySeconds, title, body }, shell) =>
    alarms.of(shell).schedule(origin, id, Math.min(LONGEST_S, Math.max(0, delaySeconds)), title, body),
  'alarm.cancel': ({ origin }, { id }, shell) => alarms.of(shell).cancel(origin, id),
  'alarm.playAudio': () => {},

  'tts.start'(caller, { text, voice }, shell) {
    speech.of(shell).start(text, voice);
    endSpeech.of(shell)();
    endSpeech.set(
      shell,
      siteLife.of(shell).endWith(caller, () => speech.of(shell).stop()),
    ); // nobody could stop the voice once the app's last page is gone
  },
  'tts.pause': (_caller, _, shell) => speech.of(shell).pause(),
  'tts.resume': () => {},
  'tts.stop': (_caller, _, shell) => speech.of(shell).stop(),

  'liveActivity.startWorkout': showWorkout,
  'liveActivity.updateWorkout': showWorkout,
  'liveActivity.endWorkout': (_caller, _, shell) => endLive(shell),
  'liveActivity.startCardio': showCardio,
  'liveActivity.updateCardio': showCardio,
  'liveActivity.endCardio': (_caller, _, shell) => endLive(shell),
};

type Activity = Record<string, unknown>;

function showWorkout(caller: Caller, { exerciseName, setIndex, totalSets }: Activity, shell: Shell): void {
  showLive(shell, caller, 'Workout', `${exerciseName || 'Workout'} · set ${setIndex ?? '?'}/${totalSets ?? '?'}`);
}

function showCardio(caller: Caller, { activityType, distanceMeters }: Activity, shell: Shell): void {
  showLive(shell, caller, 'Cardio', `${activityType || 'Cardio'} · ${Math.round(Number(distanceMeters) || 0)} m`);
}

function showLive(shell: Shell, { identity, origin }: Caller, title: string, body: string): void {
  const from = new URL(origin).host;
  const shown = showNews(shell, identity, {
    from,
    title,
    body,
    isUrgent: true,
    silent: true,
    group: 'live activity',
    clicked: () => showSite(shell, identity, origin),
  });
  shown.catch(notShown);
  live.set(shell, shown);
}

function endLive(shell: Shell): void {
  void live.of(shell)?.then(
    (close) => close(),
    () => {},
  );
  live.set(shell, null);
}

const notShown = (error: unknown) => ulog('notices', 'not shown', { error: String(error) }, 'error');
