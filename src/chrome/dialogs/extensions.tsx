import { Puzzle, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { ask } from '../host/vantle.ts';
import { settings } from '../state/boot-record.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Dialog } from '../ui/overlay/index.ts';
import { extensionRows } from './extension-rows.ts';
import './dialogs.css';
import './extensions.css';

export function Extensions() {
  const dispatch = useDispatch();
  const isPrivate = useStore((state) => state.privateWindow);
  const rows = extensionRows(useStore((state) => state.extensions));
  return (
    <Dialog
      title="Extensions"
      width={440}
      onClose={() => dispatch({ ui: { extensions: null } })}
      data-id="extensions-dialog"
    >
      <div className="form">
        {rows.length > 0 ? (
          rows.map((row) => <ExtensionRow key={row.id} {...row} />)
        ) : (
          <div className="nothing">
            <Puzzle size={22} aria-hidden />
            <strong>{isPrivate ? 'Extensions don’t run in private windows.' : 'No extensions installed.'}</strong>
            {isPrivate ? null : (
              <p>
                Extensions are first-party only for now, and install from {new URL(settings().extensionSite).host}. Set
                QUIB_EXT_LOAD to load an unpacked bundle in development.
              </p>
            )}
          </div>
        )}
      </div>
    </Dialog>
  );
}

function ExtensionRow(row: ReturnType<typeof extensionRows>[number]) {
  const { id, name, version, enabled, sourceLabel, hostSummary, reachesTabs, permissions, refused, removable } = row;
  const state = enabled ? 'On' : 'Off';
  const [isRefused, setRefused] = useState(false);
  const choose = async (wanted: boolean) => {
    const answer = await ask('ext-set-enabled', { bundleId: id, enabled: wanted });
    setRefused(answer?.ok === false);
  };
  return (
    <section className="extension-row" data-extension={id} aria-label={name}>
      <div>
        <strong>
          {name} <small>{version}</small>
        </strong>
        <small>{sourceLabel}</small>
        <p>{hostSummary}</p>
        {reachesTabs ? <p>See the addresses of your tabs, open and close them, and change how any page looks</p> : null}
        {permissions.length > 0 ? <p>Permissions: {permissions.join(', ')}</p> : null}
        {refused.length > 0 ? <p>It asks for more than this browser supports: {refused.join(', ')}</p> : null}
        {isRefused ? <p role="alert">It is turned off for all accounts. Turn it on in your first account.</p> : null}
      </div>
      <label data-tip={state}>
        <input
          type="checkbox"
          aria-label={`${name}: ${state}`}
          checked={enabled}
          onChange={({ target }) => void choose(target.checked)}
        />
        {state}
      </label>
      {removable ? (
        <IconButton label={`Remove ${name}`} onClick={() => void ask('ext-remove', { bundleId: id })}>
          <Trash2 />
        </IconButton>
      ) : (
        <small data-tip="Signed application bundle">Built in</small>
      )}
    </section>
  );
}
