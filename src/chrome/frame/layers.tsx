import { host } from '#host';
import { Suspense, useEffect, useState } from 'react';
import { GuestPrompts } from '../dialogs/guest-prompts.tsx';
import { later, loadWhenIdle } from '../ui/later.tsx';
import { watchModality } from '../ui/overlay/focus.ts';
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

const BrowserDataOnboarding = later(async () => (await import('../dialogs/import-sources.tsx')).BrowserDataOnboarding);

/** What opens over the sidebar and the pages. Each part draws nothing until the store opens it. */
export function FrameLayers() {
  const [isIdle, setIdle] = useState(false);
  useEffect(loadWhenIdle, []);
  useEffect(watchModality, []);
  useEffect(() => {
    const idle = requestIdleCallback(() => {
      setIdle(true);
      void loadSiteNames();
    });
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
      {isIdle ? (
        <Suspense>
          <BrowserDataOnboarding />
        </Suspense>
      ) : null}
      <TooltipHost />
    </>
  );
}
