/** Turns what our script in the pages tells into the pages' events. */
import type { GuestReports, ReportedMenu } from '../../shared/guest-reports.ts';
import type { ContextMenu } from '../contents.ts';
import type { PageChannels } from './channels.ts';
import type { FrameRecord } from './frames.ts';
import type { Page } from './page.ts';
import type { EngineWindow, EngineWindows } from './windows.ts';

export function hearReports(channels: PageChannels, windows: EngineWindows): void {
  const hear = <Name extends keyof GuestReports>(
    name: Name,
    listener: (page: Page, frame: FrameRecord, ...details: GuestReports[Name]) => void,
  ) =>
    channels.listen(name, 'any', ({ contents, frame }, ...details) =>
      listener(contents as Page, frame as FrameRecord, ...(details as GuestReports[Name])),
    );

  hear('quib:title', (page, frame, title) => frame.top && page.told('title', title));
  hear('quib:favicons', (page, frame, icons) => frame.top && page.told('favicons', icons));
  hear('quib:fullscreen', (page, frame, on) => frame.top && page.told('fullscreen', on));
  hear('quib:printing', (page, frame, on) => frame.top && page.told('printing', on));
  hear('quib:requests-done', (page) => void page.session.cookies.look());
  hear('quib:refused', (page, frame) => page.logins.frameRefused(frame));
  hear('quib:focus', (page, frame, focused) => {
    page.setFocused(frame.id, focused);
    windows.focusMoved(page);
  });
  hear('quib:shortcut', (page, _frame, command) =>
    (page.window as EngineWindow | null)?.emit('app-command', command, page),
  );
  hear('quib:typed', (page, _frame, typed) => (page.window as EngineWindow | null)?.emit('typed', typed));
  hear('quib:input', (page, _frame, type, details) => page.told('input', { type, ...details }));
  hear('quib:outside', (page, _frame, url) => page.told('outside', url));
  hear('quib:context-menu', async (page, frame, menu) => page.told('context-menu', await complete(page, frame, menu)));
}

async function complete(page: Page, frame: FrameRecord, menu: ReportedMenu): Promise<ContextMenu> {
  const { canCopy, onScreen, ...rest } = menu;
  const origin = onScreen ? await page.screenOrigin().catch(() => ({ x: 0, y: 0 })) : { x: 0, y: 0 };
  return {
    ...rest,
    x: menu.x - origin.x,
    y: menu.y - origin.y,
    pageURL: page.url,
    frameURL: frame.top ? '' : frame.url,
    editFlags: { canCut: menu.editable && canCopy, canCopy, canPaste: menu.editable },
    // The engine tells nobody about its spelling marks.
    misspelledWord: '',
    dictionarySuggestions: [],
  };
}
