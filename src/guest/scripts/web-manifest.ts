/** Gathers what a page says about itself as an app. */
import type { PageScripts } from '../../shared/page-scripts.ts';

const LONGEST = 1_000_000;

const run: PageScripts['web-manifest'] = async (guess) => {
  let manifestUrl = href('link[rel~="manifest"][href]');
  let manifest = manifestUrl ? await read(manifestUrl) : null;
  const guessed = !manifest && guess;
  if (guessed) {
    manifestUrl = new URL('/manifest.json', location.href).href;
    manifest = await read(manifestUrl);
  }
  return {
    manifest,
    guessed,
    manifestUrl: manifest ? manifestUrl : '',
    pageTitle: document.title,
    pageThemeColor: document.querySelector<HTMLMetaElement>('meta[name="theme-color"]')?.content ?? '',
    appleTouchIconHref: href('link[rel~="apple-touch-icon"]'),
    faviconHref: href('link[rel~="icon"]'),
  };
};
export default run;

const href = (selector: string): string => document.querySelector<HTMLLinkElement>(selector)?.href ?? '';

async function read(address: string): Promise<unknown> {
  try {
    const reply = await fetch(address, { credentials: 'include' });
    const content = reply.ok ? await reply.text() : '';
    return content.length <= LONGEST ? JSON.parse(content) : null;
  } catch {
    return null;
  }
}
