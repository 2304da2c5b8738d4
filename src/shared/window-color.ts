/** What a shell window looks like before its page is drawn: `--bg` of the frame. */
export const WINDOW_COLOR = { light: '#f2f2f4', dark: '#08070a' };
