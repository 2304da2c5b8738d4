/** Shows what the chat will get from a page before it is sent. */

import { useState } from 'react';
import { host } from '#host';
import { shareWithChat } from '../state/chat.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import type { DialogAbout } from '../state/types.ts';
import { FormEnd } from '../ui/form-end.tsx';
import { Dialog } from '../ui/overlay/index.ts';
import './dialogs.css';
import './chat-dialogs.css';

const UNSEEN = 'The visible page could not be captured. You can still share its link.';

export function SharePage() {
  const about = useStore(({ ui }) => ui.chatShareDialog);
  return about ? <ShareForm key={about.id} {...about} /> : null;
}

function ShareForm({ tabId, webContentsId, ...share }: DialogAbout['chatShareDialog']) {
  const dispatch = useDispatch();
  const getState = useGetState();
  /** Only visible pages can be captured. */
  const isSeen = useStore(
    ({ activeTabId, split }) => tabId === activeTabId || tabId === split?.left || tabId === split?.right,
  );
  const [withText, setWithText] = useState(false);
  const [withPicture, setWithPicture] = useState(false);
  const [picture, setPicture] = useState<string | null>(null);
  const [isCapturing, setCapturing] = useState(false);
  const [error, setError] = useState('');
  const close = () => dispatch({ ui: { chatShareDialog: null } });

  const capture = async (on: boolean) => {
    setWithPicture(on);
    setError('');
    if (!on || picture) return;
    setCapturing(true);
    const taken = await host.desktop?.ask('capture-chat-share', { webContentsId, url: share.url });
    setCapturing(false);
    if (taken?.startsWith('data:image/jpeg')) return setPicture(taken);
    setWithPicture(false);
    setError(UNSEEN);
  };
  const confirm = () => {
    const { excerpt, ...page } = share;
    shareWithChat(
      { dispatch, getState },
      {
        ...page,
        ...(withText && excerpt && { excerpt }),
        ...(withPicture && picture && { screenshot: { dataUrl: picture, name: 'browser-page.jpg' } }),
      },
    );
    close();
  };

  return (
    <Dialog title="Discuss in Quib Chat" width={440} onClose={close} data-id="share-page">
      <div className="form">
        <div className="shared-page">
          <b className="cut" dir="auto">
            {share.title}
          </b>
          <small className="cut">{share.url}</small>
        </div>
        <p className="form-note">
          The page title and URL will become an unsent draft. Choose a conversation there, then review the draft before
          sending it.
        </p>
        {share.excerpt ? (
          <div className="shared-part">
            <label>
              <input type="checkbox" checked={withText} onChange={({ target }) => setWithText(target.checked)} />
              Include selected text
            </label>
            <blockquote className="scrolls" dir="auto">
              {share.excerpt}
            </blockquote>
          </div>
        ) : null}
        {isSeen ? (
          <div className="shared-part">
            <label>
              <input
                type="checkbox"
                checked={withPicture}
                disabled={isCapturing}
                onChange={({ target }) => void capture(target.checked)}
              />
              Include page screenshot
            </label>
            {withPicture && picture ? (
              <img src={picture} alt="Page screenshot preview" />
            ) : (
              <p role="status">
                {isCapturing ? 'Capturing page…' : 'A bounded JPEG of the visible page; removable before sending.'}
              </p>
            )}
          </div>
        ) : null}
        <FormEnd error={error} onCancel={close}>
          <button type="button" className="button primary" data-first disabled={isCapturing} onClick={confirm}>
            Choose conversation
          </button>
        </FormEnd>
      </div>
    </Dialog>
  );
}
