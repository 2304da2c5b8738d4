/*
 * Shows a find bar over the active page and keeps one search text per tab. FindBar owns the map of
 * searches and publishes a handle through findRef, so that asking again either refocuses the
 * existing bar or starts a search in the current tab. Bar is mounted anew for each tab, drives the
 * search through navRef and hands its own focus function back through the field ref. The asked ref
 * tells a new search, which takes the keyboard, from a mere return to the tab.
 */
import { ChevronDown, ChevronUp, X } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { cardInsets } from '../content/card-geometry.ts';
import { holdKeyboard } from '../content/keyboard/focus.ts';
import { openField } from '../content/keyboard/opened-fields.ts';
import { type FindField, findRef, navRef } from '../state/refs.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import { focusPage } from '../ui/focus-page.ts';
import { keepOutOfFullScreen } from '../ui/full-screen.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Surface } from '../ui/surface.tsx';
import './find-bar.css';

/** The reader's buttons are where the bar would be. */
const READER_BAR = 42;

/**
 * An emptied field stops the search, which a request with no text would not express.
 */
function search(text: string, forward: boolean, findNext: boolean): void {
  if (text) navRef.current?.findInPage(text, { forward, findNext });
  else navRef.current?.stopFindInPage();
}

const NO_SEARCHES: ReadonlyMap<string | null, string> = new Map();

/** Shown over each page that is being searched, and over no other. The text is kept for the next search. */
export function FindBar() {
  const open = useStore((state) => state.ui.find);
  const activeTabId = useStore((state) => state.activeTabId);
  const getState = useGetState();
  const dispatch = useDispatch();
  const [searches, setSearches] = useState(NO_SEARCHES);
  const lastText = useRef('');
  const asked = useRef(false);
  const field = useRef<FindField | null>(null);
  // Layout effects, so that the field has the keyboard before a page that is just loading could take it.
  useLayoutEffect(() => {
    if (!open) return;
    const takeKeyboard = () => {
      // A mounted bar just gets the keyboard back. Otherwise the flag is set before the state,
      // because the new Bar reads it in its layout effect.
      if (field.current) return field.current.takeKeyboard();
      asked.current = true;
      setSearches((old) => new Map(old).set(getState().activeTabId, lastText.current));
    };
    findRef.current = { takeKeyboard };
    takeKeyboard();
    return () => {
      findRef.current = null;
      // Closing find as a whole forgets the searches of all tabs, while lastText survives to fill
      // the next one.
      setSearches(NO_SEARCHES);
    };
  }, [open, getState]);
  const text = searches.get(activeTabId);
  // Undefined means that this tab has no search. An empty text is a search too and must keep the
  // bar open.
  if (!open || text === undefined) return null;
  const setText = (next: string) => {
    lastText.current = next;
    setSearches((old) => new Map(old).set(activeTabId, next));
  };
  const close = () => {
    const others = new Map(searches);
    others.delete(activeTabId);
    setSearches(others);
    // With searches in two tabs, closing one leaves the bar of the other; closing the last one
    // switches find off.
    if (others.size === 0) dispatch({ ui: { find: false } });
  };
  // The key remounts the bar on a tab change, so its effects and input never carry over to another
  // page.
  return <Bar key={activeTabId} {...{ text, setText, asked, field }} onClose={close} />;
}

type BarProps = {
  text: string;
  setText(text: string): void;
  /** True if the bar opens for a new search, false if the user just returned to its tab. */
  asked: RefObject<boolean>;
  field: RefObject<FindField | null>;
  onClose(): void;
};

function Bar({ text, setText, asked, field, onClose }: BarProps) {
  const card = useStore(cardInsets);
  const isOverReader = useStore(({ activeTabId, ui }) => !!activeTabId && ui.reader?.tabId === activeTabId);
  const findsNothing = useStore(({ activeTabId, ui }) => !!activeTabId && ui.findsNothing === activeTabId);
  const input = useRef<HTMLInputElement>(null);
  const change = (next: string) => {
    setText(next);
    search(next, true, false);
  };
  // The effect below does not rerun on typing, so it reaches the current text and callback through
  // this ref instead of those of the first render.
  const latest = useRef({ text, change });
  latest.current = { text, change };

  useLayoutEffect(() => {
    const element = input.current!;
    let letGo = () => {};
    const opened = openField('find', element, { change: (next) => latest.current.change(next) });
    const takeKeyboard = () => {
      opened.again();
      letGo = holdKeyboard(element);
      element.select();
    };
    field.current = { takeKeyboard };
    // Cleared at once, so that returning to this tab later neither takes the keyboard nor restarts
    // the search.
    if (asked.current) {
      asked.current = false;
      takeKeyboard();
      if (latest.current.text) search(latest.current.text, true, false);
    }
    // Releases the keyboard and empties the field ref, so that the next request to find does not
    // call a bar that is gone.
    return () => {
      letGo();
      opened.end();
      field.current = null;
    };
  }, [asked, field]);

  useEffect(() => keepOutOfFullScreen()(), []); // films may fill the screen later, while the bar is open
  const close = () => {
    navRef.current?.stopFindInPage();
    onClose();
    focusPage();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Escape works anywhere in the bar, but Enter just in the text field, so that on a button it
    // still presses that button.
    if (event.key !== 'Escape' && (event.key !== 'Enter' || event.target !== input.current)) return;
    event.preventDefault();
    // Enter goes to the next match, Shift+Enter to the previous one.
    if (event.key === 'Escape') close();
    else search(text, !event.shiftKey, true);
  };
  return (
    <Surface
      variant="dialog"
      className="find-bar"
      role="search"
      aria-label="Find in page"
      onKeyDown={onKeyDown}
      style={{
        top: `calc(${card.top} + ${isOverReader ? READER_BAR + 8 : 8}px)`,
        left: `calc(${card.left} + 8px)`,
        right: `calc(${card.right} + 8px)`,
      }}
    >
      <input
        ref={input}
        value={text}
        placeholder="Find in page"
        aria-label="Find in page"
        spellCheck={false}
        autoComplete="off"
        onChange={(event) => change(event.target.value)}
      />
      <output>{text && findsNothing && 'Nothing found'}</output>
      <IconButton label="Find previous" tip="Find previous (Shift+Enter)" onClick={() => search(text, false, true)}>
        <ChevronUp />
      </IconButton>
      <IconButton label="Find next" tip="Find next (Enter)" onClick={() => search(text, true, true)}>
        <ChevronDown />
      </IconButton>
      <IconButton label="Close find" onClick={close}>
        <X />
      </IconButton>
    </Surface>
  );
}
