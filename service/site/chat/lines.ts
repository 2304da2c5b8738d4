/** The messages of the open conversation. */
import type { Chat, Line } from '../../chats.ts';
import { make } from '../app.ts';
import { pageCard, plate, withLinks } from './elements.ts';
import { attempt, followEnd, inPlace, said, stayAtEnd } from './screen.ts';
import { ask, MOST_LINES } from './service.ts';
import { chatOf, nameOf, opened, seedOf } from './state.ts';
import { drawUnsent } from './writing.ts';

/**
 * Measured from the line directly before, not from the start of the run: lines at 10:00, 10:04 and
 * 10:08 by one person share a single header. A gap of exactly five minutes starts a new one.
 */
const SAME_BREATH_MS = 5 * 60_000;

// New lines are appended, and existing ones are not redrawn: the user may be reading or copying there.
let drawn = { id: null as string | null, lines: [] as Line[] };

export function drawLines(chat: Chat): void {
  const { id, lines, areLinesHere, hasEarlier } = opened;
  // Earlier messages put a different line first, which forces a full redraw, as does another
  // conversation.
  const isSame = drawn.id === id && drawn.lines[0]?.id === lines[0]?.id;
  const last = isSame ? drawn.lines.at(-1) : undefined;
  if (drawn.id !== id) followEnd(true);
  drawn = { id, lines };
  if (last) {
    // With a and b drawn and a, b, c now known, the index is 1 and only c is appended. Passing
    // `last` on lets c continue b's day and header.
    const index = lines.findIndex((line) => line.id === last.id);
    said.append(...lineRows(lines.slice(index + 1), last));
    drawUnsent(chat.id);
    return stayAtEnd();
  }
  const hello = chat.kind === 'self' ? 'Only you can read what you write here.' : `Say hello to ${chat.title}.`;
  const empty = areLinesHere
    ? make('p', { className: 'empty', textContent: hello })
    : make('p', { className: 'empty later', textContent: 'Loading messages…' });
  inPlace(() => {
    said.replaceChildren(
      ...(hasEarlier ? [make('p', { className: 'note' }, earlier)] : []),
      ...(lines.length ? lineRows(lines) : [empty]),
    );
    drawUnsent(chat.id);
  });
}

const earlier = make('button', { type: 'button', textContent: 'Earlier messages' });
earlier.onclick = async () => {
  const { id } = opened;
  earlier.disabled = true;
  const before = await attempt(() => ask('lines', { id, before: opened.lines[0]?.id }));
  earlier.disabled = false;
  const chat = chatOf(id);
  // The user may have opened another conversation during the request; these lines must not end up
  // in it.
  if (!before || !chat || id !== opened.id) return;
  // A full batch suggests that there are more, so the button can remain once when the batch was
  // exactly the last.
  opened.hasEarlier = before.length === MOST_LINES;
  opened.lines = [...before, ...opened.lines];
  followEnd(false);
  // Without drawn lines, `drawLines` redraws everything, even if the batch was empty and only the
  // button has to go. Keeping the id stops it from following the end again.
  drawn = { id, lines: [] };
  drawLines(chat);
};

/** `last` is the line before them. */
function lineRows(some: Line[], last?: Line): HTMLElement[] {
  let day = last && dayOf(last.at);
  let before = last?.by ? last : null;
  return some.flatMap((line) => {
    const { id, by, at, text, share, hasPicture } = line;
    const rows: HTMLElement[] = [];
    // A new day also ends the run, so lines at 23:59 and 00:01 by one person both get a header.
    if (dayOf(at) !== day) {
      day = dayOf(at);
      const label = make('small', { className: 'day', textContent: day });
      label.dataset.at = String(at);
      rows.push(label);
      before = null;
    }
    // A line without an author is a plain note, and whoever writes next gets a header again.
    if (by === null) {
      before = null;
      return [...rows, make('p', { className: 'note', textContent: text })];
    }
    const goesOn = before?.by === by && at - before.at < SAME_BREATH_MS;
    before = line;
    const words = make('div');
    if (!goesOn)
      words.append(
        make(
          'header',
          {},
          make('b', { className: 'cut', dir: 'auto', textContent: nameOf(by) }),
          make('time', { textContent: new Date(at).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' }) }),
        ),
      );
    if (text) words.append(make('p', { dir: 'auto' }, ...withLinks(text)));
    if (share) words.append(pageCard(share, { picture: hasPicture ? `/chats/picture/${id}` : undefined }));
    return [
      ...rows,
      make(
        'div',
        { className: `line ${goesOn ? 'more' : ''}` },
        ...(goesOn ? [] : [plate(seedOf(by), nameOf(by))]),
        words,
      ),
    ];
  });
}

function dayOf(at: number): string {
  const day = new Date(at);
  // Midnights are compared, not the times themselves. Rounding is needed because a day is 23 or 25
  // hours long when the clocks change: 23 / 24 is 0.96, which still counts as one day.
  const days = Math.round((new Date().setHours(0, 0, 0, 0) - new Date(at).setHours(0, 0, 0, 0)) / 86_400_000);
  if (days === 0 || days === 1) return days === 0 ? 'Today' : 'Yesterday';
  return day.toLocaleDateString('en', { weekday: 'short', day: 'numeric', month: 'short' });
}

// A conversation may stay open for days.
setInterval(() => {
  for (const label of said.querySelectorAll<HTMLElement>('.day')) {
    const day = dayOf(Number(label.dataset.at));
    // Written only when it differs, as when 'Today' turns into 'Yesterday', so that unchanged
    // labels are left alone.
    if (label.textContent !== day) label.textContent = day;
  }
}, 60_000);
