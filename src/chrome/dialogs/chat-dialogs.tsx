/** A new conversation, and the settings of one: both are pages of the chat. */
import { useContext, useEffect, useRef, useState } from 'react';
import { MAX_CONVERSATION_ID } from '../../shared/chat.ts';
import { type ChatEars, ChatPage } from '../content/chat-page.ts';
import { firstPicture } from '../content/keyboard/first-picture.ts';
import { waitBesidePage } from '../content/keyboard/page-to-come.ts';
import { CreateGuest } from '../content/create-guest.ts';
import { openChat } from '../state/chat.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import { Dialog } from '../ui/overlay/index.ts';
import './dialogs.css';
import { PageAway } from './page-away.tsx';
import './chat-dialogs.css';

export function NewChat() {
  const dispatch = useDispatch();
  const getState = useGetState();
  const close = () => dispatch({ ui: { newChat: null } });
  return (
    <Dialog title="New chat" width={440} height={560} hideHeader onClose={close} data-id="new-chat">
      <ChatFrame
        path="new-chat"
        said={(channel, payload) => {
          if (channel !== 'quib-browser:chat-created') return;
          close();
          const id = typeof payload === 'string' ? payload.trim().slice(0, MAX_CONVERSATION_ID) : '';
          if (id) openChat({ dispatch, getState }, id);
        }}
      />
    </Dialog>
  );
}

export function ChatSettings() {
  const chat = useStore(({ ui }) => ui.chatSettings);
  const dispatch = useDispatch();
  if (!chat) return null;
  return (
    <Dialog
      title={`${chat.title} settings`}
      width={460}
      height={600}
      onClose={() => dispatch({ ui: { chatSettings: null } })}
      data-id="chat-settings"
    >
      <ChatFrame path={`settings/${encodeURIComponent(chat.id)}`} />
    </Dialog>
  );
}

function ChatFrame({ path, said = () => {} }: { path: string; said?: ChatEars['said'] }) {
  const create = useContext(CreateGuest);
  const box = useRef<HTMLDivElement>(null);
  const place = useRef<HTMLDivElement>(null);
  const [failed, setFailed] = useState(false);
  const [tries, setTries] = useState(0);
  const latest = useRef(said);
  latest.current = said;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each try has a page of its own
  useEffect(() => {
    const page = new ChatPage(create, place.current!, path, {
      here: () => {},
      said: (...message) => latest.current(...message),
      failed: () => setFailed(true),
    });
    const keyboard = waitBesidePage(box.current!);
    void firstPicture(page.view, path).then(() => keyboard.give(page.view));
    return () => {
      keyboard.stop();
      page.close();
    };
  }, [create, path, tries]);
  const again = () => {
    setFailed(false);
    setTries((count) => count + 1);
  };
  return (
    <div ref={box} className="chat-frame" tabIndex={-1} data-first="">
      {failed ? <PageAway name="Quib Chat" onRetry={again} /> : null}
      <div ref={place} className="service-page" hidden={failed} />
    </div>
  );
}
