/** The account's saved logins. They arrive without their passwords; a native dialog asks the user before anything that needs one. */
import { Ellipsis, KeyRound, Plus, Search } from 'lucide-react';
import { useRef, useState } from 'react';
import type { CredentialMetadata } from '../../../shared/bridge/passwords.ts';
import { popupOf } from '../../state/refs.ts';
import { tabById, useStore } from '../../state/store-context.ts';
import { useCommandContext } from '../../state/use-command.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { Menu, type MenuItem, sections } from '../../ui/overlay/index.ts';
import '../../dialogs/dialogs.css';
import '../panels.css';
import { useBreachCheck } from './breach-check.ts';
import { Locked } from './locked.tsx';
import { LoginDetails } from './login-details.tsx';
import { LoginForm } from './login-form.tsx';
import { LoginList } from './login-list.tsx';
import { asked, fillPage, generateForPage, type Notice, savePage, undoImport, useLogins } from './logins.ts';
import './passwords.css';
import { PolicyForm } from './policy-form.tsx';
import { CsvForm, ExportForm, ImportForm, ImportReview, type Review } from './transfer.tsx';

/** What is shown in place of the list. */
type Form =
  | { kind: 'login'; login?: CredentialMetadata }
  | { kind: 'policy' | 'export' | 'import' | 'csv' }
  | { kind: 'review'; review: Review };

/**
 * Decides before Vault is mounted, so a private window or a platform without a vault never runs
 * the hooks that load logins. If both apply, the private window is the reason given.
 */
export function Passwords() {
  const isPrivate = useStore((state) => state.privateWindow);
  if (isPrivate || !vantle.passwords) return <Locked error={isPrivate ? 'unauthorized' : 'no-vault'} />;
  return <Vault />;
}

/**
 * Shows either an error, one form or the list. All hooks stand above the first return, because
 * React needs the same hooks in every render. The query, the filter and the breach result live
 * here, so they are still there when a form closes.
 */
function Vault() {
  const breach = useBreachCheck();
  const activeTab = useStore((state) => tabById(state.tabs, state.activeTabId));
  // Without an active tab this is '', for which URL.parse below gives null instead of throwing,
  // and `site` is undefined.
  const address = (popupOf(activeTab?.id ?? null) ?? activeTab)?.url ?? ''; // people sign in to many sites in a popup
  const isProfile = useStore((state) => state.profile !== null);
  const field = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState('');
  const [onlyFound, setOnlyFound] = useState(false);
  // Most people open the panel to sign in to the active page.
  const [site] = useState(() => URL.parse(address)?.origin);
  // Undefined means that the user hasn't chosen yet, null that no login is to be open. `openId`
  // below depends on this difference.
  const [chosenId, setOpenId] = useState<string | null>();
  const [form, setForm] = useState<Form | null>(null);
  const [notice, setNotice] = useState<Notice | null>(null);
  // `onlyFound` is what the user wants, this is what applies. If a check affects no logins, or a
  // new one has just dropped the old result, the whole list is shown.
  const isFiltered = onlyFound && breach.affected.length > 0;
  const { logins, total, error, reload, more } = useLogins(query, isFiltered ? breach.affected : null, site);
  // This comes before the forms, so an error also replaces an open form. `form` keeps its value,
  // so that form is mounted afresh once a retry succeeds.
  if (error) return <Locked error={error} onRetry={reload} />;
  const openId = chosenId === undefined ? (logins?.find(({ origin }) => origin === site)?.id ?? null) : chosenId;

  const open = (next: Form) => {
    setNotice(null);
    setForm(next);
  };
  // Forms call this when they are finished. Without a notice it also clears whatever was shown
  // before.
  const done = (next?: Notice) => {
    setForm(null);
    setNotice(next ?? null);
  };
  /** Performs an action that needs no form, and shows the result. */
  const run = async (act: Promise<Notice | null>) => {
    // Removes the previous message first, so it can't be mistaken for the result of the action
    // that is still under way.
    setNotice(null);
    setNotice(await act);
  };
  if (form?.kind === 'login') return <LoginForm login={form.login} url={address} onDone={done} />;
  if (form?.kind === 'policy') return <PolicyForm onDone={done} />;
  if (form?.kind === 'export') return <ExportForm onDone={done} />;
  // Both kinds of import pass what they found to this function, which replaces their form with the
  // review directly, without going back to the list.
  const review = (found: Review) => setForm({ kind: 'review', review: found });
  if (form?.kind === 'import') return <ImportForm onDone={done} onReview={review} />;
  if (form?.kind === 'csv') return <CsvForm onDone={done} onReview={review} />;
  if (form?.kind === 'review') return <ImportReview review={form.review} onDone={done} />;

  // Filling, saving and generating need a live page, so a sleeping or crashed tab disables them
  // just as having no tab does.
  const canFill = !!activeTab && !activeTab.hibernated && !activeTab.crashed;
  const tabId = activeTab?.id ?? null;
  const affected = breach.affected.length;
  // Tells "nothing is saved" from "nothing matches": a query or the breach filter leads to the
  // other message. While the logins are loading, `logins` is undefined and this is false. A query
  // of spaces counts as none.
  const isEmpty = logins?.length === 0 && !query.trim() && !isFiltered;
  return (
    <div className="panel-page passwords" data-id="passwords-panel">
      <div className="panel-tools">
        <label className="panel-search">
          <Search size={13} aria-hidden />
          <input
            ref={field}
            // biome-ignore lint/a11y/noAutofocus: the panel opens to be searched
            autoFocus
            type="search"
            value={query}
            onChange={(event) => setQuery(event.target.value)}
            onKeyDown={(event) => {
              // Moves from the search field into the list, to the row that can currently be
              // reached with Tab. Without such a row the focus stays here.
              if (event.key !== 'ArrowDown') return;
              event.preventDefault();
              event.currentTarget
                .closest('.passwords')
                ?.querySelector<HTMLElement>('.login-row[tabindex="0"]')
                ?.focus();
            }}
            placeholder="Search passwords"
            aria-label="Search saved passwords"
          />
          {logins ? <small>{total.toLocaleString()}</small> : null}
        </label>
        <IconButton label="Add password" onClick={() => open({ kind: 'login' })}>
          <Plus />
        </IconButton>
        <More
          items={sections(
            [
              { id: 'capture', label: 'Save from page', disabled: !canFill, run: () => run(savePage(tabId)) },
              {
                id: 'generate',
                label: 'Generate for page',
                disabled: !canFill,
                // The inner `run` is the function above, not this property: an object's keys are
                // not in scope within its own values. The promise is created on the click, and its
                // notice is shown when it settles.
                run: () => run(generateForPage(tabId)),
              },
              { id: 'policy', label: 'Generation settings…', run: () => open({ kind: 'policy' }) },
            ],
            [
              {
                id: 'breach-check',
                label: 'Check for breaches…',
                disabled: isEmpty || breach.isRunning,
                // Turns the filter on however the check ends. After a failure or a cancellation
                // there are no affected logins, so `isFiltered` stays false; after a check that
                // affects three, the list shrinks to those three at once.
                run: () => run(breach.start().finally(() => setOnlyFound(true))),
              },
            ],
            [
              { id: 'export', label: 'Export encrypted…', run: () => open({ kind: 'export' }) },
              { id: 'import', label: 'Import encrypted…', run: () => open({ kind: 'import' }) },
              { id: 'import-csv', label: 'Import from another browser…', run: () => open({ kind: 'csv' }) },
            ],
          )}
        />
      </div>
      {breach.isRunning ? (
        <Status text="Checking passwords…" action="Cancel check" onAct={breach.cancel} />
      ) : breach.text ? (
        <Status
          id="password-breach-result"
          text={breach.text}
          action={affected ? (isFiltered ? 'Show all passwords' : `Review affected passwords (${affected})`) : ''}
          onAct={() => setOnlyFound(!onlyFound)}
        />
      ) : null}
      {notice ? (
        <Status
          text={notice.text}
          isError={notice.isError}
          action={notice.rollbackId ? 'Undo import' : ''}
          onAct={() => void run(undoImport(notice.rollbackId!))}
        />
      ) : null}
      {isEmpty ? (
        <div className="nothing">
          <KeyRound size={22} aria-hidden />
          <strong>No saved passwords.</strong>
          <div className="form-actions">
            <button type="button" className="button" onClick={() => open({ kind: 'login' })}>
              Add password
            </button>
            <button type="button" className="button" onClick={() => open({ kind: 'csv' })}>
              Import…
            </button>
          </div>
        </div>
      ) : logins?.length === 0 ? (
        <p className="panel-empty">No matching passwords.</p>
      ) : null}
      <LoginList
        logins={logins ?? NONE}
        onEnd={more}
        openId={openId}
        onOpen={setOpenId}
        findingOf={breach.findingOf}
        details={(login) => (
          <LoginDetails
            key={login.updatedAt}
            login={login}
            canFill={canFill}
            onFill={() => void run(fillPage(tabId, login))}
            onEdit={() => open({ kind: 'login', login })}
            onDelete={() => {
              void asked(vantle.passwords.delete(login.id));
              field.current?.focus(); // the focused element goes away
            }}
          />
        )}
      >
        {logins ? <About isProfile={isProfile} /> : null}
      </LoginList>
    </div>
  );
}

/**
 * A single constant, so LoginList gets the same empty list in every render before the logins
 * arrive, not a new array each time.
 */
const NONE: CredentialMetadata[] = [];

/**
 * Appears below the logins only once they have loaded. The middle paragraph is for named profiles,
 * where `profile` in the store is not null.
 */
const About = ({ isProfile }: { isProfile: boolean }) => (
  <div className="panel-note">
    <p>Passwords are encrypted by this device and scoped to exact HTTPS origins.</p>
    {isProfile ? (
      <p data-id="profile-password-vault">
        This named profile has its own encrypted vault. Page capture and generation, encrypted transfer, and CSV import
        stay in this profile; breach checks use only this profile’s saved passwords.
      </p>
    ) : null}
    <p>
      Breach checks are opt-in. Only anonymous hash prefixes reach the configured provider; usernames, sites, passwords,
      and complete hashes stay in the browser process.
    </p>
  </div>
);

/**
 * The button and its menu, which keeps its own open state. The items are built again whenever
 * Vault renders, so their disabled states follow the tab and the check. The command context is
 * fetched at the moment an item is picked, not when the menu opens.
 */
function More({ items }: { items: MenuItem[] }) {
  const context = useCommandContext();
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <IconButton
        ref={button}
        label="More"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <Ellipsis />
      </IconButton>
      <Menu
        open={isOpen}
        anchor={{ kind: 'element', ref: button }}
        align="end"
        label="Passwords"
        items={items}
        onPick={(row) => void row.run?.(context())}
        onDismiss={() => setOpen(false)}
        data-id="passwords-menu"
      />
    </>
  );
}

/**
 * An empty `action` means that there is no button, so callers can pass '' instead of leaving out
 * `onAct`.
 */
type StatusProps = { id?: string; text: string; isError?: boolean; action: string; onAct(): void };

/**
 * One line of feedback, used for both the breach check and notices. The role 'alert' makes screen
 * readers announce an error immediately, while 'status' waits for a pause.
 */
function Status({ id, text, isError, action, onAct }: StatusProps) {
  return (
    <div className={`panel-status ${isError ? 'form-error' : ''}`} role={isError ? 'alert' : 'status'} data-id={id}>
      <span>{text}</span>
      {action ? (
        <button type="button" onClick={onAct}>
          {action}
        </button>
      ) : null}
    </div>
  );
}
