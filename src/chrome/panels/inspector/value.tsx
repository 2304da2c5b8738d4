/*
 * Draws a value from the page as plain text or, if it has an id, as a button that asks the page
 * for its parts. Each part is drawn by the same component with its own state, so nested values are
 * fetched one level at a time, when opened.
 */
import { useState } from 'react';
import type { SeenPart, SeenValue } from '../../../shared/inspected.ts';
import { useSeenPage } from './seen-page.ts';

/** A value from the page, expandable if it has parts. */
export function Value({ value }: { value: SeenValue }) {
  const page = useSeenPage();
  const [parts, setParts] = useState<SeenPart[] | string | null>(null);
  const { id, type, text } = value;
  if (!id) return <span className={`value ${type}`}>{text}</span>;
  const open = async () => {
    // Closing drops the parts, so opening again asks the page anew. An empty list is truthy, so a
    // value without parts closes here as well.
    if (parts) return setParts(null);
    setParts(await page.ask<SeenPart[]>('expand', { objectId: id }).catch((error: Error) => error.message));
  };
  return (
    <span className={`value ${type}`}>
      <button type="button" className="value-head" aria-expanded={parts !== null} onClick={open}>
        {text}
      </button>
      {typeof parts === 'string' ? <span className="value-parts">{parts}</span> : null}
      {Array.isArray(parts) ? (
        <span className="value-parts">
          {parts.length === 0 ? 'Nothing in it' : null}
          {parts.map(({ name, value: part, isHidden }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two parts may have one name, and the list never changes
            <span key={index} className={isHidden ? 'hidden-part' : ''}>
              <b>{name}</b>: <Value value={part} />
            </span>
          ))}
        </span>
      ) : null}
    </span>
  );
}
