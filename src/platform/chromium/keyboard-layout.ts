/** Which letter is on which key. Chromium 156 tells embedded pages nothing about the keyboard, so the window's own page is asked. */
import { KEYBOARD_LAYOUT } from '../../shared/page-questions.ts';
import type { PageChannels } from './channels.ts';

const READ = 'navigator.keyboard.getLayoutMap().then((layout) => [...layout])';

export function serveKeyboardLayout(channels: PageChannels): void {
  channels.handle(KEYBOARD_LAYOUT, { pages: 'all' }, ({ contents }) => contents.window?.contents.run(READ) ?? []);
}
