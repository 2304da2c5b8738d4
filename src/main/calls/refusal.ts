import type { RefusalCode } from '../../shared/calls/declared.ts';

/** A call that must not be. The caller gets both: the code to go by, and the text. */
export class Refusal extends Error {
  readonly code: RefusalCode;

  constructor(code: RefusalCode, text: string) {
    super(text);
    this.name = 'Refusal';
    this.code = code;
  }
}
