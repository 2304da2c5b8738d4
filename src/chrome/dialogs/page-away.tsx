import './dialogs.css';

/** In place of a page that a dialog consists of. */
export const PageAway = ({ name, onRetry }: { name: string; onRetry(): void }) => (
  <div className="page-away" role="alert">
    <p>{name} could not be reached. Check your connection and retry.</p>
    <button type="button" className="button" onClick={onRetry}>
      Retry
    </button>
  </div>
);
