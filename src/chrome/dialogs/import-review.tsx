/** Shows what was found in another browser. Nothing is imported before the user has seen it here. */
import { type ReactNode, useMemo, useState } from 'react';
import type {
  BookmarkFormat,
  ImportedVisits,
  ImportFolder,
  ImportNotice,
  TreeFolder,
} from '../../shared/import-records.ts';
import { tell } from '../host/vantle.ts';
import { dockOf } from '../state/app-model.ts';
import { browsingHistory, type ImportCounts } from '../state/browsing-history.ts';
import { bookmarkImportCategoryFolderIds, bookmarkImportSelection } from '../state/import-selection.ts';
import { ownUrl } from '../state/saved-tab.ts';
import { folderPaths, importBookmarksToTabGroups } from '../state/saved-tabs.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import type { BookmarkImportReview } from '../state/types.ts';
import { Dialog } from '../ui/overlay/index.ts';
import { useSections } from '../ui/use-sections.ts';
import './dialogs.css';
import './import.css';

/**
 * Narrows the union of reviews to one kind, so each component below can read the fields of its own
 * kind without checking.
 */
type Review<Kind extends BookmarkImportReview['kind']> = BookmarkImportReview & { kind: Kind };

/**
 * The `Record` type requires a label for each format, so adding a format without one fails to
 * compile.
 */
const FORMATS: Record<BookmarkFormat, string> = {
  'chromium-json': 'Chromium Bookmarks JSON',
  'safari-plist': 'Safari Bookmarks.plist',
  'netscape-html': 'Netscape bookmark HTML',
};
/** More new tabs than this would push the open ones out of view, so their groups arrive collapsed. */
const MOST_SHOWN = 20;

/**
 * Chooses the form by the review's kind. With no review in the state `kind` is undefined, and
 * nothing is shown.
 */
export function BookmarkImportDialog() {
  const review = useStore((state) => state.ui.bookmarkImportReview);
  switch (review?.kind) {
    case 'bookmarks':
      return <BookmarksReview {...review} />;
    case 'history':
      return <HistoryReview {...review} />;
    case 'settings':
      return <SettingsReview {...review} />;
    case 'firefox':
      return <FirefoxReview {...review} />;
    default:
      return null;
  }
}

/**
 * Reviews a bookmark file folder by folder. The set `chosen` is the single source of truth: both
 * the category boxes and the folder boxes are derived from it and write back to it, so they can't
 * drift apart.
 */
function BookmarksReview({ format, folders }: Review<'bookmarks'>) {
  // All folders start out chosen. The initializer is a function, so the set is built for the first
  // render and not again.
  const [chosen, setChosen] = useState(() => idsOf(folders));
  const selection = useSelection(folders, chosen);
  const addTabs = useTabImport();
  // A category has no state of its own. Its box is ticked when all of its folders are in `chosen`;
  // ticking adds them all, unticking takes them all out, and other folders keep their state. The
  // order here matters, because the labels and the check for a reading list go by index.
  const categories = useMemo(
    () =>
      (['bookmarks', 'reading-list'] as const).map((category) => {
        const ids = bookmarkImportCategoryFolderIds(folders, category);
        // Counts everything found in the category, chosen or not and rejected items included, so
        // it can be higher than the number ready to import.
        return { ids, count: sum(folders.filter(({ id }) => ids.has(id)).map(sizeOf)) };
      }),
    [folders],
  );
  // Index 1 is the reading list. Without one, the category boxes would merely repeat "Select all"
  // and "Select none", so they are left out.
  const hasReadingList = categories[1]!.ids.size > 0;
  return (
    <ReviewForm
      title="Review bookmark import"
      about="Choose folders to turn into persistent tab groups. Imported pages stay dormant until you open them."
      source={['Source format', FORMATS[format]]}
      summary={{
        'Ready to import': selection.ready,
        'Duplicates skipped': selection.duplicates,
        'Unsafe or invalid URLs skipped': selection.rejected,
      }}
      note="Authentication secrets have been removed from imported URLs. Existing tabs will not be replaced. Folder paths and source order are preserved."
      button={`Import ${selection.ready.toLocaleString()}`}
      disabled={selection.ready === 0}
      onConfirm={() => {
        // The import runs against the tabs as they are now, and may skip pages that the selection
        // still counted as ready. Its counts are therefore added to those of the selection: 3
        // duplicates in the review and 1 more on import are reported as 4.
        const { added, addedTabIds, addedGroupIds, duplicates, rejected } = addTabs(selection);
        return {
          kind: 'tab-groups',
          added,
          addedIds: addedTabIds,
          groupIds: addedGroupIds,
          duplicates: selection.duplicates + duplicates,
          rejected: selection.rejected + rejected,
        };
      }}
    >
      {hasReadingList ? (
        <fieldset className="checks">
          <legend>Categories</legend>
          {categories.map(({ ids, count }, index) =>
            ids.size > 0 ? (
              <Check
                key={index}
                label={['Bookmarks', 'Reading List'][index]!}
                name={`${['Bookmarks', 'Reading List'][index]} category`}
                detail={`${count.toLocaleString()} items reviewed`}
                checked={ids.isSubsetOf(chosen)}
                onChange={(on) => setChosen(on ? chosen.union(ids) : chosen.difference(ids))}
              />
            ) : null,
          )}
        </fieldset>
      ) : null}
      <Folders folders={folders} nameOf={({ title }) => title} chosen={chosen} onChoose={setChosen} />
    </ReviewForm>
  );
}

/**
 * Reviews history as a whole, with one checkbox for all of it. The expired, rejected and truncated
 * counts come ready-made with the review and don't change with the checkbox.
 */
function HistoryReview(review: Review<'history'>) {
  const [on, setOn] = useState(true);
  const visits = useVisits(review, on);
  return (
    <ReviewForm
      title="Review browser data import"
      about="Choose whether to add recent history from the selected Chromium profile."
      source={['Source category', 'Chromium History']}
      summary={{
        'Ready to import': visits.ready,
        'Duplicates skipped': visits.duplicates,
        'Older than 90 days skipped': review.expired,
        'Unsafe or invalid URLs skipped': review.rejected,
        'Beyond import limit': review.truncated,
      }}
      note="Authentication secrets and fragments have been removed. Existing history is not replaced. Only the newest 10,000 visits within Vantle’s 90-day retention window are eligible."
      button={`Import ${visits.ready.toLocaleString()}`}
      disabled={visits.ready === 0}
      onConfirm={() => {
        // Starts from `review.duplicates`, not from `visits.duplicates`: the latter already
        // includes entries known to the history, and `add` reports its own duplicates, so those
        // would be counted twice.
        const { added, addedIds, duplicates, rejected } = visits.add();
        return {
          kind: 'history',
          added,
          addedIds,
          duplicates: review.duplicates + duplicates,
          rejected: review.rejected + rejected,
          expired: review.expired,
          truncated: review.truncated,
        };
      }}
    >
      <fieldset className="checks">
        <legend>Categories</legend>
        <Check
          label="Browsing history"
          detail={`${review.entries.length.toLocaleString()} items reviewed`}
          checked={on}
          onChange={setOn}
        />
      </fieldset>
    </ReviewForm>
  );
}

/**
 * Reviews a single setting. Nothing is applied in this component: the search engine leaves in the
 * notice that `ReviewForm` sends. Unticking disables the submit button, which also stops Enter
 * from submitting the form.
 */
function SettingsReview({ searchEngine }: Review<'settings'>) {
  const [on, setOn] = useState(true);
  return (
    <ReviewForm
      title="Review browser data import"
      about="Choose whether to use the supported default search provider found in the selected Chromium Preferences file."
      source={['Source category', 'Chromium Preferences']}
      summary={{ 'Ready to import': on ? 1 : 0 }}
      note="Only this allow-listed provider choice leaves the native parser. Custom search URLs, identities, extensions, cookies, tokens, permissions, and other Preferences fields are ignored."
      button="Import 1 setting"
      disabled={!on}
      onConfirm={() => ({ kind: 'settings', searchEngine: on ? searchEngine : null })}
    >
      <fieldset className="checks">
        <legend>Categories</legend>
        <Check label="Default search engine" detail={searchEngine.name} checked={on} onChange={setOn} />
      </fieldset>
    </ReviewForm>
  );
}

/**
 * One constant set instead of a new one in each render, because `useSelection` memoizes on the
 * identity of the set it gets.
 */
const NO_FOLDERS: ReadonlySet<string> = new Set();
/**
 * Stands in for the history counts when history is unticked, so that the sums need no special
 * case.
 */
const NOT_COUNTED = { duplicates: 0, rejected: 0, expired: 0, truncated: 0 };

/**
 * Reviews bookmarks and history from one snapshot, with a switch for each. The two are selected
 * and imported independently, and their counts are added up for the summary and the notice.
 */
function FirefoxReview(review: Review<'firefox'>) {
  const { folders } = review;
  const [withBookmarks, setWithBookmarks] = useState(true);
  const [withHistory, setWithHistory] = useState(true);
  const [chosen, setChosen] = useState(() => idsOf(folders));
  // Switching bookmarks off passes an empty set and leaves `chosen` alone, so switching them on
  // again brings back the same folders.
  const selection = useSelection(folders, withBookmarks ? chosen : NO_FOLDERS);
  const addTabs = useTabImport();
  const visits = useVisits(review, withHistory);
  // These counts are for the summary, where `visits.duplicates` already includes entries known to
  // the history. The notice uses the review's own counts instead.
  const counted = withHistory ? { ...review, duplicates: visits.duplicates } : NOT_COUNTED;
  // Two separate limits are added up. With 50 visits and 20 bookmarks cut off, the sum is 70 with
  // both boxes ticked, 50 with history alone and 20 with bookmarks alone.
  const truncated = counted.truncated + (withBookmarks ? review.bookmarkTruncated : 0);
  const ready = selection.ready + visits.ready;
  // Folders are labelled by path here, so that folders with equal titles in different places can
  // be told apart. The label lookup relies on the map having an entry for each folder in the list.
  const paths = useMemo(() => folderPaths(folders), [folders]);
  return (
    <ReviewForm
      title="Review Firefox import"
      width={520}
      about="Choose bookmarks and recent browsing history from the selected Firefox Places snapshot."
      source={['Source format', 'Firefox places.sqlite']}
      summary={{
        'Ready to import': ready,
        'Duplicates skipped': selection.duplicates + counted.duplicates,
        'Older than 90 days skipped': counted.expired,
        'Unsafe or invalid URLs skipped': selection.rejected + counted.rejected,
        'Beyond import limits': truncated,
      }}
      note="Only bookmark and recent Places URL metadata leaves the native parser. Cookies, logins, form history, tokens, and profile paths are never imported."
      button={`Import ${ready.toLocaleString()}`}
      disabled={ready === 0}
      onConfirm={() => {
        // Both imports run whatever is ticked. An unticked side has been given an empty set or an
        // empty list, so it has nothing to add.
        const tabs = addTabs(selection);
        const history = visits.add();
        // The raw review is used here, not `counted`, whose duplicates include known visits that
        // `visits.add` reports by itself. Unticked history contributes zeros.
        const own = withHistory ? review : NOT_COUNTED;
        return {
          kind: 'firefox',
          bookmarkAdded: tabs.added,
          bookmarkIds: tabs.addedTabIds,
          bookmarkFolderIds: tabs.addedGroupIds,
          historyAdded: history.added,
          historyIds: history.addedIds,
          duplicates: selection.duplicates + tabs.duplicates + own.duplicates + history.duplicates,
          rejected: selection.rejected + tabs.rejected + own.rejected + history.rejected,
          expired: own.expired,
          truncated,
        };
      }}
    >
      <fieldset className="checks">
        <legend>Categories</legend>
        <Check
          label="Bookmarks"
          detail={`${selection.ready.toLocaleString()} ready`}
          checked={withBookmarks}
          onChange={setWithBookmarks}
        />
        <Check
          label="Browsing history"
          detail={`${visits.ready.toLocaleString()} ready`}
          checked={withHistory}
          onChange={setWithHistory}
        />
      </fieldset>
      {withBookmarks ? (
        <Folders folders={folders} nameOf={({ id }) => paths.get(id)!} chosen={chosen} onChoose={setChosen} />
      ) : null}
    </ReviewForm>
  );
}

/** The user's selection, with counts that exclude pages that are already saved or open. */
function useSelection(folders: (ImportFolder | TreeFolder)[], chosen: ReadonlySet<string>) {
  const tabs = useStore((state) => state.tabs);
  // Takes the list of open pages once, when the dialog mounts. The counts then don't shift as tabs
  // navigate behind it, and the stable array keeps the memo below effective.
  const [open] = useState(() => tabs.map(ownUrl));
  return useMemo(() => bookmarkImportSelection(folders, chosen, open), [folders, chosen, open]);
}

/**
 * Gives a function that imports a selection into tab groups and returns the result, including the
 * IDs of what was added.
 */
function useTabImport() {
  const dispatch = useDispatch();
  const getState = useGetState();
  const sections = useSections();
  return ({ bookmarks, folders }: ReturnType<typeof bookmarkImportSelection>) => {
    // Reads the state at the time of the press, not at the last render, so the resulting slice
    // builds on the current tabs and doesn't undo changes made in between.
    const result = importBookmarksToTabGroups(dockOf(getState()), bookmarks, folders);
    // Collapsing comes before the dispatch, so the groups are already marked when they appear.
    // Exactly 20 new tabs still arrive expanded; 21 arrive collapsed.
    if (result.added > MOST_SHOWN) sections.collapse(result.addedGroupIds);
    // When nothing was added the state is left untouched, but the caller still gets the counts.
    if (result.added > 0) dispatch(result.slice);
    return result;
  };
}

/**
 * Counts how many of the found visits are new and provides the function that imports them. Both
 * depend on `on`, so a switched-off category shows zero ready and imports nothing.
 */
function useVisits({ entries, duplicates }: ImportedVisits, on: boolean) {
  // The history is read once per dialog, and its URLs are put in a set so that each entry can be
  // checked without searching the whole history.
  const [known] = useState(
    () =>
      new Set(
        browsingHistory()
          .read()
          .history.map(({ url }) => url),
      ),
  );
  // Counts entries, not distinct URLs: two visits to the same unknown page count as two.
  const fresh = useMemo(() => entries.filter(({ url }) => !known.has(url)).length, [entries, known]);
  // Entries that aren't fresh are added to the duplicates found earlier. With 10 entries, 7 of
  // them fresh, and 2 earlier duplicates, `ready` is 7 and `duplicates` is 2 + 10 - 7 = 5.
  return {
    ready: on ? fresh : 0,
    duplicates: duplicates + entries.length - fresh,
    // Passes on all entries, including known ones, so the counts it returns reflect the history at
    // the time of the import rather than the set read above.
    add: (): ImportCounts => browsingHistory().importMany(on ? entries : []),
  };
}

type ReviewProps = {
  title: string;
  width?: number;
  about: string;
  source: [label: string, name: string];
  children: ReactNode;
  /**
   * Label to count, shown in the order in which the keys were written. A count of zero stays in
   * the list but is marked with `data-none` for styling.
   */
  summary: Record<string, number>;
  note: string;
  button: string;
  disabled: boolean;
  /** Imports the selection and returns what was imported. */
  onConfirm(): ImportNotice;
};

/**
 * The frame shared by all reviews: it shows the text, the choices passed as children and the
 * counts, and runs the import on submit. What is imported is up to `onConfirm`; cancelling or
 * closing clears the review without calling it.
 */
function ReviewForm({
  title,
  width = 500,
  about,
  source,
  children,
  summary,
  note,
  button,
  disabled,
  onConfirm,
}: ReviewProps) {
  const dispatch = useDispatch();
  const close = () => dispatch({ ui: { bookmarkImportReview: null } });
  return (
    <Dialog title={title} width={width} onClose={close} data-id="import-review">
      <form
        className="form import-review"
        onSubmit={(event) => {
          event.preventDefault();
          // The import comes first, because its result is what gets reported. If it throws, the
          // lines below don't run: the dialog stays open and no notice goes out.
          const notice = onConfirm();
          // Closes the dialog and records in the same update that an import has taken place, even
          // if it added nothing.
          dispatch({ ui: { bookmarkImportReview: null, hasImported: true } });
          tell('bookmark-import-notify', notice);
        }}
      >
        <p>{about}</p>
        <p className="import-source">
          <span>{source[0]}</span>
          <b>{source[1]}</b>
        </p>
        {children}
        <dl className="import-summary">
          {Object.entries(summary).map(([label, count]) => (
            <div key={label} data-none={count === 0 || undefined}>
              <dt>{label}</dt>
              <dd>{count.toLocaleString()}</dd>
            </div>
          ))}
        </dl>
        <p className="form-note">{note}</p>
        <div className="form-actions">
          <button type="button" className="button" onClick={close}>
            Cancel
          </button>
          <button type="submit" className="button primary" data-first disabled={disabled}>
            {button}
          </button>
        </div>
      </form>
    </Dialog>
  );
}

/**
 * Generic in the folder type, so that `nameOf` receives the type its caller passed in: one caller
 * names folders by title, the other looks up a path by ID.
 */
type FoldersProps<Folder> = {
  folders: Folder[];
  nameOf(folder: Folder): string;
  chosen: ReadonlySet<string>;
  onChoose(chosen: Set<string>): void;
};

/**
 * Lists the folders with a checkbox each. It holds no state and never changes `chosen` in place:
 * each action hands a new set to `onChoose`, which React needs to notice the change. A symmetric
 * difference with one ID toggles it, so {a, b} with b gives {a}, and {a} with b gives {a, b}.
 */
function Folders<Folder extends ImportFolder | TreeFolder>({
  folders,
  nameOf,
  chosen,
  onChoose,
}: FoldersProps<Folder>) {
  return (
    <fieldset className="import-folders">
      <legend>
        Folders
        <button type="button" onClick={() => onChoose(idsOf(folders))}>
          Select all
        </button>
        <button type="button" onClick={() => onChoose(new Set())}>
          Select none
        </button>
      </legend>
      <div className="checks scrolls">
        {folders.map((folder) => (
          <Check
            key={folder.id}
            label={nameOf(folder) || 'Unnamed folder'}
            detail={`${sizeOf(folder).toLocaleString()} ${sizeOf(folder) === 1 ? 'item' : 'items'}`}
            checked={chosen.has(folder.id)}
            onChange={() => onChoose(new Set(chosen).symmetricDifference(new Set([folder.id])))}
          />
        ))}
      </div>
    </fieldset>
  );
}

/**
 * `name` replaces the visible text as the accessible name, for a label that is too vague by
 * itself. Without it the `aria-label` attribute is absent and the surrounding label names the box.
 */
type CheckProps = { label: string; name?: string; detail: string; checked: boolean; onChange(on: boolean): void };

const Check = ({ label, name, detail, checked, onChange }: CheckProps) => (
  <label>
    <input type="checkbox" aria-label={name} checked={checked} onChange={({ target }) => onChange(target.checked)} />
    <b className="cut path">
      <bdi>{label}</bdi>
    </b>
    <span>{detail}</span>
  </label>
);

const idsOf = (folders: { id: string }[]) => new Set(folders.map(({ id }) => id));
/**
 * All items found in a folder, whether or not they can be imported: 8 bookmarks and 2 rejected
 * ones make 10.
 */
const sizeOf = ({ bookmarks, rejected }: ImportFolder | TreeFolder) => bookmarks.length + rejected;
/**
 * Starts from 0, so an empty list gives 0 instead of throwing.
 */
const sum = (counts: number[]) => counts.reduce((all, count) => all + count, 0);
