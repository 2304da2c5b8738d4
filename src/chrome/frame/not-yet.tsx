/** Keeps the place of what has its button but not its service: it says so in words, and each line goes when the real thing comes. */
import { initialState } from '../state/store.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import type { ChromeUiState } from '../state/types.ts';
import { Dialog } from '../ui/overlay/index.ts';

const DIALOGS: Partial<Record<keyof ChromeUiState, string>> = {
  groupTabChatDialog: 'Ask Quibnet about tabs',
  groupChatDialog: 'Linked chat',
  chatShareDialog: 'Quib Chat',
  newChat: 'Quib Chat',
  chatRemove: 'Quib Chat',
  chatSettings: 'Quib Chat',
  protection: 'Protection',
  extensions: 'Extensions',
  bookmarkImportReview: 'Import browser data',
  reader: 'Reader mode',
};
const NAMED_DIALOGS: Partial<Record<NonNullable<ChromeUiState['dialog']>, string>> = {
  feedback: 'Send feedback',
  media: 'Camera & Microphone',
};

export function NotYet() {
  const dispatch = useDispatch();
  const field = useStore(({ ui }) => {
    const open = (Object.keys(DIALOGS) as (keyof ChromeUiState)[]).find((key) => ui[key]);
    return open ?? (ui.dialog && NAMED_DIALOGS[ui.dialog] ? 'dialog' : null);
  });
  const title = useStore(({ ui }) =>
    field === 'dialog' ? ui.dialog && NAMED_DIALOGS[ui.dialog] : field && DIALOGS[field],
  );
  if (!field || !title) return null;
  return (
    <Dialog
      title={title}
      width={360}
      onClose={() => dispatch({ ui: { [field]: initialState.ui[field] } })}
      data-id="not-yet"
    >
      <p className="not-yet">This is not available yet.</p>
    </Dialog>
  );
}
