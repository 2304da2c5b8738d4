import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ChromeTab, DockApp, SessionPayload } from '../../src/shared/records.ts';
import type { App } from './app.ts';
import type { Page } from './page.ts';

export const asleep = (tab: Partial<ChromeTab> & { id: string; url: string }): ChromeTab => ({
  app: null,
  group: null,
  title: '',
  loading: false,
  canGoBack: false,
  canGoForward: false,
  hibernated: true,
  crashed: false,
  ...tab,
});

/** Starts with these tabs, as after a restart: the first is shown, the others are asleep. */
export async function startWith(
  app: App,
  tabs: (Partial<ChromeTab> & { url: string })[],
  more: Partial<SessionPayload> = {},
): Promise<Page> {
  const session: SessionPayload = {
    tabs: tabs.map((tab, index) => asleep({ id: `t${index + 1}`, ...tab })),
    apps: [],
    groups: [],
    activeTabId: 't1',
    activeAppId: null,
    split: null,
    ...more,
  };
  mkdirSync(app.userData, { recursive: true });
  writeFileSync(join(app.userData, 'chrome-session.json'), JSON.stringify(session));
  await app.start();
  const frame = await app.window();
  await frame.until("document.querySelector('.guest-frame')");
  return frame;
}

/** The app at "/app" on the first test site, with its own tab. */
export const testApp = (tabId: string): DockApp => ({
  id: 'a1',
  type: 'pwa',
  title: 'Test app',
  startUrl: 'https://alpha.test/app',
  scope: 'https://alpha.test/app',
  order: 0,
  pinned: true,
  selectedTabId: tabId,
});
