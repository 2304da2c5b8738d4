import type { GrantIcon, GrantRow } from '../shared/grants.ts';
import './grants.css';

/** Drawn here, since not every system has a font with these characters. */
const PICTURES: Record<GrantIcon, string> = {
  '▤': 'M4 4h16v16H4zM4 9h16M4 14.5h16',
  '⌗': 'M9 4 7 20M17 4l-2 16M4 9h16M4 15h16',
  '↑': 'M12 20V5m-6 6 6-6 6 6',
  '◷': 'M12 3.5a8.5 8.5 0 1 0 0 17 8.5 8.5 0 0 0 0-17M12 7v5h4',
  '⚙': 'M12 8.5a3.5 3.5 0 1 0 0 7 3.5 3.5 0 0 0 0-7M12 3v3m0 12v3M3 12h3m12 0h3M5.6 5.6l2.2 2.2m8.4 8.4 2.2 2.2m0-12.8-2.2 2.2m-8.4 8.4-2.2 2.2',
  '⦿': 'M12 3.5a8.5 8.5 0 1 0 0 17 8.5 8.5 0 0 0 0-17M12 10a2 2 0 1 0 0 4 2 2 0 0 0 0-4',
  '⇄': 'M4 8h15l-4-4m5 12H5l4 4',
  '◎': 'M12 3.5a8.5 8.5 0 1 0 0 17 8.5 8.5 0 0 0 0-17M12 7.5a4.5 4.5 0 1 0 0 9 4.5 4.5 0 0 0 0-9',
  '⚒': 'M9 3v5m6-5v5M6 8h12v3a6 6 0 0 1-12 0zm6 9v4',
  '⎇': 'M6 4v16M6 14c8 0 12-2 12-8m-3 2 3-3 3 3',
};

export const grantRows = (rows: readonly GrantRow[]): HTMLElement[] =>
  rows.map(({ icon, title, desc, scope, scary }) => {
    const words = make('div', make('strong', title), make('small', desc));
    const row = make('li', make('i', picture(icon)), words, make('span', scope));
    row.classList.toggle('scary', scary === true);
    return row;
  });

export function make(name: string, ...inside: (string | Node)[]): HTMLElement {
  const element = document.createElement(name);
  element.append(...inside);
  return element;
}

function picture(icon: GrantIcon): SVGElement {
  const draw = <Name extends 'svg' | 'path'>(name: Name) =>
    document.createElementNS('http://www.w3.org/2000/svg', name);
  const [svg, path] = [draw('svg'), draw('path')];
  svg.setAttribute('viewBox', '0 0 24 24');
  svg.ariaHidden = 'true';
  path.setAttribute('d', PICTURES[icon]);
  svg.append(path);
  return svg;
}
