/** Notices that the chrome page draws for us. */
import type { Toast } from '../../shared/records.ts';
import type { Commands } from '../shell/index.ts';
import { demoToast, toastClicks } from './toasts.ts';

export const noticeCommands: Commands = {
  'show-browser-toast': ({ send }, sent) => {
    const [id, title, meta] = [cut(sent.id, 80), cut(sent.title, 180), cut(sent.meta, 500)];
    const toast: Toast = { id, kind: 'info', title, ...(meta && { meta }), lifetime: 'auto' };
    if (id && title) send('vantle:toast', toast);
    return null;
  },
  'toast-action': async (context, sent) => {
    const [id, actionId] = [String(sent.id ?? ''), String(sent.actionId ?? '')];
    const clicks = toastClicks.of(context.shell);
    const owner = clicks.ownerOf(id);
    if (owner) await owner(context, actionId);
    else {
      clicks.run(id, actionId, context.win);
      context.send('vantle:toast-dismiss', { id });
    }
    return null;
  },
  'demo-toast': ({ send }, { kind }) => {
    send('vantle:toast', demoToast(kind));
    return null;
  },
};

const cut = (value: unknown, length: number) => (typeof value === 'string' ? value.slice(0, length) : '');
