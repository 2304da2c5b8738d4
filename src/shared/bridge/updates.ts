import type { UpdateStatus } from '../records.ts';
import { confirmed, everyWindow, unanswered, type Refused, request, state } from './declared.ts';

export const updatesBridge = {
  commands: {
    'check-for-updates': request<() => Refused | null>({
      from: everyWindow,
      absent: { ok: false, reason: 'unavailable' },
    }),
    // Both are asked for on the routes of the same names.
    'get-update-status': unanswered(everyWindow),
    'install-update': unanswered(everyWindow),
  },
  routes: {
    'get-update-status': request<() => UpdateStatus | null>({ from: everyWindow, absent: null }),
    'install-update': confirmed<() => UpdateStatus | null>(
      {
        title: 'Restart to update',
        message: 'Restart quibnet now to finish updating?',
        detail: 'The browser closes and reopens. Anything you have not saved in an open page is lost.',
        button: 'Restart',
        declined: null,
      },
      { from: everyWindow, absent: null },
    ),
  },
  events: { 'update-status': state<[status: UpdateStatus]>('record') },
};
