import type { ComponentProps, ReactNode } from 'react';
import { FormEnd } from '../../ui/form-end.tsx';

type PanelFormProps = {
  title: string;
  note?: string;
  error?: string;
  submit: string;
  disabled?: boolean;
  /** Extra buttons besides those that every form has. */
  more?: ReactNode;
  children?: ReactNode;
  onSubmit(): unknown;
  onCancel(): void;
  'data-id'?: string;
};

/** A form in place of the list, until it is submitted or left; Escape leaves it. */
export function PanelForm({
  title,
  note,
  error,
  submit,
  disabled,
  more,
  children,
  onSubmit,
  onCancel,
  ...rest
}: PanelFormProps) {
  return (
    <form
      className="form scrolls"
      data-id={rest['data-id']}
      onSubmit={(event) => {
        event.preventDefault();
        void onSubmit();
      }}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return;
        event.stopPropagation();
        onCancel();
      }}
    >
      <h2>{title}</h2>
      {note ? <p className="form-note">{note}</p> : null}
      {children}
      <FormEnd error={error} onCancel={onCancel}>
        {more}
        <button type="submit" className="button primary" disabled={disabled}>
          {submit}
        </button>
      </FormEnd>
    </form>
  );
}

type FieldProps = Omit<ComponentProps<'input'>, 'onChange'> & {
  label: string;
  onChange(value: string): void;
  /** Whether this field has focus when the form opens. */
  first?: boolean;
};

export function Field({ label, onChange, first, children, ...rest }: FieldProps) {
  return (
    <div className="form-field">
      <label>
        {label}
        <input
          // biome-ignore lint/a11y/noAutofocus: the form was just asked for
          autoFocus={first}
          className="field"
          autoComplete="off"
          spellCheck={false}
          {...rest}
          onChange={(event) => onChange(event.target.value)}
        />
      </label>
      {children}
    </div>
  );
}
