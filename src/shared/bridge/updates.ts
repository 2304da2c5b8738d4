/*
 * Update status reaches a window in two ways: as the answer to a route, or through the
 * 'update-status' event. Two names are declared both as unanswered commands and as routes, and
 * only the routes carry a status. Installing needs the user's confirmation, and null is the answer
 * declared for declining.
 */
import type { UpdateStatus } from '../records.ts';
import { confirmed, everyWindow, request, state, unanswered } from './declared.ts';

export const updatesBridge = {
  commands: {
    /** Every outcome is shown in a dialog. */
    'check-for-updates': request<() => { ok: true }>({ from: everyWindow }),
    // Both are requested through the routes of the same names.
    'get-update-status': unanswered(everyWindow),
    'install-update': unanswered(everyWindow),
  },
  routes: {
    'get-update-status': request<() => UpdateStatus | null>({ from: everyWindow }),
    'install-update': confirmed<() => UpdateStatus | null>(
      {
        title: 'Restart to update',
        message: 'Restart quibnet now to finish updating?',
        detail: 'The browser closes and reopens. Anything you have not saved in an open page is lost.',
        button: 'Restart',
        declined: null,
      },
      { from: everyWindow },
    ),
  },
  events: { 'update-status': state<[status: UpdateStatus]>('record') },
};
