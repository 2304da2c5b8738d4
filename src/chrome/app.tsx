/** What the window consists of; later entries lie over earlier ones. */
import { host } from '#host';
import { useEffect, useLayoutEffect, useState } from 'react';
import { sidebarWidth } from '../shared/chrome-config.ts';
import { habitualCommand, keyToCommand, TAKES_KEYBOARD } from '../shared/keys.ts';
import { passedOn } from '../shared/page-key.ts';
import { commandNamed } from './commands/index.ts';
import { cardInsets } from './content/card-geometry.ts';
import { ContentHost } from './content/content-host.tsx';
import { pdfResponses } from './content/pdf.ts';
import { FrameLayers } from './frame/layers.tsx';
import { beginsText, isTooLate, typeAhead } from './frame/palette/typed-ahead.ts';
import { Sidebar } from './frame/sidebar.tsx';
import { filled, whenFilled } from './state/first-state.ts';
import { InspectSource } from './state/inspect-source.ts';
import { forgetPicture, keepPicture, showFrame } from './state/last-picture.ts';
import { letterHasCome, pageHasToldAll, pageIsLeft } from './state/left-page.ts';
import { navRef } from './state/refs.ts';
import { useGetState, useStore } from './state/store-context.ts';
import { StoreProvider } from './state/store-provider.tsx';
import { CommandNamed, useCommand } from './state/use-command.ts';
import { isMac } from './ui/keys.ts';
import { topDialog } from './ui/overlay/focus.ts';
import { OverlayProvider, VANTLE_OVERLAY } from './ui/overlay/index.ts';
import { giveSidebar } from './ui/sidebar-room.ts';
import { paintRim } from './ui/window-rim.ts';
import './root.css';

/** Actions of the application menu that are for this page. */
const MENU_CMD: Record<string, string> = {
  toggleTaskManager: 'toggle-task-manager',
  toggleInspector: 'toggle-inspector',
  toggleSidebar: 'toggle-sidebar-mode',
  quickOpen: 'command-palette',
  sessions: 'toggle-sessions',
  feedback: 'open-feedback',
  media: 'open-media',
};

const PALETTE = new Set(['command-palette', 'focus-omni']);

export function App() {
  return (
    <>
      <div className="backdrop" />
      <div className="notch" />
      <OverlayProvider value={VANTLE_OVERLAY}>
        <CommandNamed value={commandNamed}>
          <StoreProvider>
            <Keys />
            <Theme />
            <WindowLabel />
            <InspectSource />
            <SidebarWidthVar />
            <PdfResponseEvents />
            {host.desktop ? <ContentHost /> : null}
            <Sidebar />
            <FirstPicture />
            <FrameLayers />
          </StoreProvider>
        </CommandNamed>
      </OverlayProvider>
    </>
  );
}

/** Keys of this page, the application menu, and keys that the main process caught in pages. */
function Keys() {
  const act = useCommand();
  const getState = useGetState();
  useEffect(() => {
    const run = (command: string) => {
      if (PALETTE.has(command) && topDialog()) return; // it would open below
      whenFilled(() => act(command));
    };
    const press = (event: KeyboardEvent) => {
      const command = keyToCommand(event) ?? (event.defaultPrevented ? null : habitualCommand(event, isMac));
      const taken = command || event.defaultPrevented ? null : navRef.current?.takeKey(event);
      // In a new tab people type at once. Until its page is there the address field takes that, this first letter included.
      const early = taken === 'early' ? passedOn(event) : null;
      if (early) {
        typeAhead({ key: early, time: performance.timeOrigin + event.timeStamp });
        event.preventDefault();
        if (beginsText(early)) return run('focus-omni');
      }
      if (taken === 'taken') event.preventDefault();
      if (!command) return;
      if (command !== 'stop') event.preventDefault(); // Escape also closes menus and boxes
      run(command);
    };
    addEventListener('keydown', press);
    const stops = [
      host.bridge.onMenuAction?.((action) => Object.hasOwn(MENU_CMD, action) && run(MENU_CMD[action]!)),
      host.bridge.onRunCommand?.((command, touched) => {
        if (touched) navRef.current?.noteTouched();
        if (TAKES_KEYBOARD.has(command)) pageIsLeft();
        if (command !== 'stop' || !escapeDialog()) run(command);
      }),
      host.bridge.onTyped?.((typed) => {
        letterHasCome();
        if (getState().ui.cmdk || isTooLate(typed) || navRef.current?.takeBack(typed) !== false) return;
        typeAhead(typed);
        if (beginsText(typed.key)) run('focus-omni');
      }),
      host.bridge.onTypedAll?.(pageHasToldAll),
    ];
    return () => {
      removeEventListener('keydown', press);
      for (const stop of stops) stop?.();
    };
  }, [act, getState]);
  return null;
}

/** Escape in a page that a dialog shows is meant for the dialog. Popups of pages hear it from the main process, and only once. */
function escapeDialog(): boolean {
  const dialog = document.activeElement?.closest('[role=dialog]:not(.popup-frame)');
  dialog?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
  return dialog != null;
}

function Theme() {
  const theme = useStore((state) => state.theme);
  const isFilled = useStore((state) => state.tabs.length > 0);
  useEffect(() => {
    // Until the first state arrives, the theme that the page was opened with holds.
    if (isFilled) document.documentElement.dataset.theme = theme;
    paintRim();
  }, [theme, isFilled]);
  return null;
}

function SidebarWidthVar() {
  const width = useStore(({ config }) => sidebarWidth(config));
  const isFilled = useStore((state) => state.tabs.length > 0);
  // Together with what is drawn in it and beside it: a page takes each new size in full.
  useLayoutEffect(() => {
    if (isFilled) giveSidebar(width);
  }, [width, isFilled]);
  return null;
}

/** Gives way to the frame once that is true. */
function FirstPicture() {
  const isSignedOut = useStore(({ ui }) => ui.account?.loggedIn === false);
  const [isFilled, setFilled] = useState(false);
  useEffect(() => void filled.then(() => setFilled(true)), []);
  useLayoutEffect(() => {
    if (isFilled) showFrame();
  }, [isFilled]);
  useEffect(() => {
    if (isSignedOut) forgetPicture(); // somebody else may come next
  }, [isSignedOut]);
  useEffect(() => (isFilled && !isSignedOut ? keepPicture() : undefined), [isFilled, isSignedOut]);
  return null;
}

function PdfResponseEvents() {
  useEffect(() => host.bridge.onPdfResponse?.(pdfResponses.apply), []);
  return null;
}

function WindowLabel() {
  const profile = useStore((state) => state.profile);
  const isPrivate = useStore((state) => state.privateWindow);
  const { right, bottom } = useStore(cardInsets);
  const place = { right: `calc(${right} + 8px)`, bottom: `calc(${bottom} + 8px)` };
  if (profile) {
    const about = profile.name
      ? `Signed in as “${profile.name}”. This account's cookies, tabs and apps are its own.`
      : 'Sign in to add an account. Its browsing data will be kept separate from your other accounts.';
    return (
      <div className="window-label cut" data-id="profile-window-label" title={about} style={place}>
        {profile.name ? `Profile · ${profile.name}` : 'Adding an account'}
      </div>
    );
  }
  return isPrivate ? (
    <div className="window-label" data-id="private-window-label" style={place}>
      Private
    </div>
  ) : null;
}
