/** Starts the frame in a phone's app, as soon as the app has put its native object into the page. */
import './settings.ts';
import { createRoot } from 'react-dom/client';
import type { Native } from '../host/phone/native.ts';
import { originMigrationDone } from '../host/phone/old-address.ts';
import { installVantleShim } from '../host/phone/shim.ts';
import { reportChatActionResult, updateChatConversationMetadata } from '../state/chat.ts';
import { PhoneApp, signalRendered } from './app.tsx';
import { installGhostClickGuard } from './ghost-clicks.ts';
import '../fonts.css';
import '../theme.css';

const LOOK_MS = 16;
/**
 * How long to wait for data stored under an older address, which must be there before anything is read. An app that has none need not say
 * so.
 */
const MIGRATION_WAIT_MS = 300;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function boot(): Promise<void> {
  const page = globalThis as { browser?: unknown };
  while (!page.browser) await pause(LOOK_MS);
  const native = page.browser as Native;
  installVantleShim(native, globalThis, {
    conversations: updateChatConversationMetadata,
    actionResult: reportChatActionResult,
  });
  installGhostClickGuard();
  const end = performance.now() + MIGRATION_WAIT_MS;
  while (native.onOriginMigration && !originMigrationDone(localStorage) && performance.now() < end)
    await pause(LOOK_MS);
  const root = document.getElementById('root')!;
  createRoot(root).render(<PhoneApp />);
  signalRendered(root, () => native.sidebarRendered?.());
}

void boot();
