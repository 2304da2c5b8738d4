/** The chat beside the pages. */
import { useCallback, useContext, useEffect, useRef, useState } from 'react';
import { ChatPage } from '../content/chat-page.ts';
import { pressedSince } from '../content/keyboard/focus.ts';
import { type PageToCome, waitBesidePage } from '../content/keyboard/page-to-come.ts';
import { CreateGuest } from '../content/create-guest.ts';
import {
  chatCompanionSnapshot,
  isChatWanted,
  setChatCompanionWebContentsId,
  subscribeChatCompanion,
  takeChatKeyboard,
  updateChatConversationMetadata,
  useChatCompanion,
} from '../state/chat.ts';
import { useFirstPageThere } from '../state/first-page.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import './chat.css';

const CHAT_SHARE_ACK_TIMEOUT_MS = 10_000;
const PATIENCE_MS = 15_000;
const UNREACHED = 'Quib Chat could not be reached. Check your connection and retry.';
const SILENT = 'Quib Chat isn’t responding.';
const ELSEWHERE = 'This page is not Quib Chat.';
const UNCONFIRMED = 'Quib Chat did not confirm the draft. Check your connection and retry.';

/** The panel with the chat. If it is open when a window starts, it waits until the window's page has loaded. */
export function Chat() {
  const isPageThere = useFirstPageThere();
  const [isWanted, setWanted] = useState(isChatWanted);
  useEffect(() => subscribeChatCompanion(() => setWanted((was) => was || isChatWanted())), []);
  return isPageThere || isWanted ? <ChatPanelContent /> : null;
}

function ChatPanelContent() {
  const create = useContext(CreateGuest);
  const box = useRef<HTMLDivElement>(null);
  const place = useRef<HTMLDivElement>(null);
  const page = useRef<ChatPage>(null);
  const dispatch = useDispatch();
  const getState = useGetState();
  const [here, setHere] = useState(0);
  /** Set when the chat has sent its conversations, and has therefore drawn them. */
  const [isDrawn, setDrawn] = useState(false);
  const [failed, setFailed] = useState(false);
  const [isAway, setAway] = useState(false);
  const [isLate, setLate] = useState(false);
  const { targets, isOpening } = useChatCompanion();

  useEffect(() => {
    const chat = new ChatPage(create, place.current!, '', {
      here(isHere) {
        setHere((count) => (isHere ? Math.abs(count) + 1 : -Math.abs(count)));
        setDrawn(false);
        setLate(false);
        if (isHere) setFailed(false);
      },
      failed: () => setFailed(true),
      went: (isChat) => setAway(!isChat),
      said(channel, payload) {
        if (channel === 'quib-browser:chat-conversations') {
          updateChatConversationMetadata(payload);
          setDrawn(true);
        }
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
    if (isHere && targetConversationId) void page.current?.say('quib-browser:chat-select', targetConversationId);
  }, [here, targets]);
  const keyboard = useRef<PageToCome>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: as above
  useEffect(() => {
    if (!takeChatKeyboard()) return;
    keyboard.current?.stop();
    keyboard.current = waitBesidePage(box.current!);
    page.current?.view.sendKeys(pressedSince()); // its keys may still go to the previous conversation
  }, [targets]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: as above, once there is something to write in
  useEffect(() => {
    if (isDrawn && !isOpening) keyboard.current?.give(page.current!.view);
  }, [isDrawn, isOpening, targets]);
  useEffect(() => () => void keyboard.current?.stop(), []);

  useEffect(() => {
    if (isDrawn || isAway || failed) return;
    // The chat may still load, and what its page shows by now may be meant for the user.
    const timer = setTimeout(() => (isHere ? setLate(true) : setFailed(true)), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, [isHere, isDrawn, isAway, failed]);

  const again = () => {
    setFailed(false);
    page.current?.startAgain();
  };
  const share = useShare(page, here, failed);
  const isSilent = isLate && !isDrawn;
  const problem = failed ? UNREACHED : isAway ? ELSEWHERE : isSilent ? SILENT : share.isLate ? UNCONFIRMED : null;
  return (
    <div ref={box} className="chat-panel" tabIndex={-1}>
      {problem ? (
        <div className={failed ? 'chat-away' : 'chat-trouble'} role="alert">
          <p>{problem}</p>
          <button
            type="button"
            className="button"
            aria-label={share.isPending ? 'Retry sharing with Quib Chat' : undefined}
            onClick={isHere && !failed && !isSilent ? share.again : again}
          >
            {isAway && !failed ? 'Back' : 'Retry'}
          </button>
        </div>
      ) : null}
      <div ref={place} className="chat-guest" hidden={failed} />
    </div>
  );
}

/** Sends a page that the user shares to the chat, which confirms it. */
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
  return { isPending: share !== null, isLate: share !== null && late === share.id, again };
}
