/** Questions to the user in small windows of their own, which no page can draw, script or cover. */
import type { Dialogs } from '../desktop.ts';
import { unlessAborted } from '../errors.ts';
import type { SmallWindow, SmallWindowOptions, Window } from '../window.ts';
import { EDGE } from './own-windows.ts';
import { questionPage } from './pages/question.ts';

type OpenSmall = (options: SmallWindowOptions) => Promise<SmallWindow>;
/** The file choosers need more than a simple dialog: see `file-chooser.ts`. */
type Questions = Omit<Dialogs, 'openFile' | 'saveFile'>;
type Answer = { index: number; texts: string[] } | null;
type Question = {
  title: string;
  parent: Window | null | undefined;
  manner?: SmallWindowOptions['manner'] | undefined;
  awaitedBy?: SmallWindowOptions['awaitedBy'];
  signal?: AbortSignal | undefined;
  text: string;
  buttons: string;
  width: number;
  height: number;
};

const NAME = 'Quib Vantle';
/** Who hears the window instead of seeing it begins at an answer, and must know to what. Some screen readers say only what has the focus. */
const DESCRIBED = 'aria-describedby="asks more"';
const WIDTH = 460;

export function createDialogs(openSmall: OpenSmall, report: (title: string, message: string) => void): Questions {
  const ask = async ({
    title,
    parent,
    manner,
    awaitedBy,
    signal,
    text,
    buttons,
    width,
    height,
  }: Question): Promise<Answer> => {
    const opening = openSmall({
      title,
      width,
      height,
      parent: parent && !parent.destroyed ? parent : null,
      ...(manner && { manner }),
      awaitedBy,
      signal,
      style: STYLE,
      body: `<div class="question" role="alertdialog" aria-label="${escape(title)}" ${DESCRIBED}>
        <div class="text">${text}</div><div class="answers">${buttons}</div></div>`,
      script: `(${questionPage})(send);`,
    });
    const window = await unlessAborted(opening, signal);
    if (!window) return null;
    return new Promise((resolve) => {
      window.on('closed', () => resolve(null));
      window.onMessage((channel, value, ...texts) => {
        if (channel === 'height') window.setBounds({ height: Math.min(Number(value) + EDGE, 640) });
        if (channel !== 'answer') return;
        resolve({ index: Number(value), texts: texts.map(String) });
        window.close();
      });
    });
  };

  const dialogs: Questions = {
    async messageBox({
      type = 'none',
      title = NAME,
      message,
      detail = '',
      buttons = ['OK'],
      defaultId = 0,
      cancelId,
      parent,
      manner,
      signal,
    }) {
      const cancel = cancelId ?? harmless(buttons);
      const many = buttons.length > 3 || buttons.join('').length > 36;
      const draw = (index: number) =>
        button(buttons[index]!, index, {
          initial: index === defaultId,
          harmless: index === cancel,
          primary: !many && index === defaultId && (index !== cancel || buttons.length === 1),
        });
      const others = [...buttons.keys()]
        .filter((index) => index !== cancel)
        .map(draw)
        .join('');
      const answer = await ask({
        title,
        parent,
        manner,
        signal,
        width: WIDTH,
        height: estimate(message, detail, many ? buttons.length : 1),
        text: `${ICONS[type]}<div><h2 id="asks">${escape(message)}</h2>${detail && `<p id="more">${escape(detail)}</p>`}</div>`,
        // "Cancel" is first in the row, and alone below a list.
        buttons: many
          ? `<div class="column">${others}</div><div class="row">${draw(cancel)}</div>`
          : `<div class="row">${draw(cancel)}${others}</div>`,
      });
      return answer && answer.index in buttons ? answer.index : cancel;
    },

    async prompt({ title, message, secret = false, button: label = 'OK', parent }) {
      const answer = await ask({
        title,
        parent,
        width: WIDTH,
        height: estimate(message, '', 1) + 44,
        text: `<label><span>${escape(message)}</span><input data-initial autocomplete="off" spellcheck="false" type="${secret ? 'password' : 'text'}"></label>`,
        buttons: `<div class="row">${button('Cancel', 0, { harmless: true })}${button(label, 1, { primary: true, enter: true })}</div>`,
      });
      return answer?.index === 1 ? (answer.texts[0] ?? '') : null;
    },

    async login({ message, detail, again, parent, awaitedBy, signal }) {
      const field = (label: string, more: string) =>
        `<label>${label}<input ${more} autocomplete="off" spellcheck="false"></label>`;
      const answer = await ask({
        title: 'Sign in',
        parent,
        manner: 'beside', // the password may be in another tab
        awaitedBy,
        signal,
        width: WIDTH,
        height: estimate(message, detail, 1) + (again ? 24 : 0) + 122,
        text: `<div><h2 id="asks">${escape(message)}</h2>${detail && `<p id="more">${escape(detail)}</p>`}${again ? '<p class="wrong" role="alert">Wrong username or password.</p>' : ''}
          ${field('Username', `data-initial ${DESCRIBED}`)}${field('Password', 'type="password"')}</div>`,
        buttons: `<div class="row">${button('Cancel', 0, { harmless: true })}${button('Sign in', 1, { primary: true, enter: true })}</div>`,
      });
      return answer?.index === 1 ? { name: answer.texts[0] ?? '', secret: answer.texts[1] ?? '' } : null;
    },

    async errorBox(title, message) {
      report(title, message);
      await dialogs.messageBox({ type: 'error', title, message }).catch(() => {}); // said already
    },
  };
  return dialogs;
}

const harmless = (buttons: string[]) => {
  const cancel = buttons.findIndex((label) => /^(cancel|no|not now|later|close)$/i.test(label));
  return cancel >= 0 ? cancel : buttons.length === 1 ? 0 : buttons.length - 1;
};

function button(
  label: string,
  index: number,
  marks: { initial?: boolean; primary?: boolean; harmless?: boolean; enter?: boolean },
): string {
  const data = (['initial', 'harmless', 'enter'] as const)
    .filter((mark) => marks[mark])
    .map((mark) => ` data-${mark}`)
    .join('');
  return `<button type="button" class="button${marks.primary ? ' primary' : ''}" data-answer="${index}"${data}${marks.initial ? ` ${DESCRIBED}` : ''}>${escape(label)}</button>`;
}

export const escape = (text: string): string => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);

/** Close enough that the window hardly changes when the page reports its real height. */
function estimate(message: string, detail: string, rows: number): number {
  const lines = (text: string, perLine: number) =>
    text ? text.split('\n').reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / perLine)), 0) : 0;
  return Math.min(
    640,
    38 + 8 + lines(message, 48) * 20 + (detail ? 6 + lines(detail, 52) * 18 : 0) + 22 + rows * 38 + 20 + EDGE,
  );
}

const icon = (paths: string, color = 'var(--dim)') =>
  `<svg viewBox="0 0 24 24" style="color:${color}" aria-hidden="true">${paths}</svg>`;
const ICONS = {
  none: '',
  info: icon('<circle cx="12" cy="12" r="9"/><path d="M12 11v5.5M12 7.5v.1"/>'),
  question: icon(
    '<circle cx="12" cy="12" r="9"/><path d="M9.5 9.5a2.5 2.5 0 1 1 3.4 2.4c-.6.3-.9.8-.9 1.6M12 16.9v.1"/>',
  ),
  warning: icon('<path d="M12 3.5 2.5 20h19zM12 10v4.5M12 17.3v.1"/>', 'var(--orange-ink)'),
  error: icon('<circle cx="12" cy="12" r="9"/><path d="m9 9 6 6m0-6-6 6"/>', 'var(--red)'),
};

const STYLE = `
main { display: flex; flex-direction: column; }
.question { display: contents; }
.text { flex: 0 1 auto; min-height: 56px; overflow: auto; display: flex; align-items: flex-start; gap: 14px; padding: 8px 20px 0; user-select: text; overflow-wrap: anywhere; }
.text > :not(svg) { padding-bottom: 22px; } /* that of a box which scrolls does not count to its height */
.text > div { min-width: 0; flex: 1; }
svg { flex: none; width: 20px; height: 20px; fill: none; stroke: currentColor; stroke-width: 1.6; stroke-linecap: square; }
h2 { font: 500 13px/20px "IBM Plex Mono", monospace; white-space: pre-wrap; }
p { margin-top: 6px; color: var(--dim); white-space: pre-wrap; }
label { flex: 1; display: block; white-space: pre-wrap; }
label input { margin-top: 10px; }
div > div > label { margin-top: 14px; color: var(--dim); }
div > div > label input { margin-top: 4px; color: var(--ink); }
.wrong { color: var(--red); }
.scrolls { border-bottom: 1px solid var(--line); }
.answers { flex: none; margin-top: auto; padding: 0 20px 20px; }
.scrolls + .answers { padding-top: 16px; }
.row { display: flex; justify-content: flex-end; gap: 8px; }
.row .button { min-width: 84px; text-align: center; }
.column { display: grid; max-height: 340px; overflow: auto; margin-bottom: 16px; border: 1px solid var(--line2); }
.column .button { min-height: 34px; border-width: 0 0 1px; border-color: var(--line); padding: 7px 12px; text-align: left; font-weight: 400; }
.column .button:last-child { border: 0; }
.column .button:focus-visible { outline: 0; background: var(--orange-soft); box-shadow: inset 2px 0 0 var(--orange); }
`;
