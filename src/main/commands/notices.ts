/** Notices that the chrome page draws for us, and the figures of the task manager. */
import type { Toast } from '../../shared/records.ts';
import type { ShellWindowContext } from '../shell/context.ts';
import { type Metrics, mergeMetrics } from '../shell/metrics.ts';
import { DOWNLOADS_TOAST_ID } from '../shell/toasts.ts';
import { type CommandBlock, fields } from './block.ts';

export const noticeCommands: CommandBlock = (context, command, args) => {
  const { shell, win, sendToPrimaryShell } = context;
  switch (command) {
    case 'show-browser-toast': {
      // Text from the page is cut to these lengths, and a value that is not a string becomes
      // empty. Without an id or a title no toast is sent, though the reply is null either way.
      const [id, title, meta] = [cut(fields(args).id, 80), cut(fields(args).title, 180), cut(fields(args).meta, 500)];
      const toast: Toast = { id, kind: 'info', title, ...(meta && { meta }), lifetime: 'auto' };
      if (id && title) sendToPrimaryShell('vantle:toast', toast);
      return null;
    }
    case 'toast-action': {
      const { id, actionId } = fields(args);
      // The download block comes later in `commandBlocks` and can only see this click if it is
      // passed on here.
      if (id === DOWNLOADS_TOAST_ID) return undefined; // its rows belong to the downloads
      shell.toastClicks.run(String(id ?? ''), String(actionId ?? ''), win);
      sendToPrimaryShell('vantle:toast-dismiss', { id: String(id ?? '') });
      return null;
    }
    case 'read-metrics':
      return readMetrics(context, fields(args).views);
    default:
      return undefined;
  }
};

/**
 * Gives one entry for each view asked about, in the same order. Only a view marked `live: true` is
 * looked up; a guest that is not found, or whose process id is 0 or cannot be read, gets null. If
 * the system's figures fail, the merge still runs with an empty list.
 */
async function readMetrics({ shell: { platform }, ownedGuest }: ShellWindowContext, views: unknown): Promise<Metrics> {
  const asked = (Array.isArray(views) ? views : []).map(fields);
  const known = await Promise.all(asked.map(async ({ tabId, webContentsId, live }) => {
    const guest = live === true ? ownedGuest(webContentsId, 'read-metrics') : null;
    return { tabId: String(tabId), live: live === true, pid: (await guest?.pid().catch(() => 0)) || null };
  }));
  return mergeMetrics(await platform.system.metrics().catch(() => []), known);
}

const cut = (value: unknown, length: number) => (typeof value === 'string' ? value.slice(0, length) : '');
