import { PDF_VIEWER } from '../shared/page-questions.ts';
import '../shared/quib-host.ts';
import { report } from './report.ts';

/**
 * Keeps what is typed into a PDF in the field that the user clicked last. If the keyboard was outside the page, the engine moves it there
 * only after the click (seen in 156), and the file then returns to the field that had it last. Without focus on the file's element, the
 * click itself moves it first. If they go on typing without a click, the text belongs at the end of the field.
 */
export function keepClickedField(): void {
  if (location.ancestorOrigins[0] !== PDF_VIEWER) return;
  const leave = () => {
    if (!document.hasFocus() && document.activeElement instanceof HTMLEmbedElement) document.activeElement.blur();
  };
  addEventListener('mousedown', leave, { capture: true, passive: true });
  quibHost.on('quib:focus-again', () => report('quib:pdf-again'));
}
