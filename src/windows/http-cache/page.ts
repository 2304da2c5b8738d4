import type { WindowScript } from '../../shared/own-window.ts';
import type { HttpCache } from './contract.ts';
import '../settings.css';
import './page.css';

const httpCache: WindowScript<HttpCache> = ({ given, say, on, close }) => {
  const get = (id: string) => document.getElementById(id)!;
  const field = get('megabytes') as HTMLInputElement;
  const save = get('save') as HTMLButtonElement;
  const finish = (text: string, failed = false) => {
    get('status').textContent = text;
    get('status').classList.toggle('failed', failed);
    save.disabled = false;
  };

  field.value = String(given.megabytes);
  field.select();
  (get('form') as HTMLFormElement).onsubmit = (event) => {
    event.preventDefault();
    save.disabled = true;
    say('save', field.value);
  };
  on('saved', (megabytes) => {
    field.value = String(megabytes);
    finish(`Saved: ${megabytes} MB. Takes effect at the next launch.`);
  });
  on('failed', (why) => finish(`Could not save: ${why}`, true));
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') close();
  });
};
export default httpCache;
