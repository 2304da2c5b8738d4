/*
 * Draws the sidebar section of chat conversations. Rows come from the shared chat companion state
 * through shownConversations, and a press on a row goes to selectChat, which opens or closes that
 * conversation in the panel beside the page. Pinning is requested directly, while removing first
 * puts the conversation into the ui state for a dialog to confirm. Below the rows, one note at
 * most tells how the loading stands, and while the chat service has not answered, that note also
 * schedules another attempt.
 */
import { MessageCircle, PanelRightOpen, Pin, PinOff, RotateCw, Trash2 } from 'lucide-react';
import { useEffect } from 'react';
import type { ChatConversation } from '../../shared/chat.ts';
import { CHAT_APP_ID, CHATS_SECTION } from '../../shared/chrome-config.ts';
import {
  clearChatActionResult,
  conversationInPanel,
  isChatOpen,
  isListed,
  loadChatConversations,
  loadsChats,
  openChat,
  requestChatAction,
  selectChat,
  shownConversations,
  startNewChat,
  useChatCompanion,
} from '../state/chat.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import { badgeText } from '../ui/app-tile.ts';
import { ChatAvatar } from '../ui/chat-avatar.tsx';
import { trackLongPress } from '../ui/drag.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { roveFocus } from '../ui/rove.ts';
import { sectionModeMenuItems, useSections } from '../ui/use-sections.ts';
import './side-row.css';
import './chat-section.css';
import { chatRowMenuItems } from './menus/chat-menu.tsx';
import { SectionHead } from './section-head.tsx';

const RETRY_MS = 60_000;

/** The user's conversations, which open beside the page. */
export function ChatSection() {
  const companion = useChatCompanion();
  const sections = useSections();
  const dispatch = useDispatch();
  const mode = sections.modeOf(CHATS_SECTION);
  const collapsed = sections.isCollapsed(CHATS_SECTION);
  const conversations = shownConversations(companion);
  return (
    <section className="chats" aria-label="Chats">
      <SectionHead
        icon={<ChatGlyph />}
        title="Chats"
        collapsed={collapsed}
        count={conversations.length}
        addLabel="New chat"
        onAdd={() => startNewChat({ dispatch })}
        onToggle={() => {
          sections.toggle(CHATS_SECTION);
          // Runs on folding as well as unfolding. While the list is incomplete, each toggle asks
          // for the conversations again; once it is complete, toggling costs no request.
          if (!companion.complete) loadChatConversations();
        }}
        onMenu={(x, y) => {
          // The items are built when the menu opens, from the mode of the current render, so the
          // menu reflects the mode in use.
          const items = sectionModeMenuItems(CHATS_SECTION, mode);
          dispatch({ ui: { contextMenu: { kind: 'section', targetId: CHATS_SECTION, x, y, items } } });
        }}
      />
      <div className={`fold ${collapsed ? '' : 'open'}`} inert={collapsed}>
        <div>
          {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys move between the buttons inside */}
          <div className={`chat-rows ${mode}`} onKeyDown={(event) => roveFocus(event, '.hit')}>
            {conversations.map((conversation) => (
              <ChatRow key={conversation.id} conversation={conversation} />
            ))}
          </div>
          <ListState isEmpty={conversations.length === 0} />
        </div>
      </div>
    </section>
  );
}

/** The number of unread messages in all conversations, including unlisted ones. */
export const useChatBadge = (): number => useStore(({ apps }) => apps.find(({ id }) => id === CHAT_APP_ID)?.badge ?? 0);

function ChatGlyph() {
  // Counts the unread messages of the whole chat app, so it can be higher than the sum over the
  // rows below.
  const badge = useChatBadge();
  return (
    <span className="chat-glyph">
      <MessageCircle size={13} aria-hidden />
      {badge > 0 ? (
        <span className="badge" data-tip={`${badge} unread message${badge > 1 ? 's' : ''}`}>
          {badgeText(badge)}
        </span>
      ) : null}
    </span>
  );
}

function ChatRow({ conversation }: { conversation: ChatConversation }) {
  const { id, title, unread, pinned, lastMessage } = conversation;
  const dispatch = useDispatch();
  const getState = useGetState();
  const shown = conversationInPanel(useChatCompanion());
  // Both parts are needed: the panel may be closed while the companion still names a conversation,
  // and then no row may look active.
  const selected = useStore(isChatOpen) && shown === id;
  // The ui state holds a single context menu, so comparing its target with this id keeps the
  // highlight on one row while its menu is open.
  const isMenuOpen = useStore(({ ui }) => ui.contextMenu?.targetId === id);
  const select = () => selectChat({ dispatch, getState }, id);
  const openMenu = (x: number, y: number) =>
    dispatch({ ui: { contextMenu: { kind: 'chat', targetId: id, x, y, items: chatRowMenuItems(conversation) } } });
  // The last message wins even if it is an empty text, since ?? skips just null and undefined.
  // Without one, a row with 3 unread messages says "3 unread", a row with none says "Open beside
  // this page" if selected, and otherwise "Conversation".
  const about = lastMessage ?? (unread ? `${unread} unread` : selected ? 'Open beside this page' : 'Conversation');
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside does the same for the keyboard
    <div
      className={`side-row chat-row ${selected ? 'active' : ''} ${isMenuOpen ? 'menu-open' : ''}`}
      onPointerDown={({ nativeEvent }) => trackLongPress(nativeEvent, openMenu)}
      onContextMenu={(event) => {
        // Without this the browser's own context menu would appear as well.
        event.preventDefault();
        openMenu(event.clientX, event.clientY);
      }}
    >
      <button
        type="button"
        className="hit"
        aria-pressed={selected}
        aria-label={[title, unread && `${unread} unread`, pinned && 'pinned'].filter(Boolean).join(', ')}
        data-tip={`${selected ? 'Close' : 'Open'} ${title}`}
        onMouseDown={(event) => {
          if (event.button === 0 && event.detail < 2) select(); // the second click of a double-click would close the conversation again
        }}
        onClick={(event) => {
          // A mouse click has a detail of 1 or more and was already handled on mouse down, so
          // acting on it here would toggle the conversation twice. Keyboard and assistive
          // activation arrive with detail 0 and no mouse down, so they are handled here.
          if (event.detail === 0) select();
        }}
      />
      <ChatAvatar conversation={conversation} />
      <span className="row-text" aria-hidden>
        <span className="cut row-title" dir="auto">
          {title}
        </span>
        <span className="cut row-about" dir="auto">
          {about}
        </span>
      </span>
      {unread > 0 ? (
        <span className="chat-unread" aria-hidden>
          {badgeText(unread)}
        </span>
      ) : null}
      {pinned ? <Pin className="chat-pin" size={11} aria-hidden /> : null}
      <span className="row-acts chat-acts">
        <IconButton
          label={pinned ? `Unpin ${title}` : `Pin ${title}`}
          tip={pinned ? 'Unpin' : 'Pin'}
          tabIndex={-1}
          onClick={() => requestChatAction({ type: pinned ? 'unpin' : 'pin', conversationId: id })}
        >
          {pinned ? <PinOff /> : <Pin />}
        </IconButton>
        <IconButton
          label={`Remove ${title}`}
          tip="Remove"
          tabIndex={-1}
          onClick={() => {
            // Drops the result of an earlier action first, so that the removal dialog does not
            // open with it still in the state.
            clearChatActionResult();
            dispatch({ ui: { chatRemove: { id, title } } });
          }}
        >
          <Trash2 />
        </IconButton>
      </span>
    </div>
  );
}

/** Explains why there are no conversations, or why those listed may be outdated. */
function ListState({ isEmpty }: { isEmpty: boolean }) {
  // The checks below depend on their order: a listed state comes first, then loading, then a list
  // that is not loaded by itself, and what remains is a request that got no answer. If rows are
  // already shown, the first three cases stay silent and just the last one adds a note.
  const companion = useChatCompanion();
  const isOpen = useStore(isChatOpen);
  const loads = useStore(loadsChats);
  const dispatch = useDispatch();
  const getState = useGetState();
  if (isListed(companion))
    return isEmpty ? <Note title="No active conversations" text="Conversations appear here when active" /> : null;
  // An open chat panel counts as loading even if the last request has settled. With the panel
  // closed, it is loading just until the companion settles.
  if (isOpen || (loads && !companion.settled))
    return isEmpty ? <Note title="Loading conversations…" text="Fetching your list from Quib Chat" /> : null;
  // Nothing will fetch the list unasked here, so the note offers a button that opens the chat.
  if (!loads)
    return isEmpty ? (
      <Note title="Conversations not loaded" text="Open Quib Chat to list them here">
        <IconButton label="Open Quib Chat" onClick={() => openChat({ dispatch, getState })}>
          <PanelRightOpen />
        </IconButton>
      </Note>
    ) : null;
  return <Unanswered isEmpty={isEmpty} />;
}

/** Keeps trying while it is in sight: the network may be back soon, or want a sign-in first. */
function Unanswered({ isEmpty }: { isEmpty: boolean }) {
  // The empty dependency list ties one timer and one listener to each mount of the note. The
  // cleanup must remove both, or a request could still start after the note is gone. Coming back
  // online triggers a load at once, without waiting for the 60 seconds.
  useEffect(() => {
    const timer = setTimeout(loadChatConversations, RETRY_MS);
    addEventListener('online', loadChatConversations);
    return () => {
      clearTimeout(timer);
      removeEventListener('online', loadChatConversations);
    };
  }, []);
  return (
    <Note title={isEmpty ? 'Conversations not loaded' : 'Not up to date'} text="Quib Chat did not answer — retry">
      <IconButton label="Retry loading conversations" tip="Retry" onClick={loadChatConversations}>
        <RotateCw />
      </IconButton>
    </Note>
  );
}

/**
 * The status role lets screen readers announce a changed note without moving the focus.
 */
const Note = ({ title, text, children }: { title: string; text: string; children?: React.ReactNode }) => (
  <div className="chat-note" role="status">
    <p>
      {title}
      <small>{text}</small>
    </p>
    {children}
  </div>
);
