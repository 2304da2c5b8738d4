import { useState } from 'react';
import { useDispatch, useStore } from '../state/store-context.ts';
import { Dialog } from '../ui/overlay/index.ts';
import { ask } from '../ui/shell.ts';
import './dialogs.css';

const SENT_MS = 900;

/** "This is a mistake": what the user says of a page that was blocked, with what was blocked but not the address. */
export function ThreatReport() {
  const report = useStore((state) => state.ui.threatFeedback);
  const dispatch = useDispatch();
  const [message, setMessage] = useState('');
  const [step, setStep] = useState<'idle' | 'sending' | 'sent' | 'error'>('idle');
  if (!report) return null;
  const { token, metadata } = report;
  const close = () =>
    dispatch(({ ui }) => (ui.threatFeedback?.token === token ? { ui: { threatFeedback: null } } : {}));
  const canSend = message.trim() !== '' && step !== 'sending' && step !== 'sent';
  const send = async () => {
    if (!canSend) return;
    setStep('sending');
    const answer = await ask('threat-report-send', { token, message });
    setStep(answer?.ok ? 'sent' : 'error');
    if (answer?.ok) setTimeout(close, SENT_MS);
  };
  return (
    <Dialog title="Report a protection mistake" width={420} onClose={close} data-id="threat-report">
      <form
        className="form"
        onSubmit={(event) => {
          event.preventDefault();
          void send();
        }}
      >
        <p className="form-note" data-id="threat-feedback-context">
          Reporting {metadata.host} · {metadata.category} · {metadata.ruleId} · {metadata.source}/{metadata.status}. No
          URL path, query, page content, screenshot, or page logs will be attached.
        </p>
        <textarea
          className="field text"
          rows={5}
          aria-label="What is wrong"
          placeholder="What's working, what's not…"
          data-first
          value={message}
          onChange={(event) => setMessage(event.target.value)}
          onKeyDown={(event) => {
            if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) void send();
          }}
        />
        {step === 'error' ? <p role="alert">Could not send. Try again.</p> : null}
        <div className="form-actions">
          <button type="submit" className="button primary" disabled={!canSend}>
            {step === 'sending' ? 'Sending…' : step === 'sent' ? 'Thanks — sent!' : 'Send'}
          </button>
        </div>
      </form>
    </Dialog>
  );
}
