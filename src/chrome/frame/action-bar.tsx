/** A button for each extension that is on. */
import { host } from '#host';
import { Puzzle } from 'lucide-react';
import { memo, useContext, useEffect, useRef, useState } from 'react';
import { CreateGuest } from '../content/create-guest.ts';
import { useStore } from '../state/store-context.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Popup } from '../ui/popup.tsx';
import { type ActionViewModel, actionViewModels } from './ext-actions.ts';
import './action-bar.css';

/** The most buttons that fit beside the others. More than this get their own line in the sidebar. */
const MOST_BESIDE = 2;

type Opened = { action: ActionViewModel; button: HTMLElement };

/** Memoized, since the row around these buttons renders again at each step of a page. */
export const ActionBar = memo(function ActionBar() {
  const extensions = useStore((state) => state.extensions);
  const [opened, setOpened] = useState<Opened | null>(null);
  const actions = actionViewModels(extensions);
  if (actions.length === 0) return null;
  return (
    <div className={`extension-actions ${actions.length > MOST_BESIDE ? 'many' : ''}`}>
      {actions.map((action) => (
        <IconButton
          key={action.bundleId}
          label={action.title}
          className="extension-action"
          data-extension={action.bundleId}
          aria-haspopup={action.popupUrl ? 'dialog' : undefined}
          onClick={({ currentTarget }) => {
            if (action.popupUrl) setOpened({ action, button: currentTarget });
            else void host.ask('ext-action-click', { bundleId: action.bundleId });
          }}
        >
          <ActionIcon {...action} />
          {action.badgeText ? (
            <span className="extension-badge" style={{ background: action.badgeColor }}>
              {action.badgeText}
            </span>
          ) : null}
        </IconButton>
      ))}
      {opened ? <ActionPopup {...opened} onClose={() => setOpened(null)} /> : null}
    </div>
  );
});

function ActionIcon({ bundleId, iconPath }: ActionViewModel) {
  const [picture, setPicture] = useState<string | null>(null);
  useEffect(() => {
    let isCurrent = true;
    if (iconPath)
      void host.desktop?.ask('ext-icon', { bundleId, path: iconPath }).then((found) => isCurrent && setPicture(found));
    else setPicture(null);
    return () => {
      isCurrent = false;
    };
  }, [bundleId, iconPath]);
  return picture ? <img src={picture} alt="" width={16} height={16} /> : <Puzzle size={15} />;
}

function ActionPopup({ action, button, onClose }: Opened & { onClose(): void }) {
  const tabId = useStore((state) => state.activeTabId);
  const openedAt = useRef(tabId);
  useEffect(() => {
    if (tabId !== openedAt.current) onClose(); // a link in the popup opened a tab
  }, [tabId, onClose]);
  return (
    <Popup anchorEl={button} open onClose={onClose} placement="bottom-end" width={380} label={action.title}>
      <ActionPage {...action} onClose={onClose} />
    </Popup>
  );
}

/** A regular page in its own process: the frame shares nothing with it. */
function ActionPage({ bundleId, popupUrl, title, onClose }: ActionViewModel & { onClose(): void }) {
  const create = useContext(CreateGuest);
  const place = useRef<HTMLDivElement>(null);
  const close = useRef(onClose);
  close.current = onClose;
  useEffect(() => {
    let end = () => {};
    let isOpen = true;
    void host.desktop?.ask('ext-popup', { bundleId, open: true }).then((answer) => {
      if (!isOpen || !answer?.ok || !popupUrl) return;
      const page = create({ url: popupUrl, tabId: '' });
      page.element.ariaLabel = title;
      page.on('dom-ready', () => page.element.focus());
      for (const event of ['close-wish', 'closed', 'crashed'] as const) page.on(event, () => close.current());
      place.current?.append(page.element);
      end = () => page.dispose();
    });
    return () => {
      isOpen = false;
      end();
      void host.desktop?.ask('ext-popup', { bundleId, open: false });
    };
  }, [create, bundleId, popupUrl, title]);
  return <div className="extension-popup" data-id="extension-popup" ref={place} />;
}
