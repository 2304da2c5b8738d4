/** The conversation that belongs to a group of tabs. */
import { host } from '#host';
import type { TabGroup } from '../../shared/records.ts';
import { setGroupChatAssociation } from '../state/app-model.ts';
import { linkedChatConversationStatus, openChat, shownConversations, useChatCompanion } from '../state/chat.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import { ChatAvatar } from '../ui/chat-avatar.tsx';
import { Dialog } from '../ui/overlay/index.ts';
import { useDock } from '../ui/use-dock.ts';
import './dialogs.css';
import './chat-dialogs.css';

/**
 * Picks the group whose chat is being edited, and shows nothing in a private or profile window,
 * even if a group is requested there. The group is looked up in the live list, so if it is deleted
 * while the dialog is open, the form disappears with it.
 */
export function GroupChat() {
  const id = useStore(({ ui, privateWindow, profile }) =>
    privateWindow || profile ? null : ui.groupChatDialog?.groupId,
  );
  const group = useStore(({ groups }) => groups.find((one) => one.id === id));
  return group ? <GroupChatForm group={group} /> : null;
}

/**
 * Shows the linked conversation, if there is one, above the list of conversations to choose from.
 * Choosing, removing and refreshing the title all go through `link`; the component keeps no draft,
 * so each press takes effect at once and there is no save step.
 */
function GroupChatForm({ group }: { group: TabGroup }) {
  const { id: groupId, title, chatConversationId: linked, chatConversationTitle: saved } = group;
  const companion = useChatCompanion();
  const dispatch = useDispatch();
  const getState = useGetState();
  const change = useDock();
  const conversations = shownConversations(companion);
  const close = () => dispatch({ ui: { groupChatDialog: null } });
  // Sets the link, or removes it when given null. The dock change and the message to the phone
  // host belong together: leaving one out would let the two sides disagree about the group.
  const link = (to: { id: string; title: string } | null) => {
    change((dock) => setGroupChatAssociation(dock, groupId, to));
    // Removal reaches the phone as an empty ID and an empty title, since null becomes `{}` and
    // both defaults apply. This `title` is the conversation's and hides the group's `title` from
    // the outer scope.
    const { id: conversationId = '', title = '' } = to ?? {};
    void host.phone?.tell('set-group-chat-association', { groupId, conversationId, title });
  };
  // Compares the saved link with the conversations known now. `companion.complete` goes in as
  // well, as a conversation absent from a partial list need not be gone. Without a link the ID is
  // an empty string, but the results are then not used, because everything that reads them sits
  // under `linked`. The name displayed is the live title, then the saved one, then "Conversation".
  const { present, liveTitle, renamed, unavailable } = linkedChatConversationStatus(
    linked ?? '',
    saved,
    conversations,
    companion.complete,
  );
  return (
    <Dialog title={`Chat for ${title || 'group'}`} width={460} onClose={close} data-id="group-chat">
      <div className="form">
        <p className="form-note">
          Associate one conversation with this tab group. Only its stable ID and title are stored; Chat keeps messages
          and participants.
        </p>
        {linked ? (
          <div className="linked-chat">
            <p>
              <span className="form-note">Linked conversation</span>
              <b className="cut">{liveTitle ?? (saved || 'Conversation')}</b>
            </p>
            {renamed ? <p className="form-note">Renamed in Chat.</p> : null}
            {present ? null : (
              <p className="form-note">
                {unavailable
                  ? 'This conversation is no longer available in Chat. The saved link is retained so you can replace or remove it.'
                  : 'Not in the current active Chat list. The saved link and title are retained.'}
              </p>
            )}
            <div className="form-row">
              <button
                type="button"
                className="button"
                onClick={() => {
                  // The dialog's state is cleared before the chat is opened. `openChat` receives
                  // `getState` rather than values from this render, so it can read the state as it
                  // is by then.
                  close();
                  openChat({ dispatch, getState }, linked);
                }}
              >
                Open
              </button>
              <button
                type="button"
                className="button"
                onClick={() => {
                  // Removes the association between group and conversation; nothing here touches
                  // the conversation itself.
                  link(null);
                  close();
                }}
              >
                Remove link
              </button>
              {/* This button comes last, since it goes away when pressed: a second press would meet whatever follows. */}
              {renamed && liveTitle ? (
                <button type="button" className="button" onClick={() => link({ id: linked, title: liveTitle })}>
                  Update saved title
                </button>
              ) : null}
            </div>
          </div>
        ) : null}
        <b>{linked ? 'Change conversation' : 'Choose a conversation'}</b>
        {conversations.length > 0 ? (
          <div className="chat-choices scrolls">
            {conversations.map((conversation) => (
              <button
                key={conversation.id}
                type="button"
                className="chat-choice"
                aria-pressed={conversation.id === linked}
                onClick={() => {
                  // Pressing the conversation that is already linked is allowed: it links it again
                  // under its current title, which has the same effect as updating the saved
                  // title.
                  link(conversation);
                  close();
                }}
              >
                <ChatAvatar conversation={conversation} />
                <span className="cut" dir="auto">
                  {conversation.title}
                </span>
                {conversation.unread > 0 ? <small>{conversation.unread} unread</small> : null}
              </button>
            ))}
          </div>
        ) : (
          <p className="form-note">
            Open Quib Chat once to load your active conversations, then return here to associate one.
          </p>
        )}
      </div>
    </Dialog>
  );
}
