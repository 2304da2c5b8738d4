import { ChevronDown, ChevronUp, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { cardInsets } from '../content/card-geometry.ts';
import { holdKeyboard } from '../content/keyboard/focus.ts';
import { findRef, navRef } from '../state/refs.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { focusPage } from '../ui/focus-page.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Surface } from '../ui/surface.tsx';
import { useActivePdf } from './pdf-tools.tsx';
import './find-bar.css';

/** The reader has its buttons where the bar would stand. */
const READER_BAR = 42;

function search(text: string, forward: boolean, findNext: boolean): void {
  if (text) navRef.current?.findInPage(text, { forward, findNext });
  else navRef.current?.stopFindInPage();
}

/** Finds in the active page. The words stay for the next time. */
export function FindBar() {
  const open = useStore((state) => state.ui.find);
  const card = useStore(cardInsets);
  const isOverReader = useStore(({ activeTabId, ui }) => !!activeTabId && ui.reader?.tabId === activeTabId);
  const findsNothing = useStore(({ activeTabId, ui }) => !!activeTabId && ui.findsNothing === activeTabId);
  const isPdf = useActivePdf() !== null;
  const dispatch = useDispatch();
  const input = useRef<HTMLInputElement>(null);
  const [text, setText] = useState('');
  const lastText = useRef(text);
  lastText.current = text;

  useEffect(() => {
    const field = input.current;
    if (!open || !field) return;
    let letGo = () => {};
    findRef.current = () => {
      letGo = holdKeyboard(field);
      field.select();
    };
    findRef.current();
    if (lastText.current) search(lastText.current, true, false);
    return () => {
      letGo();
      findRef.current = null;
    };
  }, [open]);

  if (!open) return null;
  const close = () => {
    navRef.current?.stopFindInPage();
    dispatch({ ui: { find: false } });
    focusPage();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' && (event.key !== 'Enter' || event.target !== input.current)) return;
    event.preventDefault();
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
        onChange={(event) => {
          setText(event.target.value);
          search(event.target.value, true, false);
        }}
      />
      <output>{findsNothing && text ? (isPdf ? 'No search in PDFs' : 'Nothing found') : null}</output>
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
