/*
 * Shows the log of the inspected page and runs what is typed below it. Console takes the lines
 * from the shared page object, filters them by document, level and words, and draws the newest
 * through ConsoleLine. Prompt hands an expression up to Console, which passes it to page.evaluate
 * without using the result; what was typed and what came back are drawn as lines of that same
 * list. The list follows new lines as long as it is scrolled to its end.
 */
import { ChevronRight, Trash2 } from 'lucide-react';
import { type KeyboardEvent, memo, useLayoutEffect, useRef, useState } from 'react';
import { IconButton } from '../../ui/icon-button.tsx';
import { type Line, useSeenPage } from './seen-page.ts';
import { Filter, Pick } from './tools.tsx';
import { Value } from './value.tsx';

/** How many lines are drawn; older ones can still be found by searching. */
const SHOWN = 500;
const LEVELS = { all: 'All levels', error: 'Errors', warn: 'Warnings', info: 'Messages', debug: 'Verbose' };
type Level = keyof typeof LEVELS;
/** What was typed in the console, across all pages, newest last. */
const typed: string[] = [];

export function Console() {
  const page = useSeenPage();
  const [words, setWords] = useState('');
  const [level, setLevel] = useState<Level>('all');
  const [keeps, setKeeps] = useState(false);
  const list = useRef<HTMLDivElement>(null);
  // A ref and not state, because scrolling must not draw the list again. It starts as true, so the
  // console opens at the newest line.
  const isAtEnd = useRef(true);

  const wanted = words.toLowerCase();
  // The index is compared with page.cleared, so this has to run over the whole list and not over a
  // part of it. Keep log brings back cleared lines as well as those of earlier documents. Typed
  // lines and results pass any level but still have to contain the words.
  const lines = page.lines.filter(
    (line, index) =>
      (keeps || (index >= page.cleared && line.document >= page.document)) &&
      (level === 'all' || !('entry' in line) || levelOf(line.entry.level) === level) &&
      (!wanted || textOf(line).toLowerCase().includes(wanted)),
  );
  // Without a dependency list this runs after every drawing, whatever caused it, and before the
  // browser paints, so the list doesn't visibly jump.
  useLayoutEffect(() => {
    if (isAtEnd.current) list.current!.scrollTop = list.current!.scrollHeight;
  });
  return (
    <div className="inspect-view" data-id="inspect-console">
      <div className="panel-tools">
        <IconButton label="Clear console" onClick={() => page.clearLines()}>
          <Trash2 />
        </IconButton>
        <Filter label="Filter messages" words={words} onChange={setWords} />
        <Pick label="Level" value={level} options={LEVELS} onPick={setLevel} />
        <label data-tip="Include messages from earlier pages in this tab">
          <input type="checkbox" checked={keeps} onChange={() => setKeeps(!keeps)} />
          Keep log
        </label>
      </div>
      <div
        ref={list}
        className="inspect-lines scrolls"
        role="log"
        onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
          // Eight pixels of tolerance count as the end. With a height of 300 and contents of 1000,
          // a scrollTop of 693 still follows new lines, and 692 doesn't.
          isAtEnd.current = scrollTop + clientHeight > scrollHeight - 8;
        }}
      >
        {lines.slice(-SHOWN).map((line) => (
          <ConsoleLine key={line.key} line={line} />
        ))}
        {lines.some((line) => !('entry' in line) || line.entry.level !== 'page') ? null : (
          <p className="panel-empty">{wanted || level !== 'all' ? 'No matching messages.' : 'No messages yet.'}</p>
        )}
      </div>
      <Prompt
        onRun={(expression) => {
          // Running something returns to the end even if the user had scrolled up, so that the
          // result is in view.
          isAtEnd.current = true;
          void page.evaluate(expression);
        }}
      />
    </div>
  );
}

/**
 * With memo, a line is drawn again only when it is another object. A line that is changed in place
 * would keep its old look.
 */
const ConsoleLine = memo(function ConsoleLine({ line }: { line: Line }) {
  if ('typed' in line)
    return (
      <div className="inspect-line typed">
        <ChevronRight />
        <code>{line.typed}</code>
      </div>
    );
  if ('result' in line)
    return (
      <div className={`inspect-line result ${line.result.threw ? 'error' : ''}`}>
        <code>
          <Value value={line.result.value} />
        </code>
      </div>
    );
  const { level, values, text, url, line: number } = line.entry;
  if (level === 'page')
    return (
      <div className="inspect-line page">
        <span className="cut">{text}</span>
      </div>
    );
  return (
    <div className={`inspect-line ${level}`}>
      <code>
        {values.map((value, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they never change
          <Value key={index} value={value} />
        ))}
      </code>
      {url ? (
        <small data-tip={`${url}:${number}`}>
          {fileOf(url)}
          {number ? `:${number}` : ''}
        </small>
      ) : null}
    </div>
  );
});

function Prompt({ onRun }: { onRun(expression: string): void }) {
  const [text, setText] = useState('');
  // How far back the prompt is in typed: 0 is a new entry, 1 the newest one, 2 the one before.
  const back = useRef(0);
  const step = (by: number) => {
    const at = Math.max(0, Math.min(back.current + by, typed.length));
    if (at === back.current) return;
    back.current = at;
    // With 'a' and 'b' typed, going up shows 'b', then 'a', and stays there. Back at 0 the box is
    // emptied; at(-0) would give the oldest entry, hence the test for at > 0.
    setText(typed.at(-at) && at > 0 ? typed.at(-at)! : '');
  };
  // Shift+Enter makes a new line, and an Enter that ends an input method's composition doesn't run
  // anything. The arrows go through the history only while the text is one line; in a longer one
  // they move the caret.
  const hear = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    const isOneLine = !text.includes('\n');
    if (event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing) {
      event.preventDefault();
      if (!text.trim()) return;
      // Running the same text twice in a row leaves one entry in the history.
      if (typed.at(-1) !== text) typed.push(text);
      back.current = 0;
      setText('');
      onRun(text);
    } else if (isOneLine && (event.key === 'ArrowUp' || event.key === 'ArrowDown')) {
      event.preventDefault();
      step(event.key === 'ArrowUp' ? 1 : -1);
    }
  };
  return (
    <label className="inspect-prompt">
      <ChevronRight />
      <textarea
        rows={Math.min(text.split('\n').length, 6)}
        aria-label="Run in the page"
        placeholder="Run in the page"
        spellCheck={false}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={hear}
      />
    </label>
  );
}

/**
 * Calls to log count as Messages. Other levels pass unchanged and unchecked, so 'page' equals no
 * option and these lines show only under All levels.
 */
const levelOf = (level: string): Level => (level === 'log' ? 'info' : (level as Level));
/**
 * What the word filter searches. The address belongs to it, so typing a file's name finds the
 * messages from that file.
 */
const textOf = (line: Line): string =>
  'entry' in line ? `${line.entry.text} ${line.entry.url}` : 'typed' in line ? line.typed : line.result.value.text;

/**
 * Gives the last part of the path that isn't empty, then the host, then the input itself. A path
 * of /a/b.js gives b.js, /a/b/ gives b, and a bare / gives the host. URL.parse returns null for
 * text it can't read instead of throwing, so such text comes back unchanged.
 */
export function fileOf(address: string): string {
  const url = URL.parse(address);
  return url?.pathname.split('/').findLast(Boolean) || url?.host || address;
}
