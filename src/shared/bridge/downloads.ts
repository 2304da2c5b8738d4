import type { DownloadRecord } from '../records.ts';
import { accountWindows, confirmed, type Refused, request, state } from './declared.ts';

/** All downloads share one toast. */
export const DOWNLOADS_TOAST_ID = 'downloads';

export type DownloadAction = 'open' | 'showInFolder' | 'openFolder' | 'cancel' | 'clear' | 'dismiss';

export const downloadsBridge = {
  commands: {
    'list-downloads': request<() => DownloadRecord[]>({ from: accountWindows, refused: [] }),
    'download-action': confirmed<(act: { action: DownloadAction; id?: string }) => Refused | null>(
      {
        title: 'Open download',
        message: 'Open this downloaded file?',
        detail: 'The file opens in whichever application your system associates with it.',
        button: 'Open',
        declined: null,
      },
      { from: accountWindows },
    ),
  },
  events: { 'vantle:downloads': state<[newestFirst: DownloadRecord[]]>('list') },
};
