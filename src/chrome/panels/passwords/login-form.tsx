/*
 * Collects the fields of a login and sends them to the vault, either to save them or to have a
 * password generated for a new one. Both requests pass through `finish`, which calls `onDone` on
 * success and otherwise shows a message above the unchanged input.
 */
import { Eye, EyeOff } from 'lucide-react';
import { useState } from 'react';
import type { CredentialMetadata } from '../../../shared/bridge/passwords.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { Field, PanelForm } from './form.tsx';
import { asked } from './logins.ts';

/**
 * Wording for errors that the input did not cause. Other codes get the caller's `otherwise`.
 */
const PROBLEMS: Record<string, string> = {
  unavailable: 'Secure platform encryption is unavailable. Nothing was saved.',
  full: 'The vault is full. Delete a login first.',
};

/** A form that edits `login` or, without one, adds a login, which is assumed to be for the open page. */
export function LoginForm({ login, url, onDone }: { login?: CredentialMetadata; url: string; onDone(): void }) {
  // The props only seed the state: a later change of `login` or `url` does not overwrite what was
  // typed.
  const [origin, setOrigin] = useState(login?.origin ?? url);
  const [username, setUsername] = useState(login?.username ?? '');
  // Starts empty even for an existing login. When editing, an empty password does not disable
  // "Update", and it is sent as an empty string.
  const [password, setPassword] = useState('');
  const [title, setTitle] = useState(login?.title ?? '');
  const [isShown, setShown] = useState(false);
  const [error, setError] = useState('');

  const typed = { origin: /^[a-z]+:/i.test(origin.trim()) ? origin : `https://${origin.trim()}`, username, title };
  const finish = async (request: Promise<{ ok: true } | { ok: false; error: string }>, otherwise: string) => {
    const answer = await asked(request);
    if (answer.ok) onDone();
    else setError(PROBLEMS[answer.error] ?? otherwise);
  };
  // The `id` is sent only when editing; spreading undefined adds no key.
  const save = () =>
    finish(
      vantle.passwords.save({ ...(login && { id: login.id }), ...typed, password }),
      'Enter a valid HTTPS site, username, password, and title.',
    );
  // A password already typed in the form is not sent here.
  const generate = () => finish(vantle.passwords.generate(typed), 'Enter a valid HTTPS site, username, and title.');
  return (
    <PanelForm
      title={login ? 'Edit password' : 'Add password'}
      error={error}
      submit={login ? 'Update' : 'Save'}
      disabled={!origin.trim() || !(password || login)}
      onSubmit={save}
      onCancel={onDone}
      more={
        login ? null : (
          <button type="button" className="button" disabled={!origin.trim()} onClick={() => void generate()}>
            Generate & save
          </button>
        )
      }
    >
      <Field
        label="Site"
        value={origin}
        onChange={setOrigin}
        placeholder="https://example.com"
        inputMode="url"
        first={!login}
      />
      <Field label="Username" value={username} onChange={setUsername} maxLength={320} first={!!login} />
      <Field
        label="Password"
        value={password}
        onChange={setPassword}
        maxLength={4096}
        type={isShown ? 'text' : 'password'}
        autoComplete="new-password"
        placeholder={login ? 'Leave empty to keep it' : ''}
      >
        <IconButton label={isShown ? 'Hide password' : 'Show password'} onClick={() => setShown(!isShown)}>
          {isShown ? <EyeOff /> : <Eye />}
        </IconButton>
      </Field>
      <Field label="Title" value={title} onChange={setTitle} maxLength={200} />
    </PanelForm>
  );
}
