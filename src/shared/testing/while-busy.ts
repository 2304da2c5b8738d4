/** What a quiet machine does within `ms` may take several times as long where other tests have the processors. */
export const whileBusy = (ms: number): number => ms * 5;
