import { type App, CALM } from './app.ts';
import type { Page } from './page.ts';

/** Clicks a button of a prompt in the frame. Prompts accept no answer until there was time to read them. */
export const answer = async (frame: Page, label: string) => {
  await frame.find(`text=${label}`);
  await frame.run(CALM);
  await frame.click(`text=${label}`);
};

/**
 * Types on in the window while a prompt is pending, and returns whether it appeared in the middle of the word. After a pause, which happens
 * on a busy machine, it does not count.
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
