/** A program that thinks it has its own screen and keyboard. */
export type Terminal = {
  name: 'terminal';
  given: null;
  says: {
    /** The window's page can show output from now on. Said again when the page was loaded anew. */
    ready: [size: TerminalSize];
    resize: [size: TerminalSize];
    input: [text: string];
    /** Reports of the mouse in the form that older programs expect: a character for each byte. */
    bytes: [text: string];
    /** So many characters of the output are on the screen. */
    shown: [characters: number];
    open: [url: string];
  };
  hears: { data: [text: string]; exit: [code: number] };
  answer: never;
};

export type TerminalSize = { columns: number; rows: number };
