/** Which pages of this window are in a call. The main process says so. */
import type { GuestView } from './guest-view.ts';

let calls: readonly number[] = [];

export function setCalls(ids: readonly number[]): void {
  calls = ids;
}

export const isInCall = ({ id }: GuestView): boolean => calls.includes(id);
