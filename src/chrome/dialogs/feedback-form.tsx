/*
 * Finds out whether the site in the active tab accepts feedback, gets a matching picture, and
 * sends the user's message to that site or to quibnet. The recipient is held in `isAboutUs`, which
 * the hint, the picture request, the caption and the submission all read, so they agree on it. It
 * starts as quibnet and moves to the site when the site proves capable, unless the user has
 * already used the checkbox. Each effect drops answers that arrive after its inputs have changed.
 */
import { host } from '#host';
import { useEffect, useRef, useState } from 'react';
import { shownHost } from '../../shared/shown-host.ts';
import { ask } from '../host/vantle.ts';
import { chatCompanionWebContentsId } from '../state/chat.ts';
import { idInUse } from '../state/refs.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { Dialog } from '../ui/overlay/index.ts';
import { ReportText, useReport } from './report-text.tsx';
import './dialogs.css';

/** A short feedback form, for the site in the tab if it accepts feedback, or else for us. */
export function FeedbackForm() {
  const dispatch = useDispatch();
  const close = () => dispatch({ ui: { dialog: null } });
  const webContentsId = useStore(({ activeTabId }) => idInUse(activeTabId));
  const [site, setSite] = useState<{ capable: boolean; host: string } | null>(null);
  const [isAboutUs, setAboutUs] = useState(true);
  // A ref rather than state, because the callback below must see a choice made after its effect
  // ran, and nothing on screen depends on it.
  const hasChosen = useRef(false);
  // reserves the picture's space while it is loading
  const [picture, setPicture] = useState<string | null | undefined>(host.phone ? null : undefined);
  // Sizes the waiting box like the window and at most 32vh high: at 1200 by 800 the ratio is 1.5,
  // so the width is capped at 48vh and the height comes to 32vh.
  const ratio = innerWidth / innerHeight;

  useEffect(() => {
    let isOver = false;
    void ask('feedback-capable', { webContentsId }).then((answer) => {
      if (isOver) return;
      // A missing answer counts as a site that takes no feedback. Any non-null value here also
      // lets the picture effect start.
      setSite(answer ?? { capable: false, host: '' });
      if (!hasChosen.current) setAboutUs(!answer?.capable);
    });
    return () => {
      isOver = true;
    };
  }, [webContentsId]);

  useEffect(() => {
    // Waiting for `site` means the recipient is settled first, so no picture is requested for
    // quibnet and then again for the site. On a phone `picture` is null from the start, which
    // leaves the figure out.
    if (!site || host.phone) return;
    let isOver = false;
    void ask('feedback-shot', isAboutUs ? {} : { webContentsId }).then(
      (answer) => !isOver && setPicture(answer?.uri ?? null),
    );
    return () => {
      isOver = true;
    };
  }, [site, isAboutUs, webContentsId]);

  const report = useReport(close, async (message) => {
    const answer = await ask('feedback-submit', {
      message,
      vantleSelf: isAboutUs,
      webContentsId,
      chatWebContentsId: chatCompanionWebContentsId(),
    });
    // No answer counts as a failed submission, just like an explicit refusal.
    return answer?.ok === true;
  });
  const hint = !site?.capable
    ? "This page can't receive feedback, so this report goes to quibnet."
    : isAboutUs
      ? 'Reporting an issue with quibnet itself.'
      : `This report goes to ${shownHost(site.host) || 'this site'}.`;
  return (
    <Dialog title="Send feedback" width={420} onClose={close} data-id="feedback">
      <form className="form" onSubmit={report.submit}>
        {site?.capable ? (
          <label className="form-row">
            <input
              type="checkbox"
              checked={isAboutUs}
              onChange={({ target }) => {
                hasChosen.current = true;
                setAboutUs(target.checked);
              }}
            />
            About quibnet itself
          </label>
        ) : null}
        <p className="form-note">{hint}</p>
        <ReportText report={report}>
          {picture !== null ? (
            <figure className="report-picture">
              {picture ? (
                <img src={picture} alt="Screenshot preview" />
              ) : (
                <div className="report-wait" style={{ aspectRatio: ratio, maxWidth: `${32 * ratio}vh` }} />
              )}
              <figcaption>
                {isAboutUs
                  ? 'quibnet · web content blurred'
                  : `${shownHost(site?.host ?? '') || 'This site'} · screenshot`}
              </figcaption>
            </figure>
          ) : null}
        </ReportText>
        {host.desktop ? (
          <p className="form-note">
            Tip: press <b>Ctrl+J</b> to capture effects that only show on hover.
          </p>
        ) : null}
      </form>
    </Dialog>
  );
}
