/*
 * Edits the rules by which new passwords are generated. The form starts with defaults, replaces
 * them with the stored policy once that arrives, and sends the whole policy back on saving.
 */
import { useEffect, useState } from 'react';
import { GENERATED_LENGTH, type PasswordGenerationPolicy } from '../../../shared/bridge/passwords.ts';
import { Field, PanelForm } from './form.tsx';
import { asked, type Notice } from './logins.ts';

/**
 * The keys are also the names of the policy's switches, so each checkbox reads and flips
 * `policy[kind]` directly.
 */
const KINDS = { uppercase: 'Uppercase letters', numbers: 'Numbers', symbols: 'Symbols' };

export function PolicyForm({ onDone }: { onDone(notice?: Notice): void }) {
  // In effect until the stored policy arrives, and kept if the request fails.
  const [policy, setPolicy] = useState<PasswordGenerationPolicy>({
    length: GENERATED_LENGTH.usual,
    uppercase: true,
    numbers: true,
    symbols: true,
  });
  const [error, setError] = useState('');
  // `void` makes the effect return undefined; React would take a returned promise for a cleanup
  // function.
  useEffect(
    () =>
      void asked(vantle.passwords.generationPolicy()).then((answer) => {
        if (answer.ok) setPolicy(answer.policy);
      }),
    [],
  );
  // Success passes a notice to `onDone`, while canceling passes none. Any failure keeps the form
  // open with the same message.
  const save = async () => {
    const answer = await asked(vantle.passwords.setGenerationPolicy(policy));
    if (answer.ok) onDone({ text: 'Generation settings saved.' });
    else setError('Choose a password length from 16 through 64 characters.');
  };
  return (
    <PanelForm
      title="Password generation settings"
      note="Lowercase letters are always included. New passwords use these settings after you save them; existing passwords do not change."
      error={error}
      submit="Save generation settings"
      onSubmit={save}
      onCancel={() => onDone()}
      data-id="password-generation-policy"
    >
      <Field
        label="Length"
        first
        type="number"
        min={GENERATED_LENGTH.min}
        max={GENERATED_LENGTH.max}
        value={policy.length || ''}
        onChange={(length) => setPolicy({ ...policy, length: Number(length) })}
      />
      <fieldset className="checks">
        <legend>Include</legend>
        {(Object.keys(KINDS) as (keyof typeof KINDS)[]).map((kind) => (
          <label key={kind}>
            <input
              type="checkbox"
              checked={policy[kind]}
              onChange={() => setPolicy({ ...policy, [kind]: !policy[kind] })}
            />
            {KINDS[kind]}
          </label>
        ))}
      </fieldset>
    </PanelForm>
  );
}
