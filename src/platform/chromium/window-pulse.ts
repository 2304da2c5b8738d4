/** Checks now and then whether a window's own page still responds. That page checks its guests itself. */
import type { Page } from './page.ts';

const PERIOD_MS = 5000;
/** How many checks in a row may go unanswered before the window counts as hung: a busy machine is slow too. */
const MOST_OWED = 2;

export function watchPulse(page: Page): void {
  let isAsked = false;
  let owed = 0;
  const answered = () => {
    isAsked = false;
    owed = 0;
    page.setHanging(false);
  };
  const look = () => {
    if (!page.target || !page.url) return; // the window is still being opened
    if (isAsked) {
      if (++owed >= MOST_OWED) page.setHanging(true);
      return;
    }
    isAsked = true;
    void page.run('0').then(answered, answered); // a page that is navigating is not hung either
  };
  const timer = setInterval(look, PERIOD_MS).unref();
  page.disposables.defer(() => clearInterval(timer));
}
