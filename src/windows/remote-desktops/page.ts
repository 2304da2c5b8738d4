import type { WindowScript } from '../../shared/own-window.ts';
import type { RemoteDesktops } from './contract.ts';
import '../settings.css';
import './page.css';

const remoteDesktops: WindowScript<RemoteDesktops> = ({ given, say, on, close }) => {
  const get = (id: string) => document.getElementById(id)!;
  const host = get('host');
  const label = get('label') as HTMLInputElement;

  host.ariaChecked = String(given.hostEnabled);
  host.onclick = () => {
    const allowed = host.ariaChecked !== 'true';
    host.ariaChecked = String(allowed);
    say('allow-host', allowed);
  };
  label.value = given.deviceLabel;
  const save = get('save') as HTMLButtonElement;
  let saved = given.deviceLabel;
  const look = () => {
    save.disabled = label.value.trim() === saved;
  };
  look();
  label.oninput = look;
  (get('form') as HTMLFormElement).onsubmit = (event) => {
    event.preventDefault();
    say('name-device', label.value);
    saved = label.value.trim();
    look();
  };
  const show = (hosts: string[]) => {
    const entries = hosts.length ? hosts : ['No devices connected right now.'];
    get('hosts').replaceChildren(
      ...entries.map((text) => Object.assign(document.createElement('li'), { textContent: text })),
    );
  };
  show(given.activeHosts);
  on('hosts', show);
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') close();
  });
};
export default remoteDesktops;
