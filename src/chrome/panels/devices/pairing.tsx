/*
 * Lets a device that lacks the key ask the others for it, with the passphrase or a fresh start as
 * other ways out. The code and the refusal come in as props from the device list, so the component
 * itself only remembers whether a request is running and whether the last one failed. Each request
 * ends with onAsked, which has that list loaded again.
 */
import { MonitorSmartphone } from 'lucide-react';
import { useState } from 'react';
import { ask, tell } from '../../host/vantle.ts';

/** What the user has to do before this device can read what the others have left for it. */
export function Pairing({ code, isRefused, onAsked }: { code: string; isRefused: boolean; onAsked(): void }) {
  const [isAsking, setAsking] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const pair = async () => {
    setAsking(true);
    // No answer at all counts as a failure too, and a success removes an earlier error message.
    setFailed(!(await ask('sessions-pair'))?.ok);
    setAsking(false);
    // Called after a failure as well. A new code or a refusal reaches this page only through the
    // reloaded list.
    onAsked();
  };
  return (
    <div className="nothing devices" data-id="devices-panel">
      <MonitorSmartphone size={22} aria-hidden />
      <strong>{isRefused ? 'This device was denied.' : 'This device is not paired yet.'}</strong>
      {code ? (
        <>
          <p>Allow it on one of your other devices if that one shows the same code:</p>
          <output className="pair-code" aria-label={[...code].join(' ')}>
            {code}
          </output>
        </>
      ) : (
        <p>What your devices share is encrypted. One of them has to give this one the key.</p>
      )}
      {hasFailed ? (
        <p className="form-error" role="alert">
          The service could not be reached. Try again in a moment.
        </p>
      ) : null}
      <div className="form-actions">
        <button type="button" className="button" disabled={isAsking} onClick={() => void pair()}>
          {code || isRefused ? 'Ask again' : 'Pair this device'}
        </button>
        <button type="button" className="button" onClick={() => void tell('sync-recover-passphrase')}>
          Use passphrase…
        </button>
      </div>
      <p className="pair-lost">
        No other device left, and no passphrase? Then what was synced can’t be read again, but you can start over with
        what is on this device.
      </p>
      <button type="button" className="button" onClick={() => void tell('sync-destroy-key')}>
        Start over…
      </button>
    </div>
  );
}
