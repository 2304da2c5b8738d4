/**
 * Our own windows that hold more than a question. Each has a folder in `src/windows`, named like the window, with `page.html`,
 * `page.css`, `page.ts`, and a `contract.ts` that says what the window and the main process tell each other. All of that is sent as
 * JSON.
 */
export type WindowContract = {
  /** The folder. */
  name: string;
  /** The data that the window is opened with. */
  given: unknown;
  /** Messages from its page to the main process. */
  says: Record<string, unknown[]>;
  /** Messages to the window while it is open. */
  hears: Record<string, unknown[]>;
  /** The final result, unless the user just closes it. */
  answer: unknown;
};

/** The default export of `page.ts`, which also imports `page.css`. Called once the markup is in place. */
export type WindowScript<Contract extends WindowContract> = (window: {
  given: Contract['given'];
  say<Name extends keyof Contract['says'] & string>(name: Name, ...details: Contract['says'][Name]): void;
  on<Name extends keyof Contract['hears'] & string>(
    name: Name,
    listener: (...details: Contract['hears'][Name]) => void,
  ): void;
  /** Without an answer, the user declined to give one. */
  close(answer?: Contract['answer']): void;
}) => void;
