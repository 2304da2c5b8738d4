/*
 * Mounts the layers above the sidebar and pages once, and starts the helpers they share: idle
 * loading, tracking of the input modality and the handling of second presses. The effects have
 * empty dependency lists, so they start on mount and do not restart on later renders.
 */
import { host } from '#host';
import { useEffect } from 'react';
import { GuestPrompts } from '../dialogs/guest-prompts.tsx';
import { loadWhenIdle } from '../ui/later.tsx';
import { watchModality } from '../ui/overlay/focus.ts';
import { catchSecondPresses } from '../ui/overlay/second-press.ts';
import { loadSiteNames } from '../ui/site-names.ts';
import { TooltipHost } from '../ui/overlay/index.ts';
import { BillingBar } from './billing-alert.tsx';
import { ChatKeeper } from './chat-keeper.tsx';
import { Dialogs } from './dialogs.tsx';
import { FindBar } from './find-bar.tsx';
import { ContextMenuHost } from './menus/context-menu.tsx';
import { QuibMenu } from './menus/main-menu.tsx';
import { CmdK } from './palette/palette.tsx';
import { Panels } from './panel.tsx';
import { ToastLayer } from './toasts.tsx';

/** What opens over the sidebar and the pages. Each part renders nothing until the store opens it. */
export function FrameLayers() {
  useEffect(loadWhenIdle, []);
  useEffect(watchModality, []);
  useEffect(catchSecondPresses, []);
  useEffect(() => {
    // Site names can wait until the browser is idle; unmounting before that cancels the request.
    const idle = requestIdleCallback(() => void loadSiteNames());
    return () => cancelIdleCallback(idle);
  }, []);
  return (
    <>
      {host.desktop ? <QuibMenu /> : null}
      <Panels />
      <ChatKeeper />
      <BillingBar />
      <CmdK />
      <FindBar />
      <ContextMenuHost />
      <ToastLayer />
      <Dialogs />
      <GuestPrompts />
      <TooltipHost />
    </>
  );
}
