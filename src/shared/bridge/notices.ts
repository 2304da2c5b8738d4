/** Notices that the chrome page draws. */
import type { Toast } from '../records.ts';
import { event, everyWindow, request } from './declared.ts';

export const noticesBridge = {
  commands: {
    'toast-action': request<(button: { id: string; actionId: string }) => null>({ from: everyWindow }),
    'show-browser-toast': request<(toast: { id: string; title: string; meta?: string }) => null>({ from: everyWindow }),
    'demo-toast': request<(toast: { kind: string }) => null>({ from: everyWindow }),
  },
  events: {
    'vantle:toast': event<[toast: Toast]>('record'),
    'vantle:toast-patch': event<[change: { id: string; patch: Partial<Toast> }]>('record'),
    'vantle:toast-dismiss': event<[toast: { id: string }]>('record'),
    'vantle:push': event<[message: { uri?: string }]>('record'),
  },
};
