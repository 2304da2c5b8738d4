/** The frame's settings and view, the chrome page's own text fields, and the token for its own requests to the service. */
import type { CommandAnswer } from '../../shared/bridge/vantle-commands.ts';
import { defaultConfig } from '../../shared/chrome-config.ts';
import type { ChromeConfig } from '../../shared/records.ts';
import { readAuthToken } from '../accounts/auth-cookies.ts';
import { writeJsonAtomic } from '../base/files.ts';
import { changeConfig, configForShell, configPath, type ConfigPatch, loadConfig } from './chrome-config.ts';
import type { Shell, ShellWindowContext } from '../shell/context.ts';
import { saveLayoutSoon } from '../shell/layouts.ts';
import { sanitizeTabIds, sanitizeWindowViewState } from '../shell/window-state.ts';
import { commandBlock, type Sent } from '../shell/block.ts';

export const configurationCommands = commandBlock({
  'set-chrome-config': (context, change) => {
    const before = configForShell(context);
    const next = changeConfig(context, onlySettings(change));
    if (next.adblock !== before.adblock) applyAdblockChoice(context.shell, next.adblock);
    return next;
  },
  'toggle-chrome-config': (context, { field }) => {
    changeConfig(context, toggled(configForShell(context), field));
    return null;
  },
  'set-window-view-state': setView,
  'quib-token': quibToken,
  'chrome-edit': edit,
  'spell-add-word': addWord,
});

/** Whatever else the page sends does not end up in the file. */
const onlySettings = (patch: Record<string, unknown>): ConfigPatch =>
  Object.fromEntries(Object.entries(patch).filter(([key]) => Object.hasOwn(defaultConfig, key)));

function toggled({ side, mode, autohide }: ChromeConfig, field: unknown): ConfigPatch {
  switch (field) {
    case 'side':
      return { side: side === 'left' ? 'right' : 'left' };
    case 'mode':
      return { mode: mode === 'min' ? 'full' : 'min' };
    case 'autohide':
      return { autohide: !autohide };
    default:
      return {};
  }
}

/** One choice for the whole process, whichever window it was made in. The default identity's file holds it. */
function applyAdblockChoice(shell: Shell, on: boolean): void {
  if (shell.env.QUIB_ADBLOCK === '0') return;
  shell.eachPart((part) => part.adblockChosen?.(on));
  const config = loadConfig(shell);
  if (config.adblock === on) return;
  try {
    writeJsonAtomic(configPath(shell), { ...config, adblock: on });
  } catch {
    /* the choice holds until the browser closes */
  }
}

function setView(
  context: ShellWindowContext,
  view: Sent<'set-window-view-state'>,
): CommandAnswer<'set-window-view-state'> {
  context.view = sanitizeWindowViewState(view);
  if (Array.isArray(view.visibleTabIds)) context.visibleTabIds = sanitizeTabIds(view.visibleTabIds);
  saveLayoutSoon(context);
  return { ok: true };
}

async function quibToken({ shell, isPrivate, contentSession }: ShellWindowContext): Promise<string | null> {
  if (isPrivate) return null;
  if (shell.development && shell.env.QUIB_TEST_AUTH_TOKEN) return shell.env.QUIB_TEST_AUTH_TOKEN;
  return (await readAuthToken(contentSession.cookies, shell.settings).catch(() => '')) || null;
}

/** Works on the focused field of the chrome page, never on a visited page. */
async function edit(
  { win }: ShellWindowContext,
  { action, word }: Sent<'chrome-edit'>,
): Promise<CommandAnswer<'chrome-edit'>> {
  try {
    switch (action) {
      case 'cut':
      case 'copy':
      case 'paste':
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

/** The menu was opened on a word without selecting it. */
const SELECT_WORD = `(() => {
  const field = document.activeElement;
  if (!field || typeof field.selectionStart !== 'number' || field.selectionStart !== field.selectionEnd) return;
  const { value, selectionStart: caret } = field;
  const start = caret - /[\\p{L}\\p{M}'’]*$/u.exec(value.slice(0, caret))[0].length;
  const end = caret + /^[\\p{L}\\p{M}'’]*/u.exec(value.slice(caret))[0].length;
  field.setSelectionRange(start, end);
})()`;

function addWord({ shell }: ShellWindowContext, { word }: Sent<'spell-add-word'>): CommandAnswer<'spell-add-word'> {
  try {
    return { ok: typeof word === 'string' && word !== '' && shell.platform.sessions.default.addWordToDictionary(word) };
  } catch {
    return { ok: false };
  }
}
