import type { ReactNode } from 'react';

type FormEndProps = { error?: string | null | false; isBusy?: boolean; onCancel(): void; children: ReactNode };

/** The error, and "Cancel" beside the form's main buttons. */
export const FormEnd = ({ error, isBusy, onCancel, children }: FormEndProps) => (
  <>
    {error ? (
      <p className="form-error" role="alert">
        {error}
      </p>
    ) : null}
    <div className="form-actions">
      <button type="button" className="button" disabled={isBusy} onClick={onCancel}>
        Cancel
      </button>
      {children}
    </div>
  </>
);
