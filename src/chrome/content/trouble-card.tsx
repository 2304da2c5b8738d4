import { type CSSProperties, useEffect, useRef } from 'react';
import { openedByKeyboard } from '../ui/overlay/focus.ts';
import { SiteAddress } from '../ui/site-address.tsx';
import type { Trouble } from './page-trouble.ts';

const NO_NAME = 'No server of this name was found. It may be misspelt, or there is no connection to the internet.';
/** Words for the engine's error numbers. An error that is not listed is shown by its number. */
const REASONS: Record<number, string> = {
  [-7]: 'The server took too long to answer.',
  [-21]: 'The network changed while the page was loading.',
  [-100]: 'The server closed the connection.',
  [-101]: 'The connection was reset.',
  [-102]: 'The server refused the connection.',
  [-104]: 'No connection to the server could be made.',
  [-105]: NO_NAME,
  [-106]: 'This computer is not connected to a network.',
  [-107]:
    'The server knows no secure connection. Without one, others on the way can read and change what it sends. Routers and printers at home are often like this.',
  [-109]: 'The server cannot be reached.',
  [-118]: 'The server took too long to answer.',
  [-137]: NO_NAME,
  [-302]: 'This address is for another program, not for a page.',
  [-310]: 'The page leads back to itself again and again.',
  [-324]: 'The server sent nothing.',
  [-379]: 'The server answered with an error and sent no page.',
  [-400]: 'It is the answer to a form that you sent. Reload sends the form again.',
};

export function TroubleCard({ trouble, style }: { trouble: Trouble & { recover(): void }; style: CSSProperties }) {
  const [title, detail] = words(trouble);
  const reload = useRef<HTMLButtonElement>(null);
  const { kind } = trouble;
  // The button gets the keyboard, since the page that had it is gone. It gets no focus ring when the user came by mouse.
  useEffect(() => {
    if (kind !== 'unresponsive') reload.current?.focus({ focusVisible: openedByKeyboard() });
  }, [kind]);
  return (
    <section className={`trouble ${trouble.kind}`} style={style} role="alert">
      <div className="trouble-text">
        <h1>{title}</h1>
        {'url' in trouble ? (
          <p className="trouble-address">
            {/^https?:/i.test(trouble.url) ? <SiteAddress url={trouble.url} /> : trouble.url}
          </p>
        ) : null}
        <p>{detail}</p>
        <div className="trouble-ways">
          <button ref={reload} type="button" className="button primary" onClick={trouble.recover}>
            Reload
          </button>
          {'openPlain' in trouble && trouble.openPlain ? (
            <button type="button" className="button" onClick={trouble.openPlain}>
              Open with http://
            </button>
          ) : null}
        </div>
      </div>
    </section>
  );
}

function words(trouble: Trouble): [title: string, detail: string] {
  switch (trouble.kind) {
    case 'failed':
      return [
        "This page can't be opened",
        REASONS[trouble.code] ??
          (isCertificateError(trouble.code)
            ? 'The server could not prove that it is the one you asked for.'
            : `The connection failed (error ${-trouble.code}).`),
      ];
    case 'stopped':
      return ['This page was not loaded', 'Loading was stopped before anything of it came.'];
    case 'crashed':
      return [
        'This page has stopped',
        'Something went wrong while it was shown. In most pages what you wrote comes back.',
      ];
    case 'unresponsive':
      return [
        'This page does not answer',
        'You can wait for it, or load it anew. In most pages what you wrote comes back.',
      ];
  }
}

const isCertificateError = (code: number) => code <= -200 && code > -300;
