/*
 * Shows one saved login and lets the user copy, reveal, fill, edit or delete it. `login` supplies
 * the site and username at once, while the password is requested through `reveal` when it is to be
 * shown or copied. A shown password lives in this component's state and returns to the mask by
 * itself. Filling, editing and the confirmed deletion are handed to the parent through callbacks.
 */
import { Check, Copy, Eye, EyeOff } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { CredentialMetadata } from '../../../shared/bridge/passwords.ts';
import { tell } from '../../host/vantle.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { SiteAddress } from '../../ui/site-address.tsx';
import { asked } from './logins.ts';

/**
 * A revealed password is masked again after 30 seconds.
 */
const SHOWN_MS = 30_000;

type LoginDetailsProps = {
  login: CredentialMetadata;
  canFill: boolean;
  onFill(): void;
  onEdit(): void;
  onDelete(): void;
};

export function LoginDetails({ login, canFill, onFill, onEdit, onDelete }: LoginDetailsProps) {
  const { id, origin, username } = login;
  // Null means masked, a string means on screen. The eye button's label and icon follow from this
  // value too.
  const [password, setPassword] = useState<string | null>(null);
  const [copied, setCopied] = useState('');
  const [isDeleting, setDeleting] = useState(false);
  // The cleanup stops the timer when the password is hidden or the component goes away. Without
  // it, a password revealed at 0 s, hidden at 10 s and revealed again at 20 s would vanish at 30 s
  // instead of 50 s.
  useEffect(() => {
    if (password === null) return;
    const timer = setTimeout(() => setPassword(null), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [password]);

  // The check mark turns back into the copy icon after 3 seconds. Copying the other field restarts
  // the count.
  useEffect(() => {
    const timer = setTimeout(() => setCopied(''), 3000);
    return () => clearTimeout(timer);
  }, [copied]);

  /** Fetches the password. A native dialog asks the user each time, unless the password is already visible. */
  const reveal = async () => {
    // `asked` turns a rejected request into a failed answer, so refusal and failure both give null
    // and the mask stays.
    const answer = await asked(vantle.passwords.reveal({ id, origin }));
    return answer.ok ? answer.password : null;
  };
  const copy = async (what: 'Username' | 'Password') => {
    // A password on screen is reused. Otherwise it is fetched for the clipboard alone and never
    // enters the state, so copying does not display it.
    const text = what === 'Username' ? username : (password ?? (await reveal()));
    if (text === null) return;
    // The check mark waits for this call: if it rejects, `copied` stays as it was.
    await tell('clipboard-write', text);
    setCopied(what);
  };
  return (
    <div className="login-details">
      <dl>
        <dt>Site</dt>
        <dd data-tip={origin}>
          <SiteAddress url={origin} />
        </dd>
        <dt>Username</dt>
        <dd>
          <span className="cut" dir="auto">
            {username || 'No username'}
          </span>
          {username ? (
            <IconButton label="Copy username" onClick={() => void copy('Username')}>
              {copied === 'Username' ? <Check /> : <Copy />}
            </IconButton>
          ) : null}
        </dd>
        <dt>Password</dt>
        <dd>
          {password === null ? (
            <span>••••••••</span>
          ) : (
            <output className="secret" aria-label={`Password for ${origin}`}>
              {password}
            </output>
          )}
          <IconButton
            label={password === null ? 'Reveal' : 'Hide'}
            onClick={async () => setPassword(password === null ? await reveal() : null)}
          >
            {password === null ? <Eye /> : <EyeOff />}
          </IconButton>
          <IconButton label="Copy password" onClick={() => void copy('Password')}>
            {copied === 'Password' ? <Check /> : <Copy />}
          </IconButton>
        </dd>
      </dl>
      {isDeleting ? (
        <div className="form-actions">
          <small>Delete this login?</small>
          <button type="button" className="button danger" onClick={onDelete}>
            Delete
          </button>
          {/* "Keep" stands where "Delete" was, so that a double click there deletes nothing. */}
          <button type="button" className="button" onClick={() => setDeleting(false)}>
            Keep
          </button>
        </div>
      ) : (
        <div className="form-actions">
          <span className="sr-only" role="status">
            {copied ? `${copied} copied.` : ''}
          </span>
          <button type="button" className="button" disabled={!canFill} onClick={onFill}>
            Fill
          </button>
          <button type="button" className="button" onClick={onEdit}>
            Edit
          </button>
          <button type="button" className="button" onClick={() => setDeleting(true)}>
            Delete
          </button>
        </div>
      )}
    </div>
  );
}
