import { type App, CALM } from './app.ts';
import type { Page } from './page.ts';

/** Presses a button of a question in the frame. A question takes no answer until it could be read. */
export const answer = async (frame: Page, label: string) => {
  await frame.find(`text=${label}`);
  await frame.run(CALM);
  await frame.click(`text=${label}`);
};

/**
 * Goes on typing in the window while something wants to ask, and says whether a small window came within the word. One that came after
 * a pause, which a busy machine makes, does not count.
 */
export async function isAskedWithin(word: string, app: App, frame: Page): Promise<boolean> {
  let last = performance.now();
  let isFluent = true;
  for (const letter of word) {
    await frame.type(letter);
    await new Promise((resolve) => setTimeout(resolve, 100));
    const isAsked = (await app.questions()) > 0;
    isFluent &&= performance.now() - last < 600;
    if (isAsked && isFluent) return true;
    last = performance.now();
  }
  return false;
}
