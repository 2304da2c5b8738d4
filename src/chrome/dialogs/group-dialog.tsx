/*
 * Creates a tab group or edits an existing one, depending on the request in `ui.groupDialog`. The
 * outer component resolves the request to a group, and the inner form holds title, icon and color
 * as a local draft until it is submitted. Saving writes the draft through one dock change, either
 * to the existing group or to a new one made with a page or a tab, and then clears the request.
 * Cancelling clears the request alone, so the draft is lost.
 */
import { useState } from 'react';
import type { TabGroup } from '../../shared/records.ts';
import { newGroupWithPage, newGroupWithTab, setGroupMeta } from '../state/app-model.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import type { DialogAbout } from '../state/types.ts';
import { FormEnd } from '../ui/form-end.tsx';
import {
  DEFAULT_GROUP_COLOR,
  DEFAULT_GROUP_ICON,
  GROUP_COLORS,
  GROUP_ICON_KEYS,
  GroupIcon,
} from '../ui/group-icon.tsx';
import { Dialog } from '../ui/overlay/index.ts';
import { useDock } from '../ui/use-dock.ts';
import './dialogs.css';

export function GroupDialog() {
  const request = useStore((state) => state.ui.groupDialog);
  // Looks the group up in the live list rather than carrying a copy in the request, so the form
  // starts from its current values. For a new group this stays undefined.
  const group = useStore((state) =>
    request?.mode === 'edit' ? state.groups.find(({ id }) => id === request.groupId) : undefined,
  );
  if (!request || (request.mode === 'edit' && !group)) return null; // another window may have deleted the group
  // The key remounts the form for a different request. Without it, going straight from editing one
  // group to another would keep the first group's draft, since `useState` reads its initial value
  // once. An equal request gives the same string and so keeps the draft.
  return <GroupForm key={JSON.stringify(request)} group={group} filed={request.mode === 'new' ? request : null} />;
}

/**
 * The request for a new group, which names either a popup or a tab to put in it; `save` tells the
 * two apart by the presence of `popup`.
 */
type Filed = Extract<DialogAbout['groupDialog'], { mode: 'new' }>;

function GroupForm({ group, filed }: { group?: TabGroup; filed: Filed | null }) {
  const dispatch = useDispatch();
  const change = useDock();
  // The group's values serve as starting points. If the group changes elsewhere while the form is
  // open, the draft stays as it is and wins on saving.
  const [title, setTitle] = useState(group?.title ?? '');
  const [icon, setIcon] = useState(group?.icon ?? DEFAULT_GROUP_ICON);
  const [color, setColor] = useState(group?.color ?? DEFAULT_GROUP_COLOR);
  const close = () => dispatch({ ui: { groupDialog: null } });
  const save = () => {
    const meta = { title, icon, color };
    // An existing group takes precedence; `filed` is null in that case. For a new group, `'popup'
    // in filed` also narrows the type, so that `tabId` and `saves` can be read in the other
    // branch.
    if (group) change((dock) => setGroupMeta(dock, group.id, meta));
    else if (filed)
      change((dock) =>
        'popup' in filed
          ? newGroupWithPage(dock, filed.popup, meta)
          : newGroupWithTab(dock, filed.tabId, meta, filed.saves),
      );
    close();
  };
  return (
    <Dialog
      title={group ? 'Edit group' : 'New group'}
      icon={<GroupIcon icon={icon} color={color} size={16} />}
      width={320}
      onClose={close}
      data-id="group-dialog"
    >
      <form
        className="form"
        onSubmit={(event) => {
          event.preventDefault();
          save();
        }}
        onKeyDown={(event) => {
          // Someone who has just picked a color with the mouse means the whole form.
          if (event.key !== 'Enter' || !(event.target as Element).matches('[aria-pressed=true]')) return;
          // Enter on a focused button would otherwise click it, choosing the same icon or color
          // again. `requestSubmit` fires the submit event, so `onSubmit` runs; plain `submit()`
          // would bypass it.
          event.preventDefault();
          event.currentTarget.requestSubmit();
        }}
      >
        <input
          data-first
          className="field"
          value={title}
          onChange={(event) => setTitle(event.target.value)}
          onFocus={(event) => title === group?.title && event.target.select()}
          placeholder="Group name"
          aria-label="Group name"
        />
        <fieldset className="choices">
          <legend>Icon</legend>
          {GROUP_ICON_KEYS.map((key) => (
            <button
              key={key}
              type="button"
              className="icon-button"
              aria-label={key}
              data-tip={key}
              aria-pressed={key === icon}
              onClick={() => setIcon(key)}
            >
              <GroupIcon icon={key} color={key === icon ? color : 'currentColor'} size={16} />
            </button>
          ))}
        </fieldset>
        <fieldset className="choices">
          <legend>Color</legend>
          {Object.entries(GROUP_COLORS).map(([value, name]) => (
            <button
              key={value}
              type="button"
              className="swatch"
              aria-label={name}
              data-tip={name}
              aria-pressed={value === color}
              style={{ background: value }}
              onClick={() => setColor(value)}
            />
          ))}
        </fieldset>
        <FormEnd onCancel={close}>
          <button type="submit" className="button primary">
            {group ? 'Save' : 'Create group'}
          </button>
        </FormEnd>
      </form>
    </Dialog>
  );
}
