/** Reader mode: a page's article, set in our own type over the page. */
import { X } from 'lucide-react';
import {
  type CSSProperties,
  type MouseEvent,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { shownHost } from '../../shared/shown-host.ts';
import { isChromeFlush } from '../../shared/chrome-config.ts';
import { cardInsets } from '../content/card-geometry.ts';
import { addTab, dockOf } from '../state/app-model.ts';
import { coverRef, idInUse, type PageCover } from '../state/refs.ts';
import { tabById, useDispatch, useStore } from '../state/store-context.ts';
import type { ReaderView } from '../state/types.ts';
import { focusPage } from '../ui/focus-page.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { isPageCovered } from '../ui/page-covered.ts';
import { articleBody, fillPictures, readingTime } from './article-body.ts';
import { ArticleFind } from './article-find.ts';
import { ReaderTTS } from './narration-bar.tsx';
import { FONT_STEPS, USUAL_FONT, usePref, WIDTHS } from './preferences.ts';
import './reader.css';

/**
 * Shows the article only while its tab is the active one. Switching away removes the surface but
 * keeps the article in the store, so it is there again on return; when the tab is closed, the
 * article is dropped too.
 */
export function Reader() {
  const article = useStore(({ ui }) => ui.reader);
  const isShown = useStore((state) => state.activeTabId === article?.tabId);
  const isGone = useStore((state) => !!article && !tabById(state.tabs, article.tabId));
  const dispatch = useDispatch();
  useEffect(() => {
    if (isGone) dispatch({ ui: { reader: null } });
  }, [isGone, dispatch]);
  // The key gives each article a surface of its own, with fresh scrolling, search, and narration;
  // without it, a new address would reuse the old ones.
  return article && isShown ? <Surface key={`${article.tabId}:${article.url}`} article={article} /> : null;
}

/**
 * Brings together the parts that must agree on one article: the hooks take over keys and searches
 * from the page, and Body fills an element that the narration then reads.
 */
function Surface({ article }: { article: ReaderView }) {
  const { title, byline, siteName, url, content } = article;
  const place = useStore(cardInsets);
  const isFlush = useStore(isChromeFlush);
  const [font, setFont] = usePref('reader.font');
  const [width, setWidth] = usePref('reader.width');
  const [face, setFace] = usePref('reader.face');
  const [theme, setTheme] = usePref('reader.theme');
  const dispatch = useDispatch();
  const scroll = useRef<HTMLDivElement>(null);
  // State, not a ref: the narration bar and the text direction need another render once Body has
  // filled the element.
  const [body, setBody] = useState<HTMLElement | null>(null);
  const close = useCallback(() => {
    dispatch({ ui: { reader: null, find: false } });
    focusPage();
  }, [dispatch]);
  useAlone(article.tabId);
  useCover(scroll, (any) => dispatch({ ui: { findsNothing: any ? null : article.tabId } }));
  useEffect(() => {
    // Menus, panels, and the find bar over the article handle Escape.
    const press = (event: KeyboardEvent) => {
      const { key, target } = event;
      if (key !== 'Escape' || isPageCovered() || !(target instanceof Element)) return;
      // Acts on Escape with nothing focused (the target is then the document's body) or inside the
      // reader, except in parts that keep the key for themselves.
      if (target !== document.body && (!target.closest('.reader') || target.closest('[data-keeps-escape]'))) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      close();
    };
    // Listens in the capture phase, before the handlers of the elements; stopping the event there
    // keeps them from acting on the same key press.
    addEventListener('keydown', press, true);
    return () => removeEventListener('keydown', press, true);
  }, [close]);

  const isLeftward = !!body?.querySelector(':scope > [dir="rtl"]');
  // An address that can't be parsed gives an empty string here instead of an error.
  const host = shownHost(URL.parse(url)?.hostname.replace(/^www\./, '') ?? '');
  // Works on indexes into FONT_STEPS, not on pixels: the usual 2 is 17px, one step up is 3 and
  // 18px, and the steps end at 0 and 6.
  const step = (by: number) => setFont(Math.max(0, Math.min(FONT_STEPS.length - 1, font + by)));
  // Picking the theme that is already on returns to the app's: with dark set, Dark gives app and
  // Light gives light.
  const force = (wanted: 'light' | 'dark') => setTheme(theme === wanted ? 'app' : wanted);
  const style = {
    ...place,
    '--reader-size': `${FONT_STEPS[font]}px`,
    '--reader-width': WIDTHS[width],
  } as CSSProperties;
  return (
    <section
      className={`reader ${face} ${isFlush ? 'flush' : ''}`}
      style={style}
      data-theme={theme === 'app' ? undefined : theme}
      data-id="reader"
      aria-label="Reader"
    >
      <header className="reader-bar">
        <strong>Reader</strong>
        <span className="reader-choices">
          <Choice title="Smaller text" label="A−" isOff={font === 0} onPick={() => step(-1)} />
          <Choice title="Reset text size" label="A" onPick={() => setFont(USUAL_FONT)} />
          <Choice title="Larger text" label="A+" isOff={font === FONT_STEPS.length - 1} onPick={() => step(1)} />
        </span>
        <span className="reader-choices">
          <Choice label="Serif" isOn={face === 'serif'} onPick={() => setFace('serif')} />
          <Choice label="Mono" isOn={face === 'mono'} onPick={() => setFace('mono')} />
        </span>
        <span className="reader-choices">
          <Choice label="Narrow" isOn={width === 'narrow'} onPick={() => setWidth('narrow')} />
          <Choice label="Wide" isOn={width === 'wide'} onPick={() => setWidth('wide')} />
        </span>
        <span className="reader-choices">
          <Choice
            title="Light (again to follow the app theme)"
            label="☀"
            isOn={theme === 'light'}
            onPick={() => force('light')}
          />
          <Choice
            title="Dark (again to follow the app theme)"
            label="☾"
            isOn={theme === 'dark'}
            onPick={() => force('dark')}
          />
        </span>
        <IconButton label="Close reader (Esc)" onClick={close}>
          <X />
        </IconButton>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll it */}
      <div ref={scroll} className="reader-scroll scrolls" tabIndex={0}>
        <article className={`reader-column ${isLeftward ? 'leftward' : ''}`}>
          {siteName || host ? <p className="reader-kicker">{siteName || host}</p> : null}
          <h1 dir="auto">{title}</h1>
          <p className="reader-meta">
            {[byline, `${readingTime(content)} min`, 'reader view'].filter(Boolean).join(' · ')}
          </p>
          <Body article={article} ready={setBody} />
        </article>
      </div>
      {body ? <ReaderTTS body={body} /> : null}
    </section>
  );
}

/** Keeps the Tab key and screen readers out of the page below, where people would type without seeing it. */
function useAlone(tabId: string): void {
  // A layout effect, so the page is inert before the article is painted. Cleanup gives it back
  // when the reader closes or another tab becomes active.
  useLayoutEffect(() => {
    const page = document.querySelector<HTMLElement>(`controlledframe[data-tab-id="${CSS.escape(tabId)}"]`);
    if (!page) return;
    page.inert = true;
    return () => {
      page.inert = false;
    };
  }, [tabId]);
}

/** Stands in for the page for keys and the find bar: keys scroll the article, and searches look through it. */
function useCover(scroll: RefObject<HTMLElement | null>, found: (any: boolean) => void): void {
  // Holds the latest callback, which is a new function at each render. As a dependency it would
  // rerun the effect, and each rerun would drop the search and could take the focus.
  const told = useRef(found);
  told.current = found;
  useLayoutEffect(() => {
    const element = scroll.current!;
    const search = new ArticleFind(element);
    const cover: PageCover = {
      element,
      takeKeyboard: () => element.focus(),
      find: (text, options) => told.current(search.find(text, options)),
      stopFind: () => search.stop(),
    };
    coverRef.current = cover;
    if (!isPageCovered()) element.focus(); // a user who has opened a menu or is typing an address continues there
    return () => {
      search.stop();
      // Clears the reference only if it still holds this cover, so one that was set in the
      // meantime stays.
      if (coverRef.current === cover) coverRef.current = null;
    };
  }, [scroll]);
}

/** `ready` receives the element as soon as it contains the article. */
function Body({ article: { tabId, content }, ready }: { article: ReaderView; ready(body: HTMLElement): void }) {
  const box = useRef<HTMLDivElement>(null);
  const dispatch = useDispatch();
  // The order matters: the article is inserted before ready is called, because the narration takes
  // its text from the element. The returned cleanup stops watching for pictures.
  useLayoutEffect(() => {
    const body = box.current!;
    body.replaceChildren(articleBody(content));
    ready(body);
    return fillPictures(body, (url) => vantle.invoke('reader-picture', { webContentsId: idInUse(tabId), url }));
  }, [ready, content, tabId]);

  /** Links would navigate this page itself. */
  const follow = (event: MouseEvent) => {
    // The click may land on an element inside the link, such as a picture.
    const link = event.target instanceof Element && event.target.closest('a[href]');
    if (!link) return;
    // Comes before the address is checked, so a link of another kind does nothing at all.
    event.preventDefault();
    // The address as written: link.href would resolve #note against this page's own address, and
    // the test for # would fail.
    const address = link.getAttribute('href')!;
    if (address.startsWith('#')) showPlace(box.current!, address.slice(1));
    else if (/^(?:https?|mailto):/i.test(address))
      dispatch((state) => addTab(dockOf(state), address, { after: tabId }));
  };
  // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/noStaticElementInteractions: Enter on a link is a click on it too
  return <div ref={box} className="reader-body" onClick={follow} onAuxClick={follow} />;
}

/** Scrolls to a place in the article. The place also gets focus, which highlights it: the last notes can't be scrolled to the top. */
function showPlace(body: HTMLElement, name: string): void {
  const found = body.querySelector(`[data-place="${CSS.escape(name)}"]`);
  // Takes the surrounding block, as the marked place may be a small element within a line; without
  // such a block, its parent.
  const place = found?.closest<HTMLElement>('p, li, dt, dd, td, h2, h3, h4, h5, h6') ?? found?.parentElement;
  if (!place) return;
  // With -1, a paragraph can take focus from code without joining the Tab order.
  place.tabIndex = -1;
  place.focus({ preventScroll: true });
  place.scrollIntoView({ block: 'start' });
}

/**
 * A button in the reader's bar. isOn marks the current choice, for screen readers too; isOff
 * disables a step past the end of the range.
 */
function Choice({
  label,
  title,
  isOn = false,
  isOff = false,
  onPick,
}: {
  label: string;
  title?: string;
  isOn?: boolean;
  isOff?: boolean;
  onPick(): void;
}) {
  return (
    <button
      type="button"
      className={isOn ? 'on' : ''}
      title={title}
      aria-pressed={isOn}
      disabled={isOff}
      onClick={onPick}
    >
      {label}
    </button>
  );
}
