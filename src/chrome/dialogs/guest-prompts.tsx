/** What pages ask of the user: a permission, a picture of the screen, trust in a certificate. The main process acts on it. */
import { useLayoutEffect, useRef, useState } from 'react';
import { careFrom } from '../../shared/care.ts';
import { shortenSite } from '../../shared/web-address.ts';
import { isWritten } from '../content/keyboard/written.ts';
import { tell } from '../host/vantle.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import type { ChromeState } from '../state/types.ts';
import { Dialog, Question } from '../ui/overlay/index.ts';
import { useSiteName } from '../ui/site-address.tsx';
import './dialogs.css';
import './guest-prompts.css';

/**
 * Completes the sentence "… wants to …", keyed by the permission's name. A permission not listed
 * here is shown by its raw name, so a new one still gets a question, if a less readable one.
 */
const WISHES: Record<string, string> = {
  media: 'use your camera and microphone',
  geolocation: 'know your location',
  notifications: 'send you notifications',
  'display-capture': 'capture your screen',
  'clipboard-read': 'see what you have copied',
  midi: 'use MIDI devices',
  midiSysex: 'use MIDI devices',
  pointerLock: 'lock your pointer',
  'local-network': 'connect to other programs on this computer and to devices on your network',
};

/**
 * Completes the sentence about the certificate, keyed by Chromium's error name. Other errors fall
 * back to "it could not be validated".
 */
const REASONS: Record<string, string> = {
  'net::ERR_CERT_AUTHORITY_INVALID': 'it is self-signed, or issued by an authority this device does not know',
  'net::ERR_CERT_COMMON_NAME_INVALID': 'it was issued for a different address than the one you are visiting',
  'net::ERR_CERT_DATE_INVALID': 'it has expired, or is not valid yet',
  'net::ERR_CERT_REVOKED': 'it has been revoked by its issuer',
  'net::ERR_CERT_WEAK_SIGNATURE_ALGORITHM': 'it is signed with an algorithm no longer considered safe',
};

/**
 * How often a waiting question checks whether the user has stopped writing, in milliseconds.
 */
const LOOK_MS = 200;

/**
 * The test in force while a question has not been painted yet: it refuses every press, whatever
 * its time.
 */
const isHidden = () => false;

/**
 * Wraps the functions that answer a question, so that a press counts only once the user could have read it. The time starts over whenever
 * the wording changes.
 */
function useCare(content: unknown) {
  // A ref, so that handlers created in an earlier render also consult the test in force now, and
  // replacing it causes no render.
  const isMeant = useRef<(pressedAt: number) => boolean>(isHidden);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the time starts anew with what is shown
  useLayoutEffect(() => {
    // Runs before the browser paints the new content, so a press meant for the previous question
    // can't answer this one.
    isMeant.current = isHidden;
    // The count starts in the next frame, about when the new wording appears, and not when React
    // rendered it. The test made here then judges each press by its own time.
    const frame = requestAnimationFrame(() => {
      isMeant.current = careFrom(performance.now());
    });
    // Stops a frame requested for old content from opening the test for content that has just
    // replaced it.
    return () => cancelAnimationFrame(frame);
  }, [content]);
  // A press that comes too early is dropped without a trace: the dialog stays open and the user
  // can press again. Event timestamps and `performance.now()` count from the same origin, so they
  // can be compared.
  return <Args extends unknown[]>(answer: (...args: Args) => void) =>
    (...args: Args) => {
      // The time of the press counts, not when a busy page receives the event.
      if (isMeant.current(window.event?.timeStamp ?? performance.now())) answer(...args);
    };
}

/** The question to show. It waits while a text field of the frame is in use, so as not to take focus in the middle of a word. */
function useQuestion<Request extends { id: number }>(read: (state: ChromeState) => Request | null): Request | null {
  const request = useStore(read);
  const getState = useGetState();
  // The ID that has been cleared for display. It lags behind the request while the user is
  // writing.
  const [shownId, setShownId] = useState<number | null>(null);
  const id = request?.id ?? null;
  useLayoutEffect(() => {
    if (id === shownId) return;
    const look = () => {
      // A null ID is taken over at once, since taking a question away steals no focus. A real ID
      // waits until `cmdk` is closed and no text is being written.
      if (id === null || !(getState().ui.cmdk || isWritten())) setShownId(id);
    };
    // The first look happens before paint, so a user who isn't writing gets the question without
    // delay. The timer covers the rest: the end of writing need not cause a render here. It stops
    // when `shownId` catches up, because that reruns the effect.
    look();
    const timer = setInterval(look, LOOK_MS);
    return () => clearInterval(timer);
  }, [id, shownId, getState]);
  // Withholds a request until its own ID is cleared. If 7 is on screen and 8 arrives, the IDs
  // differ, so this gives null until the effect has set `shownId` to 8; question 8 can't slip in
  // under the clearance given to 7.
  return id === shownId ? request : null;
}

/**
 * Each prompt reads its own slot of the `ui` state and waits on its own, so a request of one kind
 * doesn't replace one of another.
 */
export function GuestPrompts() {
  return (
    <>
      <PermissionPrompt />
      <ScreenShareDialog />
      <CertPrompt />
    </>
  );
}

function PermissionPrompt() {
  const request = useQuestion(({ ui }) => ui.permission);
  const dispatch = useDispatch();
  // Hooks must run in the same order in each render, so this comes before the early return and is
  // given null when there is no question.
  const care = useCare(request);
  if (!request) return null;
  // Blocking and closing both send `allow: false`. Closing adds `notNow: true`, so the receiver
  // can tell a put-off question from a refusal; for the buttons the field is left out altogether.
  const respond = (allow: boolean, notNow?: true) => {
    tell('permission-respond', { id: request.id, allow, ...(notNow && { notNow }) });
    dispatch({ ui: { permission: null } });
  };
  const answer = care((allow: boolean) => respond(allow));
  return (
    <Dialog
      key={request.id}
      title="Permission request"
      width={420}
      onClose={care(() => respond(false, true))}
      data-id="permission-prompt"
    >
      <div className="form">
        <Question>
          <Site url={request.origin} /> wants to {WISHES[request.permission] ?? request.permission}.
        </Question>
        <div className="form-actions">
          <button type="button" className="button" onClick={() => answer(false)}>
            Block
          </button>
          <button type="button" className="button primary" onClick={() => answer(true)}>
            Allow
          </button>
        </div>
      </div>
    </Dialog>
  );
}

/**
 * Offers the sources that came with the request. Picking one answers immediately; there is no
 * separate step to confirm it.
 */
function ScreenShareDialog() {
  const request = useQuestion(({ ui }) => ui.displayMedia);
  const dispatch = useDispatch();
  const care = useCare(request);
  if (!request) return null;
  // Called without a source, this declines: the message then carries the request's ID alone. The
  // callers wrap it in arrow functions, because passing it directly as `onClick` would hand it the
  // mouse event as the source.
  const answer = care((sourceId?: string) => {
    tell('display-media-respond', { id: request.id, ...(sourceId && { sourceId }) });
    dispatch({ ui: { displayMedia: null } });
  });
  return (
    <Dialog key={request.id} title="Share your screen" width={620} onClose={() => answer()} data-id="screen-share">
      <div className="form">
        <Question>
          Choose what <Site url={request.origin} /> can see. Nothing is shared until you select a source.
        </Question>
        <fieldset className="share-sources" aria-label="Share sources">
          {request.sources.map(({ id, name, kind, thumbnail }) => (
            <button type="button" key={id} onClick={() => answer(id)}>
              {thumbnail ? (
                <img src={thumbnail} alt="" />
              ) : (
                <span className="share-empty" aria-hidden>
                  ▣
                </span>
              )}
              <b className="cut" dir="auto">
                {name}
              </b>
              <small>{kind}</small>
            </button>
          ))}
        </fieldset>
        <div className="form-actions">
          <button type="button" className="button" onClick={() => answer()}>
            Cancel
          </button>
        </div>
      </div>
    </Dialog>
  );
}

/**
 * Asks whether to go on despite a certificate that failed verification. Closing the dialog counts
 * as going back, and that button also has the primary style. Ticking the checkbox doesn't restart
 * the reading time, since the request stays the same object.
 */
function CertPrompt() {
  const request = useQuestion(({ ui }) => ui.certPrompt);
  const [remember, setRemember] = useState(true);
  const dispatch = useDispatch();
  const care = useCare(request);
  if (!request) return null;
  const { id, host, error, subject, issuer, validExpiry, fingerprint } = request;
  const answer = care((trust: boolean) => {
    // `remember` goes along with trust alone: going back sends false even if the box is ticked, so
    // a refusal is not something to remember.
    tell('cert-respond', { id, trust, remember: trust && remember });
    dispatch({ ui: { certPrompt: null } });
  });
  // The labels double as keys, and the rows appear in this order. `validExpiry` is in seconds
  // while `Date` takes milliseconds, so 1,000 becomes 1,000,000. A missing or zero expiry leaves
  // out its row, whereas other empty values show a dash.
  const facts = {
    'Issued to': subject,
    'Issued by': issuer,
    ...(validExpiry && { Expires: new Date(validExpiry * 1000).toLocaleDateString() }),
    Fingerprint: fingerprint,
  };
  return (
    <Dialog
      key={id}
      title="This connection is not private"
      width={460}
      onClose={() => answer(false)}
      data-id="cert-prompt"
    >
      <div className="form">
        <Question>
          <Site url={`https://${host}`} /> presented a certificate this device cannot verify —{' '}
          {REASONS[error] ?? 'it could not be validated'}.
        </Question>
        <p className="form-note">
          On a home network this is normal for a device serving its own certificate. On the open internet it can mean
          someone is intercepting the connection.
        </p>
        <dl className="cert-facts">
          {Object.entries(facts).map(([name, value]) => (
            <div key={name}>
              <dt>{name}</dt>
              <dd>{value || '—'}</dd>
            </div>
          ))}
        </dl>
        <div className="checks">
          <label>
            <input type="checkbox" checked={remember} onChange={() => setRemember(!remember)} />
            <div>
              Remember this certificate for <Site url={`https://${host}`} />
            </div>
          </label>
        </div>
        <div className="form-actions">
          <button type="button" className="button primary" onClick={() => answer(false)}>
            Go back
          </button>
          <button type="button" className="button" onClick={() => answer(true)}>
            Continue
          </button>
        </div>
      </div>
    </Dialog>
  );
}

/** The name of the site that asks. A long name can't push the registered domain out of view. */
function Site({ url }: { url: string }) {
  // Falls back to "This site" when no name can be had for the URL, so the sentence around it still
  // reads properly.
  const name = useSiteName(url);
  return <b>{name ? shortenSite(name) : 'This site'}</b>;
}
