/** Editing in the chrome page's own text fields, whose menu the page draws itself. */
import type { CommandAnswer, Commands, Sent, ShellWindowContext } from '../shell/index.ts';

export const fieldCommands: Commands = { 'chrome-edit': edit };

/** Edits the focused field of the chrome page, never one in a visited page. */
async function edit(
  { win }: ShellWindowContext,
  { action, word }: Sent<'chrome-edit'>,
): Promise<CommandAnswer<'chrome-edit'>> {
  try {
    switch (action) {
      case 'cut':
      case 'copy':
      case 'paste':
      case 'undo':
      case 'redo':
        await win.contents.edit(action);
        return { ok: true };
      case 'select-all':
        await win.contents.edit('selectAll');
        return { ok: true };
      case 'replace-misspelling':
        if (typeof word !== 'string' || !word) return { ok: false };
        await win.contents.run(SELECT_WORD, { world: 1 });
        await win.contents.insertText(word);
        return { ok: true };
      default:
        return { ok: false };
    }
  } catch {
    return { ok: false };
  }
}

/** Selects the word around the caret, for a menu opened on a word that isn't selected. */
const SELECT_WORD = `(() => {
  const field = document.activeElement;
  if (!field || typeof field.selectionStart !== 'number' || field.selectionStart !== field.selectionEnd) return;
  const { value, selectionStart: caret } = field;
  const start = caret - /[\\p{L}\\p{M}'’]*$/u.exec(value.slice(0, caret))[0].length;
  const end = caret + /^[\\p{L}\\p{M}'’]*/u.exec(value.slice(caret))[0].length;
  field.setSelectionRange(start, end);
})()`;
