/*
 * Picks an explanation and the fitting buttons from an error code. Private windows and platforms
 * without a vault get no button, since trying again can't change either. The remaining cases offer
 * `onRetry`, which Vault sets to reload the logins; if that works, the list takes the place of
 * this message.
 */
import { Lock } from 'lucide-react';
import { keyringAdvice } from '../../../shared/no-keyring.ts';
import { bootRecord } from '../../state/boot-record.ts';
import { asked } from './logins.ts';

/** Shown in place of the logins when they can't be accessed, with the reason. */
export function Locked({ error, onRetry }: { error: string; onRetry?(): void }) {
  // Reloads only after an ok answer; otherwise the message and its buttons stay as they are.
  const startOver = async () => {
    if ((await asked(vantle.passwords.startOver())).ok) onRetry?.();
  };
  if (error === 'unauthorized')
    return <Reason title="Private windows have no saved passwords." text="Open them in a window of your account." />;
  if (error === 'no-vault') return <Reason title="Password storage is unavailable on this platform." />;
  if (error === 'unavailable')
    return (
      <Reason
        title="Secure platform encryption is unavailable. No passwords can be stored."
        text={`${keyringAdvice('They', bootRecord().os === 'linux')} Until then, text that you have typed in pages is also lost when the browser closes.`}
      >
        <button type="button" className="button" onClick={onRetry}>
          Try again
        </button>
      </Reason>
    );
  // Every other code ends up here. Only 'corrupt' is explained and offers a new vault; the rest
  // get an empty text and just the retry.
  return (
    <Reason
      title="The encrypted password vault could not be opened."
      text={error === 'corrupt' ? 'The file is damaged, or the key in your system’s keyring has changed.' : ''}
    >
      <button type="button" className="button" onClick={onRetry}>
        Try again
      </button>
      {error === 'corrupt' ? (
        <button type="button" className="button" onClick={() => void startOver()}>
          Start a new vault…
        </button>
      ) : null}
    </Reason>
  );
}

/**
 * The shared layout of all these messages. Without children it leaves out the row of buttons.
 */
function Reason({ title, text, children }: { title: string; text?: string; children?: React.ReactNode }) {
  return (
    <div className="nothing" role="alert">
      <Lock size={22} aria-hidden />
      <strong>{title}</strong>
      <p>{text}</p>
      {children ? <div className="form-actions">{children}</div> : null}
    </div>
  );
}
