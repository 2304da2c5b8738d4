import { X } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { UnsavedAct, UnsavedText } from '../../shared/bridge/writing.ts';
import { paneFrameCss, paneRect } from '../../shared/split.ts';
import { ask, tell } from '../host/vantle.ts';
import { useStore } from '../state/store-context.ts';
import { focusPage } from '../ui/focus-page.ts';
import { IconButton } from '../ui/icon-button.tsx';
import './unsaved-texts.css';

/** The page may show the fields of a form only later. */
const LOOK_MS = 3000;
/** Until someone can have seen the notice, it leaves their clicks to the page. */
const SEEN_MS = 500;
const COPIED_MS = 2000;

/** Below visible pages: what was typed there before they ended without the user's doing, or is being typed there in another window. */
export function UnsavedTexts({ shown }: { shown: string[] }) {
  const [texts, setTexts] = useState<UnsavedText[]>([]);
  useEffect(() => vantle.onUnsavedTexts(setTexts), []);
  return (
    <div aria-live="polite">
      {texts.map((text) => shown.includes(text.tabId) && <Notice key={text.tabId} {...text} />)}
    </div>
  );
}

function Notice({ tabId, words, canRestore, isElsewhere }: UnsavedText) {
  const place = useStore((state) => paneFrameCss(paneRect(state, tabId), state.split !== null));
  const [isSeen, setSeen] = useState(false);
  const bar = useRef<HTMLElement>(null);
  const [height, setHeight] = useState(0);
  const [copies, setCopies] = useState(0);
  const act = (act: UnsavedAct) => tell('unsaved-text', { tabId, act });
  useEffect(() => {
    const seeing = setTimeout(() => setSeen(true), SEEN_MS);
    const looking = setInterval(() => tell('unsaved-text', { tabId, act: 'look' }), LOOK_MS);
    return () => {
      clearTimeout(seeing);
      clearInterval(looking);
    };
  }, [tabId]);
  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copies]);
  useLayoutEffect(() => {
    const observer = new ResizeObserver(([entry]) => setHeight(entry!.borderBoxSize[0]!.blockSize));
    const own = bar.current!;
    observer.observe(own);
    return () => {
      observer.disconnect();
      if (own.contains(document.activeElement)) focusPage();
    };
  }, []);
  const copy = async () => {
    if (await ask('unsaved-text', { tabId, act: 'copy' })) setCopies((count) => count + 1);
  };
  return (
    <section ref={bar} className={isSeen ? 'unsaved' : 'unsaved arriving'} style={place} aria-label="Unsaved text">
      {/* The page gives way, so that nothing in it is covered. */}
      {isSeen ? (
        <style>{`.content-card:not(.full) [data-tab-frame="${CSS.escape(tabId)}"] { bottom: ${height}px; border-end-start-radius: 0; border-end-end-radius: 0 }`}</style>
      ) : null}
      <p className="cut">
        {isElsewhere ? (
          'You are writing here in another window.'
        ) : (
          <>
            <span>What you typed may not be saved: </span>“<bdi>{words}</bdi>”
          </>
        )}
      </p>
      <div>
        {canRestore ? (
          <button type="button" className="button" onClick={() => act('restore')}>
            Restore
          </button>
        ) : null}
        <button type="button" className="button" onClick={isElsewhere ? () => act('show') : copy}>
          {isElsewhere ? 'Show it' : copies > 0 ? 'Copied' : 'Copy'}
        </button>
        <IconButton label={isElsewhere ? 'Close' : 'Discard'} onClick={() => act('close')}>
          <X />
        </IconButton>
      </div>
    </section>
  );
}
