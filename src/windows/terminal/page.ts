import { FitAddon } from '@xterm/addon-fit';
import { Unicode11Addon } from '@xterm/addon-unicode11';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { Terminal as Screen } from '@xterm/xterm';
import type { WindowScript } from '../../shared/own-window.ts';
import type { Terminal } from './contract.ts';
import '@xterm/xterm/css/xterm.css';
import './page.css';

/**
 * After this many characters, the window confirms that they are shown: rarely enough to cost nothing, soon enough for a program that waits.
 */
const SHOWN_CHARACTERS = 50_000;

const terminal: WindowScript<Terminal> = ({ say, on, close }) => {
  const place = document.getElementById('terminal')!;
  const open = (event: MouseEvent, url: string) => {
    if (event.ctrlKey || event.metaKey) say('open', url);
  };
  const hint = () => {
    place.title = 'Ctrl+click opens the link';
  };
  const noHint = () => place.removeAttribute('title');
  const screen = new Screen({
    allowProposedApi: true, // for the correct width of newer characters
    fontFamily: 'ui-monospace, "DejaVu Sans Mono", "Liberation Mono", monospace',
    fontSize: 13,
    scrollback: 10_000,
    theme: { background: '#1e1e1e', selectionBackground: '#ffffff40' },
    linkHandler: { activate: open, hover: hint, leave: noHint },
  });
  const fit = new FitAddon();
  screen.loadAddon(fit);
  screen.loadAddon(new WebLinksAddon(open, { hover: hint, leave: noHint }));
  screen.loadAddon(new Unicode11Addon());
  screen.unicode.activeVersion = '11';
  screen.attachCustomKeyEventHandler((event) => isForProgram(event));
  screen.open(place);
  fit.fit();
  const size = () => ({ columns: screen.cols, rows: screen.rows });

  let shown = 0;
  on('data', (text) =>
    screen.write(text, () => {
      shown += text.length;
      if (shown < SHOWN_CHARACTERS) return;
      say('shown', shown);
      shown = 0;
    }),
  );
  on('exit', (code) => {
    screen.options.disableStdin = true;
    const how = code === 0 ? '' : ` with code ${code}`;
    // Resets what the program has left on: colors, mouse reports, the alternate screen.
    const isElsewhere = screen.buffer.active.type === 'alternate';
    screen.write(`\x1b[0m\x1b[?1000;1002;1003l\x1b[?25l${isElsewhere ? '\x1b[?1049l' : ''}`);
    screen.write(`\r\n\x1b[2mThe program has ended${how}. Press Enter to close this window.\x1b[0m`);
    addEventListener('keydown', ({ key }) => (key === 'Enter' || key === 'Escape') && close(), { capture: true });
  });
  screen.onData((text) => say('input', text));
  screen.onBinary((text) => say('bytes', text));
  screen.onResize(() => say('resize', size()));
  new ResizeObserver(() => fit.fit()).observe(place);
  place.addEventListener('contextmenu', (event) => event.stopPropagation()); // keeps the engine's own menu, with copy and paste
  addEventListener('focus', () => screen.focus());
  screen.focus();
  say('ready', size());
};
export default terminal;

/** Ctrl+C and Ctrl+V belong to the program, so copy and paste need Shift as well. The engine would open its inspector. */
function isForProgram(event: KeyboardEvent): boolean {
  const { ctrlKey, shiftKey, altKey, key, code, type } = event;
  if (!ctrlKey || !shiftKey || altKey) return true;
  const letter = /^[a-z]$/i.test(key) ? key.toUpperCase() : code.replace('Key', '');
  if (letter !== 'C' && letter !== 'V') return true;
  event.stopPropagation();
  if (letter === 'C') {
    event.preventDefault();
    if (type === 'keydown') document.execCommand('copy');
  }
  return false;
}
