/**
 * What stands in for a function of the engine in a page's own world has no way to the browser. It asks the world of our scripts,
 * which shares only the document with it, and that one asks on. The page can do the same, so the channel must not trust it.
 */

/** For the page's own world: the function that asks. A failure is answered with null, and a page that leaves is not answered. */
export const questionScript = (channel: string): string => `(${makeAsk})(${JSON.stringify(channel)})`;
/** For the world of our scripts. */
export const relayScript = (channel: string): string => `(${relay})(${JSON.stringify(channel)});`;

// biome-ignore lint/suspicious/noExplicitAny: what is answered is the channel's affair
export type Ask = (question: unknown) => Promise<any>;

// biome-ignore-start lint/suspicious/noExplicitAny: page globals are unknown here
function makeAsk(channel: string): Ask {
  const { document, CustomEvent } = globalThis as any;
  let last = 0;
  return (question) =>
    new Promise((resolve) => {
      const id = ++last;
      document.addEventListener(`${channel} ${id}`, ({ detail }: any) => resolve(JSON.parse(detail)), { once: true });
      document.dispatchEvent(new CustomEvent(channel, { detail: JSON.stringify([id, question]) }));
    });
}

function relay(channel: string): void {
  const { document, CustomEvent, quibHost } = globalThis as any;
  document.addEventListener(channel, async ({ detail }: any) => {
    const [id, question] = JSON.parse(detail);
    const answer = await quibHost.invoke(channel, question).catch(() => null);
    document.dispatchEvent(new CustomEvent(`${channel} ${id}`, { detail: JSON.stringify(answer) }));
  });
}
// biome-ignore-end lint/suspicious/noExplicitAny: see above
