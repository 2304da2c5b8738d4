/** What plays in a page, for the frame and for the desktop's media keys. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { players } from '../players.ts';

const LONGEST_TEXT = 300;
const LARGEST_ARTWORK = 180_000;

const run: PageScripts['media-snapshot'] = () => {
  const all = players();
  const active = Math.max(
    0,
    all.findIndex(({ paused }) => !paused),
  );
  const { currentTime, duration } = all[active] ?? { currentTime: Number.NaN, duration: Number.NaN };
  const { metadata } = navigator.mediaSession;
  return {
    metadata: metadata && {
      title: clean(metadata.title),
      artist: clean(metadata.artist),
      album: clean(metadata.album),
      artwork: picture(metadata.artwork[0]?.src),
    },
    playerCount: Math.min(all.length, 100),
    isCall: all.some(({ srcObject }) => srcObject instanceof MediaStream),
    activePlayerIndex: Math.min(active, 99),
    currentTime: Number.isFinite(currentTime) ? currentTime : null,
    duration: Number.isFinite(duration) && duration > 0 ? duration : null,
  };
};
export default run;

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what goes
const clean = (text: string): string =>
  text
    .replace(/[\0-\x1f\x7f]/g, '')
    .trim()
    .slice(0, LONGEST_TEXT);

/** The artwork of what is playing, if the page has it as a data URL: nothing is downloaded for it. */
const picture = (address = ''): string | null =>
  address.length <= LARGEST_ARTWORK && /^data:image\/(?:png|jpeg|webp);base64,[a-z0-9+/]+=*$/i.test(address)
    ? address
    : null;
