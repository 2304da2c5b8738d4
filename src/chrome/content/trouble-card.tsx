import { type CSSProperties, useEffect, useRef } from 'react';
import { navRef } from '../state/refs.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { openedByKeyboard } from '../ui/overlay/focus.ts';
import { focusPage } from '../ui/focus-page.ts';
import { SiteAddress } from '../ui/site-address.tsx';
import { DATE_INVALID, isCertificateError, type Trouble } from './page-trouble.ts';

const NO_PROXY = 'The proxy server can’t be reached. Check the proxy in your network settings.';
const NO_NAME = 'No server with this name was found. Check the spelling and your internet connection.';
const TODAY = new Intl.DateTimeFormat('en-US', { dateStyle: 'long' });
/** Messages for the engine's error codes. An unlisted error is shown by its code. */
const REASONS: Record<number, string> = {
  [-7]: 'The server took too long to respond.',
  [-21]: 'The network changed while the page was loading.',
  [-100]: 'The server closed the connection.',
  [-101]: 'The connection was reset.',
  [-102]: 'The server refused the connection.',
  [-104]: 'Could not connect to the server.',
  [-105]: NO_NAME,
  [-106]: 'This computer is not connected to a network.',
  [-107]:
    'The server does not support secure connections. Without one, others on the network can read and change what it sends. Routers and printers at home often work this way.',
  [-109]: 'The server can’t be reached.',
  [-111]: 'The proxy server could not connect to this site.',
  [-118]: 'The server took too long to respond.',
  [-120]: NO_PROXY,
  [-130]: NO_PROXY,
  [-137]: NO_NAME,
  [-302]: 'This address is for another program, not a web page.',
  [-310]: 'The page keeps redirecting and never loads.',
  [-324]: 'The server sent nothing.',
  [-379]: 'The server responded with an error and no page.',
  [-400]: 'It is the result of a form that you sent. Reloading sends the form again.',
};

/** The page may go on at any moment, and the user with it. */
const MAY_GO_ON: ReadonlySet<string> = new Set(['unresponsive', 'waiting']);

type Props = { tabId: string; trouble: Trouble & { recover(): void }; style: CSSProperties };

export function TroubleCard({ tabId, trouble, style }: Props) {
  const extension = useMissingExtension(trouble);
  const [title, detail] = extension ?? wordsFor(trouble);
  const dispatch = useDispatch();
  const reload = useRef<HTMLButtonElement>(null);
  const { kind } = trouble;
  // Focuses the button, since the page that had focus is gone. It shows no focus ring if the user came by mouse.
  useEffect(() => {
    if (!MAY_GO_ON.has(kind) && navRef.current?.givesKeyboard(tabId))
      reload.current?.focus({ focusVisible: openedByKeyboard() });
    return focusPage;
  }, [kind, tabId]);
  return (
    <section className={`trouble ${trouble.kind}`} style={style} role="alert">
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
            {kind === 'waiting' ? 'Show question' : 'Reload'}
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

export function wordsFor(trouble: Trouble): [title: string, detail: string] {
  switch (trouble.kind) {
    case 'failed':
      return [
        "This page can't be opened",
        (trouble.code === DATE_INVALID
          ? `The server’s certificate is not valid today, ${TODAY.format()}. If that date is wrong, correct this computer’s clock.`
          : REASONS[trouble.code]) ??
          (isCertificateError(trouble.code)
            ? 'The server could not prove that it really is this site.'
            : `The connection failed (error ${-trouble.code}).`),
      ];
    case 'stopped':
      return ['This page was not loaded', 'Loading was stopped before anything arrived.'];
    case 'crashed':
      return [
        'This page has crashed',
        'Something went wrong while showing it. On most pages, reloading brings back what you typed.',
      ];
    case 'unresponsive':
      return [
        'This page isn’t responding',
        'You can wait, or reload it. On most pages, reloading brings back what you typed.',
      ];
    case 'waiting':
      return ['This page is waiting for your answer', 'The same site has asked something in another tab.'];
  }
}
