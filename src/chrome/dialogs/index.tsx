/**
 * Every dialog by its name. One that needs to know nothing opens with `ui: { dialog: name }`; one that is about something is named
 * in `DialogAbout` and opens with `ui: { name: something }`.
 */
import type { ComponentType } from 'react';
import type { DialogAbout } from '../state/types.ts';
import { later } from '../ui/later.tsx';

/** `Content` is rendered while the dialog is open. */
export type DialogRecord = { Content: ComponentType };

/** Later dialogs in this list appear over earlier ones. */
export const DIALOGS: Record<keyof DialogAbout, DialogRecord> & Record<string, DialogRecord> = {
  settings: { Content: later(async () => (await import('./page-dialogs.tsx')).Settings) },
  billing: { Content: later(async () => (await import('./page-dialogs.tsx')).Billing) },
  appStore: { Content: later(async () => (await import('./page-dialogs.tsx')).AppStore) },
  appDialog: { Content: later(async () => (await import('./app-dialog.tsx')).AppDialog) },
  groupDialog: { Content: later(async () => (await import('./group-dialog.tsx')).GroupDialog) },
  favoritePicker: { Content: later(async () => (await import('./favorite-picker.tsx')).FavoriteGroupPicker) },
  sitePerms: { Content: later(async () => (await import('./site-permissions.tsx')).SitePermissions) },
  clearData: { Content: later(async () => (await import('./clear-data-dialog.tsx')).ClearDataDialog) },
  toolServers: { Content: later(async () => (await import('./tool-servers.tsx')).ToolServers) },
  feedback: { Content: later(async () => (await import('./feedback-form.tsx')).FeedbackForm) },
  media: { Content: later(async () => (await import('./media-picker.tsx')).MediaPicker) },
  threatFeedback: { Content: later(async () => (await import('./threat-report.tsx')).ThreatReport) },
  protection: { Content: later(async () => (await import('./protection.tsx')).Protection) },
  extensions: { Content: later(async () => (await import('./extensions.tsx')).Extensions) },
  bookmarkImportReview: {
    Content: later(async () => (await import('./import-review.tsx')).BookmarkImportDialog),
  },
  reader: { Content: later(async () => (await import('../reader/reader.tsx')).Reader) },
  groupTabChatDialog: { Content: later(async () => (await import('./ask-about-tabs.tsx')).AskAboutTabs) },
  groupChatDialog: { Content: later(async () => (await import('./group-chat.tsx')).GroupChat) },
  chatShareDialog: { Content: later(async () => (await import('./share-page.tsx')).SharePage) },
  newChat: { Content: later(async () => (await import('./chat-dialogs.tsx')).NewChat) },
  chatRemove: { Content: later(async () => (await import('./remove-chat.tsx')).RemoveChat) },
  chatSettings: { Content: later(async () => (await import('./chat-dialogs.tsx')).ChatSettings) },
};
