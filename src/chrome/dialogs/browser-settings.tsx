import { useContext } from 'react';
import { tell } from '../host/vantle.ts';
import { changeConfig } from '../state/config-writes.ts';
import { chooseSearchEngine, searchProviders, useSearchQueryUrl } from '../state/search-providers.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { CommandNamed, useCommand } from '../state/use-command.ts';

const THEMES = [
  ['light', 'Light'],
  ['dark', 'Dark'],
  ['system', 'Auto'],
] as const;

/** Commands that open other settings. */
const PLACES = [
  'toggle-passwords',
  'passkeys',
  'extensions',
  'app-grants',
  'mcp',
  'binaries',
  'sync',
  'remote-desktops',
  'http-cache',
];

/** The settings that people look for most, and the way to everything else. */
export function BrowserSettings() {
  const dispatch = useDispatch();
  const run = useCommand();
  const commandNamed = useContext(CommandNamed);
  const theme = useStore((state) => state.themeSource);
  const adblock = useStore((state) => state.config.adblock);
  const engine = useSearchQueryUrl();
  const state = useStore(({ activeTabId, profile, privateWindow }) => ({ activeTabId, profile, privateWindow }));
  const open = (name: string) => {
    dispatch({ ui: { dialog: null } });
    run(name);
  };
  return (
    <section className="browser-settings" aria-label="This browser">
      <div className="setting">
        <span id="setting-theme">Theme</span>
        <fieldset className="seg" aria-labelledby="setting-theme">
          {THEMES.map(([id, label]) => (
            <button key={id} type="button" aria-pressed={id === theme} onClick={() => void tell('set-theme', id)}>
              {label}
            </button>
          ))}
        </fieldset>
      </div>
      <label className="setting">
        <span>Search engine</span>
        <select className="field" value={engine} onChange={(event) => chooseSearchEngine(dispatch, event.target.value)}>
          {searchProviders().map(({ queryUrl, name }) => (
            <option key={queryUrl} value={queryUrl}>
              {name}
            </option>
          ))}
        </select>
      </label>
      <label className="setting">
        <span>Block ads and trackers</span>
        <input
          type="checkbox"
          checked={adblock}
          onChange={(event) => changeConfig(dispatch, { adblock: event.target.checked })}
        />
      </label>
      <div className="setting-places">
        {PLACES.map((name) => {
          const { label, icon: Icon, unless } = commandNamed(name)!;
          return unless?.(state) ? null : (
            <button key={name} type="button" onClick={() => open(name)}>
              {Icon ? <Icon size={14} aria-hidden /> : null}
              <span className="cut">{label}</span>
            </button>
          );
        })}
      </div>
    </section>
  );
}
