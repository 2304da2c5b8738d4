import type { WindowScript } from '../../shared/own-window.ts';
import { grantRows, make } from '../grant-rows.ts';
import type { AppGrants, GrantedApp } from './contract.ts';
import '../settings.css';
import './page.css';

const appGrants: WindowScript<AppGrants> = ({ given, say, on, close }) => {
  const place = document.getElementById('apps')!;

  function draw(apps: readonly GrantedApp[]): void {
    const entries = apps.map(({ origin, grants, projects }) => {
      const { host } = new URL(origin);
      const revoke = button('Revoke', `Revoke access for ${host}`, () => say('revoke', origin));
      const rows = make('ul', ...grantRows(grants));
      rows.className = 'grants';
      const head = make('div', make('h2', host), ...(grants.length > 0 ? [revoke] : []));
      return make('section', head, rows, ...projects.map(projectRow));
    });
    const nothing = make('p', 'No web app can use this computer. If one wants to, it asks you first.');
    nothing.className = 'empty';
    place.replaceChildren(...(entries.length > 0 ? entries : [nothing]));
  }

  function projectRow({ id, folder, account }: GrantedApp['projects'][number]): HTMLElement {
    const name = make('div', `Project “${folder.split(/[\\/]/).at(-1)}”`);
    name.className = 'name';
    const note = make('div', `Programs in ${folder} run under the account ${account}.`);
    note.className = 'note';
    const remove = button('Remove…', `Remove the account of ${folder}`, () => {
      remove.disabled = true; // until the main process sends the new list
      say('remove-project', id);
    });
    const row = make('div', make('div', name, note), remove);
    row.className = 'row';
    return row;
  }

  const codeHost = document.getElementById('code-host')!;
  const showCodeHost = (isConnected: boolean) => {
    codeHost.hidden = !isConnected;
  };

  draw(given.apps);
  on('apps', draw);
  showCodeHost(given.atCodeHost);
  on('at-code-host', showCodeHost);
  codeHost.querySelector('button')!.onclick = () => say('leave-code-host');
  document.getElementById('audit')!.onclick = () => say('show-audit');
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') close();
  });
};
export default appGrants;

function button(text: string, label: string, press: () => void): HTMLButtonElement {
  const made = make('button', text) as HTMLButtonElement;
  made.type = 'button';
  made.className = 'button';
  made.ariaLabel = label;
  made.onclick = press;
  return made;
}
