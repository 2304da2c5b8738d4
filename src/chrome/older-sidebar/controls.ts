/** The buttons that the panel and the top bar have in common. */
import { BRAND_ICON } from '../../shared/brand-icon.ts';
import { keysOf } from '../ui/keys.ts';
import { anchorOf, hear, tell } from './bridge.ts';
import { glyph, iconButton, label, make, type View } from './elements.ts';
import { activeTab, selectedApp } from './state.ts';

/**
 * How long a history button must be held before its list opens.
 */
const HOLD_MS = 450;
/** Marks the buttons that open a menu. A click anywhere else closes the menu. */
export const KEEPS_MENU = 'keeps-menu';

/**
 * Read once when this module loads, so the attribute must be set on the document by then.
 */
const platform = document.documentElement.dataset.platform;
export const isMac = platform === 'darwin';

/** The window's buttons. There are none here on Linux, where the desktop draws its own. */
export function windowButtons(): HTMLElement[] {
  // Returns a click handler that sends the action, so it can be passed straight to a button.
  const act = (action: string) => () => tell('action', action);
  if (isMac) {
    const dot = (text: string, className: string, action: string) =>
      label(make('button', { type: 'button', className, onclick: act(action) }), text);
    const dots = [
      dot('Close', 'close', 'closeWindow'),
      dot('Minimize', 'minimize', 'minimize'),
      dot('Zoom', 'zoom', 'toggleMaximize'),
    ];
    return [make('div', { className: 'window-controls mac' }, ...dots)];
  }
  // Also covers a document without the attribute. An empty array lets callers spread the result
  // without a check.
  if (platform !== 'win32') return [];
  const maximize = iconButton('Maximize', 'maximize', act('toggleMaximize'));
  // Tooltip and picture follow the host's report, not the click, so they are also right when the
  // window is maximized in another way. The action is the same in both states.
  hear('onWindowState', ({ maximized }) => {
    label(maximize, maximized ? 'Restore' : 'Maximize').replaceChildren(glyph(maximized ? 'restore' : 'maximize'));
  });
  const [minimize, close] = [
    iconButton('Minimize', 'minimize', act('minimize')),
    iconButton('Close', 'close', act('closeWindow'), 'close'),
  ];
  return [make('div', { className: 'window-controls' }, minimize, maximize, close)];
}

export function brandMark(text: string): HTMLElement {
  const mark = make(
    'button',
    { type: 'button', className: `mark ${KEEPS_MENU}` },
    make('img', { src: BRAND_ICON, alt: '', draggable: false }),
  );
  mark.onclick = () => tell('showPopup', 'quibnetmenu', anchorOf(mark));
  return label(mark, text);
}

/** The back and forward buttons. Holding one down opens the list of pages in its direction. */
export function historyButtons(): View<void>[] {
  return (['back', 'forward'] as const).map((dir) => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isHeld = false;
    const button = iconButton(dir === 'back' ? 'Back' : 'Forward', dir, ({ detail }) => {
      const tab = activeTab();
      // Letting go after a hold also causes a click, which must not navigate once the list is
      // open. A click from the keyboard has `detail` 0 and goes through, even if `isHeld` is still
      // true from an earlier hold.
      if (tab && !(isHeld && detail > 0)) tell(dir, tab.id);
    });
    button.onpointerdown = (event) => {
      // Reset at each press, so that a short click after a hold works again.
      isHeld = false;
      if (event.button !== 0) return;
      timer = setTimeout(() => {
        // The button may have been disabled during the wait, for example by a switch to a tab
        // without history.
        if (button.disabled) return;
        isHeld = true;
        const { left, bottom } = anchorOf(button);
        tell('showPopup', 'history', { dir, left, bottom });
      }, HOLD_MS);
    };
    // Releasing, leaving the button or a cancelled pointer ends the wait. After the list has
    // opened, clearing the timer does nothing.
    button.onpointerup = button.onpointerleave = button.onpointercancel = () => clearTimeout(timer);
    return {
      element: button,
      show() {
        // Without an active tab, the button is disabled too.
        button.disabled = !activeTab()?.[dir === 'back' ? 'canGoBack' : 'canGoForward'];
      },
    };
  });
}

export const reloadButton = () => iconButton('Reload', 'reload', () => tell('action', 'reload'));

export function feedbackButton(): View<void> {
  // Starts with an empty label, since the text depends on the active tab. `show` must run before
  // the button has a name.
  const button = iconButton('', 'feedback', () => tell('showPopup', 'feedback', anchorOf(button)));
  return {
    element: button,
    show() {
      const text = activeTab()?.hasFeedbackCallback ? 'Send feedback' : 'Report an quibnet issue';
      label(button, `${text} (${keysOf('open-feedback')})`);
    },
  };
}

export function devicesButton(): HTMLElement {
  const button = iconButton('Devices — copy a tab from another device', 'devices', () => {
    // The dot goes away on the click, without waiting for the host. The next `onSessionsBadge`
    // event sets it again or leaves it off.
    button.classList.remove('dot');
    tell('sessionsOpen', anchorOf(button));
  });
  hear('onSessionsBadge', (on) => void button.classList.toggle('dot', on));
  return button;
}

/** The camera, microphone, and speaker buttons. Each is visible only while something uses that kind of device. */
export function mediaButtons(): HTMLElement[] {
  const kinds = [
    ['video', 'camera', 'videoinput'],
    ['audio', 'microphone', 'audioinput'],
    ['speaker', 'speaker', 'audiooutput'],
  ] as const;
  return kinds.map(([kind, name, openSub]) => {
    // `button` is declared on the next line, but is read only when clicked. Its position is thus
    // also measured at that moment.
    const open = () => tell('showPopup', 'quibnetmenu', { openSub, ...anchorOf(button) });
    const button = iconButton(`Choose ${name}`, name, open, KEEPS_MENU);
    // Stays hidden until the host first reports that this kind is in use.
    button.hidden = true;
    hear('onMedia', (inUse) => {
      button.hidden = !inUse[kind];
    });
    return button;
  });
}

export const newTabButton = () =>
  iconButton('New tab', 'plus', () => {
    const app = selectedApp();
    if (app === null) return;
    // The selected app can differ from the active tab's app. It is then opened first, because
    // `newTabHere` names no app. With app B selected and a tab of A active, the host gets
    // `openApp` for B and then `newTabHere`.
    if (activeTab()?.app !== app) tell('openApp', app);
    tell('newTabHere');
  });
