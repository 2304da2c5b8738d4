/** A program that believes to have a screen and a keyboard of its own. */
export type Terminal = {
  name: 'terminal';
  given: null;
  says: {
    /** Its page can show something from now on; said again when it was loaded anew. */
    ready: [size: TerminalSize];
    resize: [size: TerminalSize];
    input: [text: string];
    /** What older programs take for a mouse: a character for each byte. */
    bytes: [text: string];
    /** So many characters of the output are on the screen. */
    shown: [characters: number];
    open: [url: string];
  };
  hears: { data: [text: string]; exit: [code: number] };
  answer: never;
};

export type TerminalSize = { columns: number; rows: number };
