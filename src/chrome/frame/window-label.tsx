import { isSidebarFloating } from '../../shared/chrome-config.ts';
import type { WindowProfile } from '../../shared/bridge/shell.ts';
import { cardInsets } from '../content/card-geometry.ts';
import { useStore } from '../state/store-context.ts';
import type { ChromeState } from '../state/types.ts';
import './window-label.css';

/**
 * Names the window's account, unless it is the first one. The label is in the sidebar. If the sidebar hides itself, the label is in a
 * corner of the page, where clicks still reach the page.
 */
export function WindowLabel({ place }: { place: 'sidebar' | 'corner' }) {
  const isFloating = useStore(isSidebarFloating);
  const profile = useStore((state) => state.profile);
  const isPrivate = useStore((state) => state.privateWindow);
  const { right, bottom } = useStore(cardInsets);
  if (isFloating !== (place === 'corner') || !(profile || isPrivate)) return null;
  const corner = { right: `calc(${right} + 8px)`, bottom: `calc(${bottom} + 8px)` };
  const look = { className: `window-label cut ${place}`, ...(place === 'corner' && { style: corner }) };
  if (!profile)
    return (
      <div {...look} data-id="private-window-label">
        Private
      </div>
    );
  const { label, about } = wordsFor(profile);
  return (
    <div {...look} data-id="profile-window-label" title={about}>
      {label}
    </div>
  );
}

/** Whose window it is, for people who tell windows apart by their titles. Empty for the first account. */
export const windowOwner = ({ profile, privateWindow }: Pick<ChromeState, 'profile' | 'privateWindow'>): string =>
  profile ? profile.name || wordsFor(profile).label : privateWindow ? 'Private' : '';

function wordsFor({ name, isSignedOut }: WindowProfile): { label: string; about: string } {
  if (name)
    return {
      label: `Profile · ${name}`,
      about: `Signed in as “${name}”. This account's cookies, tabs and apps are its own.`,
    };
  if (isSignedOut) return { label: 'Signed out', about: 'Sign in again, or with another account.' };
  return {
    label: 'Adding an account',
    about: 'Sign in to add an account. Its browsing data will be kept separate from your other accounts.',
  };
}
