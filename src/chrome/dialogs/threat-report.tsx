import { ask } from '../host/vantle.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { Dialog } from '../ui/overlay/index.ts';
import { ReportText, useReport } from './report-text.tsx';
import './dialogs.css';

/** "This is a mistake": the user's report about a blocked page, with what was blocked but not the address. */
export function ThreatReport() {
  const report = useStore((state) => state.ui.threatFeedback);
  const dispatch = useDispatch();
  const token = report?.token;
  const close = () =>
    dispatch(({ ui }) => (ui.threatFeedback?.token === token ? { ui: { threatFeedback: null } } : {}));
  const words = useReport(close, async (message) => {
    const answer = token && (await ask('threat-report-send', { token, message }));
    return !!answer && answer.ok;
  });
  if (!report) return null;
  const { metadata } = report;
  return (
    <Dialog title="Report a protection mistake" width={420} onClose={close} data-id="threat-report">
      <form className="form" onSubmit={words.submit}>
        <p className="form-note" data-id="threat-feedback-context">
          Reporting {metadata.host} · {metadata.category} · {metadata.ruleId} · {metadata.source}/{metadata.status}. No
          URL path, query, page content, screenshot, or page logs will be attached.
        </p>
        <ReportText report={words} />
      </form>
    </Dialog>
  );
}
