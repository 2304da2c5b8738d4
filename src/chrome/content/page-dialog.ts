/** A page's own "alert", "confirm" and "prompt", drawn over that page alone: other tabs stay usable. */
import './page-dialog.css';

export type PageDialog = { kind: string; text: string; url: string; initial: string };

/** Answers with the text of a prompt, "" for a plain OK, and null for Cancel or a page that went away. */
export function askOverPage(guest: HTMLElement, { kind, text, url, initial }: PageDialog): Promise<string | null> {
  const { promise, resolve } = Promise.withResolvers<string | null>();
  const box = document.createElement('dialog');
  box.className = 'page-dialog';
  const form = document.createElement('form');
  form.method = 'dialog';
  const title = document.createElement('h2');
  title.textContent = `${URL.parse(url)?.host || 'This page'} says`;
  const words = document.createElement('p');
  words.textContent = text;
  const field = kind === 'prompt' ? document.createElement('input') : null;
  if (field) Object.assign(field, { className: 'field', value: initial });
  const buttons = document.createElement('footer');
  if (kind !== 'alert') {
    const cancel = button('Cancel', 'no');
    // Enter in the field presses the form's first button that sends it, which must be OK.
    cancel.type = 'button';
    cancel.onclick = () => box.close('no');
    buttons.append(cancel);
  }
  buttons.append(button('OK', 'yes'));
  form.append(title, words, ...(field ? [field] : []), buttons);
  box.append(form);

  const end = (answer: string | null) => {
    for (const name of ['guest-closed', 'loadcommit']) guest.removeEventListener(name, gone);
    box.remove();
    guest.focus();
    resolve(answer);
  };
  const gone = () => end(null);
  for (const name of ['guest-closed', 'loadcommit']) guest.addEventListener(name, gone);
  box.addEventListener('close', () => end(box.returnValue === 'yes' ? (field?.value ?? '') : null));
  box.addEventListener('keydown', (event) => { if (event.key === 'Escape') box.close('no'); });
  guest.after(box); // in the frame of the page, so that it goes where the page goes
  box.show();
  (field ?? buttons.querySelector<HTMLElement>('.primary'))?.focus();
  field?.select();
  return promise;
}

/** Where the keys belong while a page in this place waits for an answer. */
export const answerField = (place: HTMLElement): HTMLElement | null =>
  place.querySelector('.page-dialog .field') ?? place.querySelector('.page-dialog .primary');

function button(label: string, value: string): HTMLButtonElement {
  return Object.assign(document.createElement('button'), { className: value === 'yes' ? 'button primary' : 'button', textContent: label, value });
}
