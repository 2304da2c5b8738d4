import { createGuestView } from '../content/guest-element.ts';
import type { CreateGuestView } from '../content/guest-view.ts';
import { AppDialog } from '../dialogs/app-dialog.tsx';
import { ClearDataDialog } from '../dialogs/clear-data-dialog.tsx';
import { FavoriteGroupPicker } from '../dialogs/favorite-picker.tsx';
import { GuestPrompts } from '../dialogs/guest-prompts.tsx';
import { GroupDialog } from '../dialogs/group-dialog.tsx';
import { ServicePages } from '../dialogs/page-dialogs.tsx';
import { SitePermissions } from '../dialogs/site-permissions.tsx';
import { Panels } from '../panels/panels.tsx';
import { TooltipHost } from '../ui/overlay/index.ts';
import { FindBar } from './find-bar.tsx';
import { ContextMenuHost } from './menus/context-menu.tsx';
import { QuibMenu } from './menus/main-menu.tsx';
import { NotYet } from './not-yet.tsx';
import { CmdK } from './palette/palette.tsx';
import { ToastLayer } from './toasts.tsx';

/** What opens over the sidebar and the pages. Each draws nothing until the store opens it. */
export function FrameLayers({ createGuest = createGuestView }: { createGuest?: CreateGuestView }) {
  return (
    <>
      <QuibMenu />
      <Panels />
      <NotYet />
      <CmdK />
      <FindBar />
      <ContextMenuHost />
      <ToastLayer />
      <ServicePages createGuest={createGuest} />
      <AppDialog />
      <GroupDialog />
      <FavoriteGroupPicker />
      <SitePermissions />
      <ClearDataDialog />
      <GuestPrompts />
      <TooltipHost />
    </>
  );
}
