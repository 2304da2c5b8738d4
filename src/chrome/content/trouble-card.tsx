import { type CSSProperties, useEffect, useRef } from 'react';
import { navRef } from '../state/refs.ts';
import { tabById, useDispatch, useStore } from '../state/store-context.ts';
import { openedByKeyboard } from '../ui/overlay/focus.ts';
import { focusPage } from '../ui/focus-page.ts';
import { SiteAddress } from '../ui/site-address.tsx';
import type { Trouble } from './page-trouble.ts';
import { wordsFor } from './trouble-words.ts';

/** The page may go on at any moment, and the user with it. */
const MAY_GO_ON: ReadonlySet<string> = new Set(['unresponsive', 'waiting']);

const WAYS: Partial<Record<Trouble['kind'], string>> = { waiting: 'Show question', answered: 'Open address' };

type Props = { tabId: string; trouble: Trouble & { recover(): void }; style: CSSProperties };

export function TroubleCard({ tabId, trouble, style }: Props) {
  const extension = useMissingExtension(trouble);
  const [title, detail] = extension ?? wordsFor(trouble);
  const dispatch = useDispatch();
  const reload = useRef<HTMLButtonElement>(null);
  const { kind } = trouble;
  // Until the next page arrives, the engine's own error is still below the card.
  const loadsAgain = useStore(({ tabs }) => kind === 'failed' && tabById(tabs, tabId)?.loading === true);
  // Focuses the button, since the page that had focus is gone. It shows no focus ring if the user came by mouse.
  useEffect(() => {
    if (!MAY_GO_ON.has(kind) && navRef.current?.givesKeyboard(tabId))
      reload.current?.focus({ focusVisible: openedByKeyboard() });
    return focusPage;
  }, [kind, tabId]);
  return (
    <section className={`trouble ${trouble.kind}`} data-over={tabId} style={style} role="alert" aria-busy={loadsAgain}>
      <div className="trouble-text">
        <h1>{title}</h1>
        {'url' in trouble && !extension ? (
          <p className="trouble-address">
            {/^https?:/i.test(trouble.url) ? <SiteAddress url={trouble.url} /> : trouble.url}
          </p>
        ) : null}
        <p>
          {detail}
          {'signIn' in trouble ? ' In a hotel or on a train, you may have to sign in to the network first.' : null}
        </p>
        <div className="trouble-ways">
          <button ref={reload} type="button" className="button primary" onClick={trouble.recover}>
            {WAYS[kind] ?? 'Reload'}
          </button>
          {extension ? (
            <button type="button" className="button" onClick={() => dispatch({ ui: { extensions: true } })}>
              Extensions
            </button>
          ) : null}
          {'openPlain' in trouble && trouble.openPlain ? (
            <button type="button" className="button" onClick={trouble.openPlain}>
              Open with http://
            </button>
          ) : null}
          {'signIn' in trouble ? (
            <button type="button" className="button" onClick={trouble.signIn}>
              Sign in to the network
            </button>
          ) : null}
        </div>
      </div>
    </section>
  );
}

/** For a page of an extension that is off or gone. Once it is on, the page loads by itself. */
function useMissingExtension(trouble: Props['trouble']): [title: string, detail: string] | null {
  const url = trouble.kind === 'failed' ? trouble.url : '';
  const id = /^quib-ext:\/\/([^/?#]+)/i.exec(url)?.[1];
  const extension = useStore(({ extensions }) => extensions.installed.find((one) => one.id === id));
  const isOn = extension?.enabled === true;
  const wasOn = useRef(isOn);
  const { recover } = trouble;
  useEffect(() => {
    if (isOn && !wasOn.current) recover();
    wasOn.current = isOn;
  }, [isOn, recover]);
  if (!id || isOn) return null;
  return extension
    ? ['This extension is off', `This page belongs to “${extension.name}”. To see it, turn the extension on.`]
    : ['This extension is not installed', 'This page belongs to an extension that has been removed.'];
}
