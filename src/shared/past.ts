/** The pages that a tab has been to. */
import { closedSafeUrl } from './history-url.ts';

/** Addresses, oldest first, and the index of the one that the tab shows. */
export type Past = { entries: string[]; index: number };
/**
 * The addresses closest to the current page: those behind it, oldest first, and those ahead of it, nearest first. Left out if there are
 * none.
 */
export type Stacks = { backStack?: string[]; fwdStack?: string[] };

const MOST_PAGES = 20;
/** Pages can give themselves addresses of several megabytes. */
const MOST_TEXT = 10_000;

/** The addresses closest to the current page. They stop before any page that only a script could have written. */
export function nearPast({ entries, index }: Past): Stacks {
  const backStack = nearest(entries.slice(0, index).reverse()).reverse();
  const fwdStack = nearest(entries.slice(index + 1));
  return { ...(backStack.length > 0 && { backStack }), ...(fwdStack.length > 0 && { fwdStack }) };
}

/** The addresses as saved to disk in a tab's record: without anything that grants access. The window itself remembers them in full. */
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
