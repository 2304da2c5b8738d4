/**
 * Like other browsers, this one shows no questions of other sites' frames. They must not even reach the engine: Chromium 156 falls over
 * when a page goes away while a frame in another process has one open.
 */
import { standIn } from '../stand-in.ts';

export function refuseStrangeQuestions(): void {
  const { ancestorOrigins: above } = location;
  if (above.length === 0 || above[above.length - 1] === origin) return;
  standIn(window, 'alert', () => () => {});
  standIn(window, 'confirm', () => () => false);
  standIn(window, 'prompt', () => () => null);
}
