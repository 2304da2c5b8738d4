import { addSite, appList } from './apps.ts';
import { make, type View } from './elements.ts';
import { state } from './state.ts';

export function makeRail(): View<void> {
  const element = make('nav', { className: 'rail-apps' });
  const last = addSite('rail-tile');
  element.append(last);
  const icons = appList(element, 'rail-tile', { last });
  return { element, show: () => icons.show(state.apps) };
}
