/** Notices that the chrome page draws for us, and the figures of the task manager. */
import type { Metrics, Toast } from '../../shared/records.ts';
import type { ShellWindowContext } from '../shell/context.ts';
import { mergeMetrics } from '../metrics/metrics.ts';
import { DOWNLOADS_TOAST_ID } from './toasts.ts';
import { commandBlock, fields } from '../shell/block.ts';

export const noticeCommands = commandBlock({
  'show-browser-toast': ({ sendToPrimaryShell }, sent) => {
    const [id, title, meta] = [cut(sent.id, 80), cut(sent.title, 180), cut(sent.meta, 500)];
    const toast: Toast = { id, kind: 'info', title, ...(meta && { meta }), lifetime: 'auto' };
    if (id && title) sendToPrimaryShell('vantle:toast', toast);
    return null;
  },
  'toast-action': ({ shell, win, sendToPrimaryShell }, { id, actionId }) => {
    if (id === DOWNLOADS_TOAST_ID) return undefined; // its rows belong to the downloads
    shell.toastClicks.run(String(id ?? ''), String(actionId ?? ''), win);
    sendToPrimaryShell('vantle:toast-dismiss', { id: String(id ?? '') });
    return null;
  },
  'read-metrics': (context, { views }) => readMetrics(context, views),
});

async function readMetrics({ shell: { platform }, ownedGuest }: ShellWindowContext, views: unknown): Promise<Metrics> {
  const asked = (Array.isArray(views) ? views : []).map(fields);
  const known = await Promise.all(
    asked.map(async ({ tabId, webContentsId, live }) => {
      const guest = live === true ? ownedGuest(webContentsId, 'read-metrics') : null;
      return { tabId: String(tabId), live: live === true, pid: (await guest?.pid().catch(() => 0)) || null };
    }),
  );
  return mergeMetrics(await platform.system.metrics().catch(() => []), known);
}

const cut = (value: unknown, length: number) => (typeof value === 'string' ? value.slice(0, length) : '');
