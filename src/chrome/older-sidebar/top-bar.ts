import { makeAddress } from './address.ts';
import * as controls from './controls.ts';
import { make, type View } from './elements.ts';
import { selectedApp, tabsOf } from './state.ts';
import { tabList } from './tabs.ts';

export function makeTopBar(): View<void> {
  const [address, feedback, history] = [makeAddress(), controls.feedbackButton(), controls.historyButtons()];
  const mark = controls.brandMark('quibnet — account & menu');
  const plus = controls.newTabButton();
  const strip = make('div', { className: 'strip' }, plus);
  const tabs = tabList(strip, 'strip-tab', { last: plus });
  const row = [
    ...history.map(({ element }) => element),
    controls.reloadButton(),
    address.element,
    feedback.element,
    controls.devicesButton(),
  ];
  const buttons = controls.windowButtons();
  return {
    element: make(
      'header',
      { className: 'topbar' },
      make(
        'div',
        { className: 'topbar-row' },
        ...(controls.isMac ? [...buttons, ...row, mark] : [mark, ...row, ...buttons]),
      ),
      make('div', { className: 'topbar-row' }, strip),
    ),
    show() {
      for (const part of [address, feedback, ...history]) part.show();
      tabs.show(tabsOf(selectedApp()));
    },
  };
}
