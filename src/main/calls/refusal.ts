import type { RefusalCode } from '../../shared/calls/declared.ts';

/** A refused call. The caller gets both the code, to act on, and the text. */
export class Refusal extends Error {
  readonly code: RefusalCode;

  constructor(code: RefusalCode, text: string) {
    super(text);
    this.name = 'Refusal';
    this.code = code;
  }
}
