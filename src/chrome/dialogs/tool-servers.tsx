import { useEffect, useRef, useState } from 'react';
import type { McpCatalogEntry, McpServerConfig } from '../../shared/calls/apps/mcp.ts';
import { ask } from '../host/vantle.ts';
import { useDispatch } from '../state/store-context.ts';
import { Dialog } from '../ui/overlay/index.ts';
import './dialogs.css';
import './tool-servers.css';

type Outcome = { name: string; text: string; isBad?: boolean; isBusy?: boolean };

/** Adds tool servers for the user's apps: common ones from a list, any other by its address or command. */
export function ToolServers() {
  const dispatch = useDispatch();
  const [entries, setEntries] = useState<readonly McpCatalogEntry[]>([]);
  const [known, setKnown] = useState<string[]>([]);
  const [own, setOwn] = useState('');
  const [outcome, setOutcome] = useState<Outcome | null>(null);
  const look = () => void ask('mcp-list').then((answer) => setKnown(answer?.servers.map(({ name }) => name) ?? []));
  useEffect(() => {
    void ask('mcp-catalog').then((answer) => setEntries(answer?.entries ?? []));
    look();
  }, []);
  const isBusy = outcome?.isBusy === true;
  /** The number of the last attempt. An abandoned one may still get a response, which no longer counts. */
  const tries = useRef(0);

  const add = async (config: McpServerConfig) => {
    const { name } = config;
    const mine = ++tries.current;
    const text = config.transport === 'stdio' ? 'Starting…' : 'Connecting. You may be asked to sign in…';
    setOutcome({ name, text, isBusy: true });
    const added = await ask('mcp-add', config);
    const reached = added?.ok ? await ask('mcp-auth', { name }) : added;
    if (mine !== tries.current) return false;
    // A server whose program doesn't start is useless and removed again. One that asks for a sign-in stays, since that can wait.
    const stays = reached?.ok === true || (added?.ok === true && config.transport !== 'stdio');
    if (!stays) await ask('mcp-remove', { name });
    look();
    if (reached?.ok) setOutcome({ name, text: 'Ready: your apps can use it.' });
    else
      setOutcome({ name, text: reached?.error ?? 'Tool servers can only be added in a regular window.', isBad: true });
    return stays;
  };
  const giveUp = (name: string) => {
    tries.current++;
    setOutcome(null);
    void ask('mcp-remove', { name }).then(look);
  };
  return (
    <Dialog
      title="Add a tool server"
      width={480}
      onClose={() => dispatch({ ui: { dialog: null } })}
      data-id="tool-servers"
    >
      <div className="form">
        <form
          className="form-row"
          onSubmit={(event) => {
            event.preventDefault();
            const config = configOf(own, known);
            if (config) void add(config).then((isAdded) => isAdded && setOwn(''));
          }}
        >
          <input
            data-first
            className="field"
            value={own}
            onChange={(event) => setOwn(event.target.value)}
            placeholder="https://… or a command"
            aria-label="Address or command of a server"
          />
          <button type="submit" className="button primary" disabled={isBusy || !own.trim()}>
            Add
          </button>
        </form>
        <p className={`tool-outcome ${outcome?.isBad ? 'form-error' : 'form-note'}`} role="status">
          {outcome ? `${outcome.name}: ${outcome.text}` : 'Or pick one of these:'}
          {outcome && isBusy ? (
            <button type="button" className="button" onClick={() => giveUp(outcome.name)}>
              Cancel
            </button>
          ) : null}
        </p>
        <ul className="tool-servers scrolls">
          {entries.map((entry) => (
            <Entry key={entry.id} entry={entry} isKnown={known.includes(entry.config.name)} isBusy={isBusy} add={add} />
          ))}
        </ul>
        <p className="form-note">Commands run as you and can do anything that you can. Add only what you trust.</p>
      </div>
    </Dialog>
  );
}

type EntryProps = {
  entry: McpCatalogEntry;
  isKnown: boolean;
  isBusy: boolean;
  add(config: McpServerConfig): Promise<boolean>;
};

function Entry({ entry: { name, description, config }, isKnown, isBusy, add }: EntryProps) {
  const blanks = blanksOf(config);
  const [values, setValues] = useState<Record<string, string> | null>(null);
  const isReady = blanks.every((blank) => values?.[blank]?.trim());
  return (
    <li>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          if (isReady) void add(filled(config, values ?? {})).then((isAdded) => isAdded && setValues(null));
          else setValues({});
        }}
      >
        <div>
          <strong>{name}</strong>
          <small>{description}</small>
        </div>
        <button
          type="submit"
          className="button"
          disabled={isBusy || isKnown || (values !== null && !isReady)}
          aria-label={`Add ${name}`}
        >
          {isKnown ? 'Added' : 'Add'}
        </button>
        {values === null || isKnown
          ? null
          : blanks.map((blank, index) => (
              <input
                key={blank}
                // biome-ignore lint/a11y/noAutofocus: a press on "Add" has just asked for it
                autoFocus={index === 0}
                className="field"
                type={/TOKEN|KEY|SECRET/.test(blank) ? 'password' : 'text'}
                autoComplete="off"
                placeholder={wordsOf(blank)}
                aria-label={wordsOf(blank)}
                value={values[blank] ?? ''}
                onChange={(event) => setValues({ ...values, [blank]: event.target.value })}
              />
            ))}
      </form>
    </li>
  );
}

const BLANK = /^\$\{(\w+)\}$/;

/** Values that only the user knows: empty variables, and arguments such as "${FOLDER}". */
const blanksOf = ({ args = [], env = {} }: McpServerConfig): string[] => [
  ...args.flatMap((argument) => BLANK.exec(argument)?.[1] ?? []),
  ...Object.keys(env).filter((name) => env[name] === ''),
];

const filled = (config: McpServerConfig, values: Record<string, string>): McpServerConfig => ({
  ...config,
  args: config.args?.map((argument) => values[BLANK.exec(argument)?.[1] ?? '']?.trim() ?? argument),
  env:
    config.env &&
    Object.fromEntries(Object.entries(config.env).map(([name, value]) => [name, value || values[name]!.trim()])),
});

/** A name like "NOTION_TOKEN" in readable words. */
const wordsOf = (blank: string): string => {
  const words = blank.replaceAll('_', ' ').toLowerCase();
  return words.charAt(0).toUpperCase() + words.slice(1);
};

/** Path parts that say nothing about the program, so they make poor names. */
const DULL = /^(?:index|main|dist|build|src|bin)(?:\.\w+)?$/;

/** The server that the typed text describes, with a unique name. Null for empty text. */
function configOf(text: string, known: string[]): McpServerConfig | null {
  const url = URL.parse(text.trim());
  const [command, ...args] = [...text.matchAll(/"([^"]*)"|'([^']*)'|(\S+)/g)].map(([, a, b, c]) => a ?? b ?? c ?? '');
  if (!command) return null;
  const isAddress = url !== null && /^https?:$/.test(url.protocol);
  const called = isAddress ? url.hostname : (args.find((argument) => !argument.startsWith('-')) ?? command);
  const short = called.split('/').findLast((part) => part && !DULL.test(part)) ?? called;
  let name = short;
  for (let count = 2; known.includes(name); count++) name = `${short} ${count}`;
  return isAddress ? { name, transport: 'http', url: url.href } : { name, transport: 'stdio', command, args };
}
