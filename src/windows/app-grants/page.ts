import type { WindowScript } from '../../shared/own-window.ts';
import { grantRows, make } from '../grant-rows.ts';
import type { AppGrants, GrantedApp } from './contract.ts';
import '../settings.css';
import './page.css';

const appGrants: WindowScript<AppGrants> = ({ given, say, on, close }) => {
  const place = document.getElementById('apps')!;

  function draw(apps: readonly GrantedApp[]): void {
    const entries = apps.map(({ origin, grants }) => {
      const { host } = new URL(origin);
      const revoke = make('button', 'Take back') as HTMLButtonElement;
      revoke.type = 'button';
      revoke.className = 'button';
      revoke.ariaLabel = `Take back what ${host} may do`;
      revoke.onclick = () => say('revoke', origin);
      const rows = make('ul', ...grantRows(grants));
      rows.className = 'grants';
      return make('section', make('div', make('h2', host), revoke), rows);
    });
    const nothing = make('p', 'No web app may use this computer. One that wants to asks you first.');
    nothing.className = 'empty';
    place.replaceChildren(...(entries.length > 0 ? entries : [nothing]));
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
