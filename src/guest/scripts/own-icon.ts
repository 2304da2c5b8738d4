/** Reads an icon of the page's own site. */
import { mayBeIcon } from '../../shared/icon-type.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';

const run: PageScripts['own-icon'] = async (url, maxBytes) => {
  // The engine has usually loaded it for the tab already.
  const reply = await fetch(url, { cache: 'force-cache', signal: AbortSignal.timeout(10_000) });
  const icon = reply.ok ? await reply.blob() : null;
  if (!icon || !mayBeIcon(icon.type) || !icon.size || icon.size > maxBytes) return null;
  const reader = new FileReader();
  return new Promise((resolve) => {
    reader.onloadend = () => resolve(reader.result as string | null);
    reader.readAsDataURL(icon);
  });
};
export default run;
