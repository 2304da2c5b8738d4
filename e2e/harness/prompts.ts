import type { Page } from './page.ts';

/** Presses a button of a question in the frame. A question takes no answer until it could be read. */
export const answer = async (frame: Page, label: string) => {
  await frame.run('new Promise((resolve) => setTimeout(resolve, 700))');
  await frame.click(`text=${label}`);
};
