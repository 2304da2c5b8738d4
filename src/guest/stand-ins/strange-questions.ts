/**
 * Like other browsers, this one shows no questions from frames of other sites. They must not even reach the engine: Chromium 156 crashes
 * if a page goes away while a frame in another process has a question open.
 */
import { standIn } from '../stand-in.ts';

export function refuseStrangeQuestions(): void {
  const { ancestorOrigins: above } = location;
  if (above.length === 0 || above[above.length - 1] === origin) return;
  standIn(window, 'alert', () => () => {});
  standIn(window, 'confirm', () => () => false);
  standIn(window, 'prompt', () => () => null);
}
