/** The pages that a tab has been to. */
import { closedSafeUrl } from './history-url.ts';

/** Addresses, oldest first, and which of them the tab shows. */
export type Past = { entries: string[]; index: number };
/** The nearest ones behind the page at hand, oldest first, and ahead of it, nearest first. Left out when there are none. */
export type Stacks = { backStack?: string[]; fwdStack?: string[] };

const MOST_PAGES = 20;
/** A page can give itself addresses of megabytes. */
const MOST_TEXT = 10_000;

/** The nearest addresses around the page at hand. They end before a page that only a script could have written. */
export function nearPast({ entries, index }: Past): Stacks {
  const backStack = nearest(entries.slice(0, index).reverse()).reverse();
  const fwdStack = nearest(entries.slice(index + 1));
  return { ...(backStack.length > 0 && { backStack }), ...(fwdStack.length > 0 && { fwdStack }) };
}

/**
 * The addresses as a tab's record has them, which goes to the disk: without what lets others in. The window itself remembers them whole.
 */
export function storedStacks({ backStack, fwdStack }: Stacks): Stacks {
  const safe = (urls?: string[]) => urls?.map((url) => closedSafeUrl(url) ?? url);
  return { backStack: safe(backStack), fwdStack: safe(fwdStack) };
}

export const pastOf = (url: string, { backStack = [], fwdStack = [] }: Stacks): Past => ({
  entries: [...backStack, url, ...fwdStack],
  index: backStack.length,
});

function nearest(urls: string[]): string[] {
  let room = MOST_TEXT;
  const end = urls.findIndex((url, position) => {
    room -= url.length;
    return room < 0 || position >= MOST_PAGES || /^(about|data|blob|javascript):/.test(url);
  });
  return end < 0 ? urls : urls.slice(0, end);
}
