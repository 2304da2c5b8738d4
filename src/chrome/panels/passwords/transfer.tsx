/** Exports logins from the vault and imports them. This page only ever sees passphrases and counts. */
import { useState } from 'react';
import type { PasswordImportPreview } from '../../../shared/bridge/passwords.ts';
import { Field, PanelForm } from './form.tsx';
import { asked, type Notice, problem } from './logins.ts';

/**
 * Gets a notice when there is a result to report, and none when the user cancels.
 */
type Done = { onDone(notice?: Notice): void };
/** `source` names the other browser's file. */
export type Review = PasswordImportPreview & { source?: string };

/**
 * Minimum length of a passphrase for export and import. The messages below spell the number out,
 * so they have to change with it.
 */
const LEAST = 12;
/**
 * Props shared by the passphrase fields. `as const` keeps `type` the literal 'password' instead of
 * any string.
 */
const passphrase = { type: 'password', maxLength: 1024 } as const;

/**
 * Asks for a passphrase twice and requests the export with it. A finished export ends in `onDone`
 * with the number of passwords; a failure keeps the form open.
 */
export function ExportForm({ onDone }: Done) {
  const [first, setFirst] = useState('');
  const [second, setSecond] = useState('');
  const [error, setError] = useState('');
  const send = async () => {
    // Checking the length of one field is enough, because the other must equal it. Two matching
    // entries of 11 characters fail, two of 12 pass.
    if (first.length < LEAST || first !== second)
      return setError('Use a matching passphrase of at least 12 characters.');
    // Clears the fields before the request, so the passphrase does not stay in the form while the
    // request runs. `first` still holds the typed text in this call, because setting state only
    // affects the next render. After a failure or a canceled request, both fields must be filled
    // in again.
    setFirst('');
    setSecond('');
    setError('');
    const answer = await asked(vantle.passwords.exportPortable({ passphrase: first }));
    if (answer.ok) onDone({ text: `${answer.exported} encrypted passwords exported.` });
    else if (answer.error !== 'cancelled') setError('The encrypted password export could not be created.');
  };
  return (
    <PanelForm
      title="Export portable encrypted vault"
      note="Use a unique passphrase. Vantle cannot recover it. No plaintext file is written."
      error={error}
      submit="Export encrypted file"
      onSubmit={send}
      onCancel={() => onDone()}
    >
      <Field
        {...passphrase}
        label="Export passphrase"
        first
        autoComplete="new-password"
        value={first}
        onChange={setFirst}
      />
      <Field
        {...passphrase}
        label="Confirm passphrase"
        autoComplete="new-password"
        value={second}
        onChange={setSecond}
      />
    </PanelForm>
  );
}

/**
 * The first of two steps: it sends the passphrase, and a successful preview goes to `onReview`.
 * The import itself is requested by `ImportReview`.
 */
export function ImportForm({ onDone, onReview }: Done & { onReview(review: Review): void }) {
  const [typed, setTyped] = useState('');
  const [error, setError] = useState('');
  const send = async () => {
    if (typed.length < LEAST) return setError('Enter the export passphrase (at least 12 characters).');
    // Emptied early as in `ExportForm`; the request below still gets the text from this render.
    setTyped('');
    setError('');
    const answer = await asked(vantle.passwords.importPreview({ passphrase: typed }));
    // The whole answer is passed on, because the review needs its `previewId` to commit as well as
    // its counts. A canceled request leaves the form open without a message.
    if (answer.ok) onReview(answer);
    else if (answer.error === 'decrypt-failed')
      setError('The passphrase is incorrect or the encrypted file was changed.');
    else if (answer.error !== 'cancelled') setError('The selected encrypted password vault could not be opened.');
  };
  return (
    <PanelForm
      title="Import portable encrypted vault"
      note="Current browser identity only. You will review counts before passwords change."
      error={error}
      submit="Choose encrypted file…"
      onSubmit={send}
      onCancel={() => onDone()}
    >
      <Field
        {...passphrase}
        label="Import passphrase"
        first
        autoComplete="current-password"
        value={typed}
        onChange={setTyped}
      />
    </PanelForm>
  );
}

/**
 * Keyed by the error code of the preview request. `CsvForm` has a general message for codes that
 * are not listed.
 */
const CSV_PROBLEMS: Record<string, string> = {
  'encrypted-store':
    'This is the other browser’s own encrypted store. Export the passwords there first, then choose the exported file.',
  'too-large': 'The file is too large.',
  'too-many-rows': 'The file contains too many passwords.',
  binary: 'This file contains no exported passwords.',
  'no-valid-rows': 'The file contains no login for a secure site (https).',
  unsupported: 'This file contains no exported passwords: it needs columns called url, username and password.',
};

/** Other browsers lock their passwords away; only a file that they export themselves gets them out. */
export function CsvForm({ onDone, onReview }: Done & { onReview(review: Review): void }) {
  const [error, setError] = useState('');
  // Clears the last error first, so that an old message does not stand beside a new attempt.
  // Cancelling then leaves the form without one.
  const choose = async () => {
    setError('');
    const answer = await asked(vantle.passwords.chromiumImportPreview());
    if (answer.ok) onReview(answer);
    else if (answer.error !== 'cancelled') setError(CSV_PROBLEMS[answer.error] ?? 'The file could not be read.');
  };
  return (
    <PanelForm
      title="Passwords from another browser"
      error={error}
      submit="Choose the file…"
      onSubmit={choose}
      onCancel={() => onDone()}
    >
      <ol className="form-steps">
        <li>In the other browser, open its settings and find your passwords.</li>
        <li>Choose “Export passwords”, often under a three-dot menu, and save the file.</li>
        <li>Choose that file here. You will see how many passwords it has before anything is imported.</li>
        <li>Delete the file afterward: anyone who finds it can read your passwords.</li>
      </ol>
    </PanelForm>
  );
}

/**
 * The second step of both imports: it shows the counts of the preview and commits it by
 * `previewId`. Every answer ends in `onDone`, failures included, so this form has no error state;
 * trying again means starting from a new preview.
 */
export function ImportReview({ review, onDone }: Done & { review: Review }) {
  const { previewId, source, total, add, update, duplicate, rejected } = review;
  // The checkbox is drawn only with a `source`. Without one this stays true, and the counts alone
  // decide whether the import can be submitted.
  const [chosen, setChosen] = useState(true);
  const take = async () => {
    const answer = await asked(
      source
        ? vantle.passwords.chromiumImportCommit({ previewId, categories: ['passwords'] })
        : vantle.passwords.importCommit({ previewId }),
    );
    if (answer.ok) {
      // The `rollbackId` in the notice is what lets the import be undone. With 3 added, 1 updated
      // and 2 duplicates, the text is "3 added · 1 updated · 2 skipped."; without a `source`, the
      // skipped part is left out.
      const { rollbackId, added, updated, duplicates } = answer;
      onDone({ rollbackId, text: `${added} added · ${updated} updated${source ? ` · ${duplicates} skipped` : ''}.` });
    } else if (answer.error === 'cancelled') onDone();
    else if (answer.error === 'vault-changed')
      onDone(problem('Your saved passwords have changed in the meantime. Choose the file again.'));
    else onDone(problem('The reviewed password import expired or could not be applied.'));
  };
  // The import needs something to change: a preview with 0 new, 0 updates and 5 duplicates
  // disables the button.
  return (
    <PanelForm
      title={source ? 'Review password import' : 'Review encrypted password import'}
      note={
        source
          ? 'Nothing has been imported yet. Delete the file afterward: anyone who finds it can read your passwords.'
          : 'No usernames, sites, titles, or passwords leave the privileged vault process.'
      }
      submit={source ? 'Import selected category' : 'Import reviewed passwords'}
      disabled={!chosen || add + update === 0}
      onSubmit={take}
      onCancel={() => onDone()}
      data-id={source ? 'chromium-password-import-preview' : 'password-import-preview'}
    >
      <div>
        {source ? <p>Source: {source}</p> : null}
        <p>{source ? `${total} CSV rows reviewed` : `${total} encrypted entries reviewed`}</p>
        <p>
          {add} new · {update} updates
        </p>
        <p>
          {duplicate} duplicates · {rejected} rejected
        </p>
        {rejected ? (
          <p className="form-note">
            Skipped: logins without a password, logins for sites without https, and damaged lines.
          </p>
        ) : null}
      </div>
      {source ? (
        <div className="checks">
          <label>
            <input type="checkbox" checked={chosen} onChange={() => setChosen(!chosen)} />
            Passwords ({total})
          </label>
        </div>
      ) : null}
    </PanelForm>
  );
}
