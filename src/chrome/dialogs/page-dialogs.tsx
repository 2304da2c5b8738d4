/** Pages of the service that belong to the browser: settings, billing, and the catalogue of apps. */
import { useEffect, useRef } from 'react';
import { tell } from '../bridge/vantle.ts';
import type { CreateGuestView } from '../content/guest-view.ts';
import { settings } from '../state/boot-record.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { Dialog } from '../ui/overlay/index.ts';
import './dialogs.css';

type Props = { createGuest: CreateGuestView };

export function ServicePages({ createGuest }: Props) {
  const kind = useStore(({ ui }) => (ui.dialog === 'settings' || ui.dialog === 'billing' ? ui.dialog : null));
  const store = useStore(({ ui }) => ui.appStore);
  const dispatch = useDispatch();
  const { serviceOrigin } = settings();
  const close = () => {
    dispatch({ ui: { dialog: null, threatFeedback: null } });
    // The user may have paid meanwhile.
    if (kind === 'billing') tell('refresh-account');
  };
  return (
    <>
      {kind ? (
        <Dialog
          title={kind === 'billing' ? 'Billing' : 'Settings'}
          width={640}
          height={640}
          onClose={close}
          data-id={`dialog-${kind}`}
        >
          <ServicePage
            create={createGuest}
            name={kind}
            url={`${serviceOrigin}/settings?${kind === 'billing' ? 'billing' : 'embed'}`}
          />
        </Dialog>
      ) : null}
      {store ? (
        <Dialog
          title="Browse"
          width={1040}
          height={780}
          onClose={() => dispatch({ ui: { appStore: false } })}
          data-id="app-store"
        >
          <ServicePage create={createGuest} name="app-store" url={`${serviceOrigin}/apps`} />
        </Dialog>
      ) : null}
    </>
  );
}

function ServicePage({ create, name, url }: { create: CreateGuestView; name: string; url: string }) {
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const view = create({ url, tabId: `page:${name}` });
    box.current?.append(view.element);
    return () => view.dispose();
  }, [create, name, url]);
  return <div ref={box} className="service-page" />;
}
