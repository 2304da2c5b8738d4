/** The address field, which also accepts searches. */
import { typedAddress } from '../../shared/web-address.ts';
import { tell } from './bridge.ts';
import { type Glyph, glyph, label, make, type View } from './elements.ts';
import { activeTab } from './state.ts';

/** The address as the engine normalizes it. */
export const normalUrl = (url = ''): string => URL.parse(url)?.href ?? url;

/**
 * `show` runs for changes from outside and on blur, `showSign` also on each keystroke. Both depend
 * on whether the field has the focus.
 */
export function makeAddress(): View<void> {
  const sign = make('span', { role: 'img' });
  const input = make('input', { placeholder: 'Search or enter address', spellcheck: false, autocomplete: 'off' });
  const isEdited = () => document.activeElement === input;
  const showSign = () => {
    const text = input.value.trim();
    const isSecure = !isEdited() && text.startsWith('https:');
    // While the user edits, the text may be a search, so `typedAddress` decides. Otherwise it is
    // the tab's address, and any text gets the globe. Empty text gets the search sign.
    const name: Glyph = isSecure ? 'lock' : (isEdited() ? typedAddress(text) : text) ? 'globe' : 'search';
    sign.replaceChildren(glyph(name));
    sign.ariaHidden = String(!isSecure);
    if (isSecure) label(sign, 'Secure');
    else delete sign.dataset.tip;
  };
  const show = () => {
    // A tab that changes its address must not overwrite what the user is typing.
    if (!isEdited()) input.value = normalUrl(activeTab()?.url);
    showSign();
  };
  input.onfocus = () => {
    input.select();
    showSign();
  };
  input.oninput = showSign;
  input.onblur = show;
  input.onkeydown = ({ key, isComposing }) => {
    const text = input.value.trim();
    // During composition, Enter confirms the characters of an input method and doesn't submit.
    if (key !== 'Enter' || isComposing || !text) return;
    const tab = activeTab();
    const address = typedAddress(text);
    if (!address) tell('omniSearch', tab?.id, text);
    else if (tab) tell('navigate', tab.id, address);
    else tell('newTab', address);
    // Leaving the field calls `show`, which replaces the typed text with the active tab's address.
    input.blur();
  };
  return { element: make('label', { className: 'address' }, sign, input), show };
}
