import { useEffect, useState } from 'react';
import { clearChatActionResult, requestChatAction, useChatCompanion } from '../state/chat.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { FormEnd } from '../ui/form-end.tsx';
import { Dialog, Question } from '../ui/overlay/index.ts';
import './dialogs.css';

export function RemoveChat() {
  const chat = useStore(({ ui }) => ui.chatRemove);
  const { actionResult } = useChatCompanion();
  const dispatch = useDispatch();
  const [isWorking, setWorking] = useState(false);
  const [error, setError] = useState('');
  const result = actionResult?.type === 'remove' && actionResult.conversationId === chat?.id ? actionResult : null;
  const close = () => {
    clearChatActionResult();
    dispatch({ ui: { chatRemove: null } });
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each answer
  useEffect(() => {
    if (!isWorking || !result) return;
    if (result.ok) return close();
    setWorking(false);
    setError(result.error ?? 'Quib Chat could not remove it.');
  }, [isWorking, result]);
  if (!chat) return null;
  const remove = () => {
    clearChatActionResult();
    setError('');
    setWorking(true);
    requestChatAction({ type: 'remove', conversationId: chat.id });
  };
  return (
    <Dialog
      title="Remove conversation"
      width={420}
      onClose={() => {
        if (!isWorking) close();
      }}
      data-id="chat-remove"
    >
      <div className="form">
        <Question>
          Remove <b>{chat.title}</b>?
        </Question>
        <p className="form-note">
          This deletes it for everyone in it, or leaves it if you are not its owner. Quib Chat does the work — it cannot
          be undone from here.
        </p>
        <FormEnd error={error} isBusy={isWorking} onCancel={close}>
          <button type="button" className="button primary" disabled={isWorking} onClick={remove}>
            {isWorking ? 'Removing…' : error ? 'Try again' : 'Remove'}
          </button>
        </FormEnd>
      </div>
    </Dialog>
  );
}
