import type { GrantRow } from '../shared/grants.ts';
import './grants.css';

export const grantRows = (rows: readonly GrantRow[]): HTMLElement[] =>
  rows.map(({ icon, title, desc, scope, scary }) => {
    const row = make(
      'li',
      make('i', icon),
      make('div', make('strong', title), make('small', desc)),
      make('span', scope),
    );
    row.firstElementChild!.ariaHidden = 'true';
    row.classList.toggle('scary', scary === true);
    return row;
  });

export function make(name: string, ...inside: (string | Node)[]): HTMLElement {
  const element = document.createElement(name);
  element.append(...inside);
  return element;
}
