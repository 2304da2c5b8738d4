/** A program that thinks it has its own screen and keyboard. */
export type Terminal = {
  name: 'terminal';
  given: null;
  says: {
    /** The window's page is ready to show output. Sent again after a reload. */
    ready: [size: TerminalSize];
    resize: [size: TerminalSize];
    input: [text: string];
    /** Mouse reports in the format that older programs expect: one character per byte. */
    bytes: [text: string];
    /** How many more characters of output are now on the screen. */
    shown: [characters: number];
    open: [url: string];
  };
  hears: { data: [text: string]; exit: [code: number] };
  answer: never;
};

export type TerminalSize = { columns: number; rows: number };
