/** Pages of the service that belong to the browser: settings, billing, and the catalogue of apps. */
import { useContext, useEffect, useRef, useState } from 'react';
import { leavesNoPage } from '../../shared/load-failure.ts';
import { tell } from '../host/vantle.ts';
import { CreateGuest } from '../content/create-guest.ts';
import { settings } from '../state/boot-record.ts';
import { useDispatch } from '../state/store-context.ts';
import { Dialog } from '../ui/overlay/index.ts';
import { BrowserSettings } from './browser-settings.tsx';
import { BrowserDataSettingsEntry } from './import-sources.tsx';
import { PageAway } from './page-away.tsx';
import './dialogs.css';

export function Settings() {
  const dispatch = useDispatch();
  return (
    <Dialog
      title="Settings"
      width={640}
      height={760}
      onClose={() => dispatch({ ui: { dialog: null } })}
      data-id="dialog-settings"
    >
      <div className="settings-dialog">
        <BrowserSettings />
        <BrowserDataSettingsEntry />
        <ServicePage name="settings" path="/settings?embed" />
      </div>
    </Dialog>
  );
}

export function Billing() {
  const dispatch = useDispatch();
  const close = () => {
    dispatch({ ui: { dialog: null } });
    tell('refresh-account'); // the user may have paid in the dialog
  };
  return (
    <Dialog title="Billing" width={640} height={640} onClose={close} data-id="dialog-billing">
      <ServicePage name="billing" path="/settings?billing" />
    </Dialog>
  );
}

export function AppStore() {
  const dispatch = useDispatch();
  return (
    <Dialog
      title="Browse"
      width={1040}
      height={780}
      onClose={() => dispatch({ ui: { appStore: null } })}
      data-id="app-store"
    >
      <ServicePage name="app-store" path="/apps" />
    </Dialog>
  );
}

function ServicePage({ name, path }: { name: string; path: string }) {
  const create = useContext(CreateGuest);
  const box = useRef<HTMLDivElement>(null);
  const [failed, setFailed] = useState(false);
  const [tries, setTries] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each try has a page of its own
  useEffect(() => {
    const view = create({ url: settings().serviceOrigin + path, tabId: `page:${name}` });
    view.on('load-failed', (failure) => leavesNoPage(failure) && setFailed(true));
    view.on('crashed', () => setFailed(true));
    box.current?.append(view.element);
    return () => view.dispose();
  }, [create, name, path, tries]);
  const again = () => {
    setFailed(false);
    setTries((count) => count + 1);
  };
  return (
    <>
      {failed ? <PageAway name="quibnet" onRetry={again} /> : null}
      <div ref={box} className="service-page" hidden={failed} />
    </>
  );
}
