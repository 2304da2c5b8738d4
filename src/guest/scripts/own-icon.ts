/** Reads an icon of the page's own site. */
import type { PageScripts } from '../../shared/page-scripts.ts';

const run: PageScripts['own-icon'] = async (url, maxBytes) => {
  const reply = await fetch(url, { credentials: 'omit', signal: AbortSignal.timeout(10_000) });
  const icon = reply.ok ? await reply.blob() : null;
  if (!icon?.type.startsWith('image/') || !icon.size || icon.size > maxBytes) return null;
  const reader = new FileReader();
  return new Promise((resolve) => {
    reader.onloadend = () => resolve(reader.result as string | null);
    reader.readAsDataURL(icon);
  });
};
export default run;
