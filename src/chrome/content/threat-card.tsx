import { type CSSProperties, useLayoutEffect, useRef, useState } from 'react';
import { isThreatTestRoute, type ThreatVerdict } from '../../shared/threats.ts';
import { ask } from '../host/vantle.ts';
import { navRef } from '../state/refs.ts';
import { useStore } from '../state/store-context.ts';
import { openedByKeyboard } from '../ui/overlay/focus.ts';
import type { Threat } from './page-trouble.ts';
import './threat-card.css';

/** The warning over a tab that was about to open a known threat. The only way from here is back. */
export function ThreatCard({ tabId, threat, style }: { tabId: string; threat: Threat; style: CSSProperties }) {
  const { verdict, webContentsId } = threat;
  const { title, message, detail, testRoute } = threatWarningCopy(verdict);
  const isPrivate = useStore((state) => state.privateWindow);
  const [unreportable, setUnreportable] = useState(false);
  const back = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    const page = document.querySelector<HTMLElement>(`[data-tab-frame="${CSS.escape(tabId)}"]`);
    if (page) page.inert = true; // so that nothing returns focus to the page, such as the address field when it closes
    // What is typed in the other half of a split view, or in a field of the frame, must not press the button.
    const takeKeyboard = () => {
      if (navRef.current?.givesKeyboard(tabId)) back.current?.focus({ focusVisible: openedByKeyboard() });
    };
    takeKeyboard();
    // When a popup of the page has just closed, Chromium 156 still gives focus to the page, or to nothing at all.
    const card = back.current?.closest('section');
    const keep = () =>
      setTimeout(() => {
        const focused = document.activeElement;
        if (focused === document.body || page?.contains(focused)) takeKeyboard();
      });
    card?.addEventListener('focusout', keep);
    const popups = new MutationObserver(keep); // a focused popup takes focus with it when it closes
    if (page) popups.observe(page, { childList: true });
    return () => {
      popups.disconnect();
      card?.removeEventListener('focusout', keep);
      if (page) page.inert = false;
    };
  }, [tabId]);
  const report = async () => {
    const answer = webContentsId && (await ask('threat-report-mistake', { webContentsId }));
    setUnreportable(!answer || !answer.ok);
  };
  return (
    <section className={testRoute ? 'threat tested' : 'threat'} data-over={tabId} style={style} role="alert">
      <div className="threat-text">
        <span className="threat-mark" aria-hidden>
          {testRoute ? '✓' : '!'}
        </span>
        <small>Quib Vantle protection</small>
        <h1>{title}</h1>
        <p>{message}</p>
        <p>{detail}</p>
        <div className="threat-actions">
          <button ref={back} type="button" className="button primary" onClick={() => navRef.current?.toSafety(tabId)}>
            Back to safety
          </button>
          {isPrivate ? null : (
            <button type="button" className="button" disabled={!webContentsId} onClick={report}>
              Report a mistake
            </button>
          )}
        </div>
        {unreportable ? <p role="alert">This block can’t be reported from here.</p> : null}
        <footer>This warning cannot be bypassed. Protection checks happen locally.</footer>
      </div>
    </section>
  );
}

const KINDS: Record<ThreatVerdict['category'], string> = {
  phishing: 'a phishing page',
  malware: 'malware',
  'unwanted-software': 'unwanted software',
};

function threatWarningCopy(verdict: ThreatVerdict) {
  const { host, category } = verdict;
  const kind = KINDS[category];
  if (isThreatTestRoute(verdict)) {
    return {
      title: 'Protection test page blocked',
      message: `${host} publishes this page so browsers can prove they block ${kind}.`,
      detail:
        'Nothing here is harmful and nothing was misclassified — this block is the test passing. The page was not opened.',
      testRoute: true,
    };
  }
  return {
    title: 'Dangerous site blocked',
    message: `Quib Vantle blocked ${host}.`,
    detail: `The local threat list identifies this address as ${kind}. The page was not opened.`,
    testRoute: false,
  };
}
