/** Pages that want to go back to where only we know their tab has been. The window treats that like its own "Back". */
import { STEP_BEYOND } from '../../shared/page-questions.ts';
import type { PageChannels } from './channels.ts';
import type { Page } from './page.ts';

export function serveEarlierPages(channels: PageChannels): void {
  channels.listen(STEP_BEYOND, { pages: 'all' }, ({ contents, frame }, by, length) => {
    if (frame.top && (by === 1 || by === -1)) (contents as Page).stepBeyond(by, Number(length));
  });
}
