/** Which pages of this window are in a call. The main process says so. */
import type { GuestView } from './guest-view.ts';

let calls: readonly number[] = [];

export function setCalls(ids: readonly number[]): void {
  calls = ids;
}

let elsewhere: readonly string[] = [];

export function setCallsElsewhere(urls: readonly string[]): void {
  elsewhere = urls;
}

/** Whether another window has a call at this address. A second page could join it again, and many sites then end the first one. */
export const isCallElsewhere = (url: string): boolean => elsewhere.includes(url);

export const isInCall = ({ id }: GuestView): boolean => calls.includes(id);
