/*
 * Renders each dialog the ui state marks as open, in the order of the DIALOGS registry, and shows
 * a small fallback dialog if its content fails to load.
 */
import { Suspense } from 'react';
import { DIALOGS } from '../dialogs/index.tsx';
import { useDispatch, useStore } from '../state/store-context.ts';
import type { ChromeUiState, DialogAbout } from '../state/types.ts';
import { IfFails } from '../ui/later.tsx';
import { Dialog } from '../ui/overlay/index.ts';

/**
 * Some dialogs open by name in ui.dialog, others through a field of their own that holds their
 * subject.
 */
const isOpen = (ui: ChromeUiState, name: string) => ui.dialog === name || !!ui[name as keyof DialogAbout];

/** The open dialogs. */
export function Dialogs() {
  const names = useStore(({ ui }) => Object.keys(DIALOGS).filter((name) => isOpen(ui, name)));
  return names.map((name) => <OpenDialog key={name} name={name} />);
}

function OpenDialog({ name }: { name: string }) {
  const dispatch = useDispatch();
  const record = DIALOGS[name];
  if (!record) return null;
  // Clears whichever of the two opened it.
  const close = () => dispatch(({ ui }) => ({ ui: { [ui.dialog === name ? 'dialog' : name]: null } }));
  return (
    <IfFails show={<NotLoaded onClose={close} />}>
      <Suspense>
        <record.Content />
      </Suspense>
    </IfFails>
  );
}

const NotLoaded = ({ onClose }: { onClose(): void }) => (
  <Dialog title="Quib Vantle" width={360} onClose={onClose} data-id="not-loaded">
    <p className="not-loaded">This could not be loaded. Try opening a new window.</p>
  </Dialog>
);
