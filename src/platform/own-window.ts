import type { WindowContract } from '../shared/own-window.ts';
import type { SmallWindowOptions, Window } from './window.ts';

/** An open window of `src/windows`, as seen from the main process. */
export type OwnWindow<Contract extends WindowContract> = {
  readonly window: Window;
  /** The window's answer; null if the user closes it. */
  readonly answer: Promise<Contract['answer'] | null>;
  on<Name extends keyof Contract['says'] & string>(
    name: Name,
    listener: (...details: Contract['says'][Name]) => void,
  ): void;
  say<Name extends keyof Contract['hears'] & string>(name: Name, ...details: Contract['hears'][Name]): void;
  close(answer?: Contract['answer']): void;
  /** Sets the height that its page needs. */
  fit(pixels: number, limits: { least: number; most: number }): void;
};

export type OpenOwnWindow = <Contract extends WindowContract>(
  name: Contract['name'],
  options: {
    title: string;
    width: number;
    height: number;
    resizable?: boolean;
    lasting?: boolean;
    mayClose?: SmallWindowOptions['mayClose'];
    parent?: Window | null | undefined;
    manner?: SmallWindowOptions['manner'];
    /** Closes the window when aborted, and keeps it from opening: then there is an error (see `unlessAborted`). */
    signal?: AbortSignal | undefined;
    given: Contract['given'];
  },
) => Promise<OwnWindow<Contract>>;
