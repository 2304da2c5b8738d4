/** What all reports have in common: a text, a button that sends it, and the result. */
import { type FormEvent, type ReactNode, useState } from 'react';

const SENT_MS = 900;

type Report = {
  message: string;
  step: 'idle' | 'sending' | 'sent' | 'error';
  canSend: boolean;
  write(message: string): void;
  submit(event?: FormEvent): void;
};

export function useReport(close: () => void, send: (message: string) => Promise<boolean>): Report {
  const [message, write] = useState('');
  const [step, setStep] = useState<Report['step']>('idle');
  const canSend = message.trim() !== '' && step !== 'sending' && step !== 'sent';
  const submit = async (event?: FormEvent) => {
    event?.preventDefault();
    if (!canSend) return;
    setStep('sending');
    const isSent = await send(message).catch(() => false);
    setStep(isSent ? 'sent' : 'error');
    if (isSent) setTimeout(close, SENT_MS);
  };
  return { message, step, canSend, write, submit: (event) => void submit(event) };
}

export function ReportText({ report, children }: { report: Report; children?: ReactNode }) {
  const { message, step, canSend, write, submit } = report;
  return (
    <>
      <textarea
        className="field text"
        rows={5}
        aria-label="What do you want to say?"
        placeholder="What's working, what's not…"
        data-first
        value={message}
        onChange={(event) => write(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) submit();
        }}
      />
      {children}
      {step === 'error' ? <p role="alert">Could not send. Try again.</p> : null}
      <div className="form-actions">
        <button type="submit" className="button primary" disabled={!canSend}>
          {step === 'sending' ? 'Sending…' : step === 'sent' ? 'Thanks — sent!' : 'Send'}
        </button>
      </div>
    </>
  );
}
