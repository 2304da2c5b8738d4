/** The chat beside the pages. */
import { useCallback, useContext, useEffect, useRef, useState } from 'react';
import { ChatPage } from '../content/chat-page.ts';
import { CreateGuest } from '../content/create-guest.ts';
import {
  chatCompanionSnapshot,
  setChatCompanionWebContentsId,
  takeChatKeyboard,
  updateChatConversationMetadata,
  useChatCompanion,
} from '../state/chat.ts';
import { useFirstPageThere } from '../state/first-page.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import './chat.css';

const CHAT_SHARE_ACK_TIMEOUT_MS = 10_000;
const UNREACHED = 'Quib Chat could not be reached. Check your connection and retry.';
const UNCONFIRMED = 'Quib Chat did not confirm the draft. Check your connection and retry.';

export const Chat = () => (useFirstPageThere() ? <ChatPanelContent /> : null);

function ChatPanelContent() {
  const create = useContext(CreateGuest);
  const place = useRef<HTMLDivElement>(null);
  const page = useRef<ChatPage>(null);
  const dispatch = useDispatch();
  const getState = useGetState();
  const [here, setHere] = useState(0);
  const [failed, setFailed] = useState(false);
  const { targets } = useChatCompanion();

  useEffect(() => {
    const chat = new ChatPage(create, place.current!, '', {
      here(isHere) {
        setHere((count) => (isHere ? Math.abs(count) + 1 : -Math.abs(count)));
        if (isHere) setFailed(false);
      },
      failed: () => setFailed(true),
      said(channel, payload) {
        if (channel === 'quib-browser:chat-conversations') updateChatConversationMetadata(payload);
        if (channel === 'quib-browser:share-accepted' && payload === getState().ui.chatShare?.id)
          dispatch({ ui: { chatShare: null } });
      },
    });
    page.current = chat;
    chat.view.on('attached', () => setChatCompanionWebContentsId(chat.view.id));
    return () => {
      setChatCompanionWebContentsId(-1);
      chat.close();
    };
  }, [create, dispatch, getState]);

  const isHere = here > 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each document is told anew, and so is each wish
  useEffect(() => {
    const { targetConversationId } = chatCompanionSnapshot();
    if (!isHere) return;
    const selected = targetConversationId && page.current?.say('quib-browser:chat-select', targetConversationId);
    void Promise.resolve(selected).then(() => takeChatKeyboard() && page.current?.view.element.focus());
  }, [here, targets]);

  const again = () => {
    setFailed(false);
    page.current?.view.reload();
  };
  const trouble = useShare(page, here, failed);
  return (
    <div className="chat-panel">
      {failed || trouble.text ? (
        <div className={failed ? 'chat-away' : 'chat-trouble'} role="alert">
          <p>{failed ? UNREACHED : trouble.text}</p>
          <button
            type="button"
            className="button"
            aria-label={trouble.isPending ? 'Retry sharing with Quib Chat' : undefined}
            onClick={isHere && !failed ? trouble.again : again}
          >
            Retry
          </button>
        </div>
      ) : null}
      <div ref={place} className="chat-guest" hidden={failed} />
    </div>
  );
}

/** Hands a page that the user shares to the chat, which says when it has it. */
function useShare(page: React.RefObject<ChatPage | null>, here: number, failed: boolean) {
  const share = useStore(({ ui }) => ui.chatShare);
  const [late, setLate] = useState<string | null>(null);
  const [tries, setTries] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new document of the chat knows nothing of it, nor does one that is asked again
  useEffect(() => {
    if (!share || failed) return;
    if (here > 0) void page.current?.say('quib-browser:share', share);
    const timer = setTimeout(() => setLate(share.id), CHAT_SHARE_ACK_TIMEOUT_MS);
    return () => clearTimeout(timer);
  }, [share, here, failed, tries]);
  const again = useCallback(() => {
    setLate(null);
    setTries((count) => count + 1);
  }, []);
  const isPending = share !== null;
  return { text: isPending && late === share.id ? UNCONFIRMED : '', isPending, again };
}
