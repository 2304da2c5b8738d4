import type { WindowScript } from '../../shared/own-window.ts';
import { make } from '../grant-rows.ts';
import type { InstallProgress } from './contract.ts';
import './page.css';

const WORDS = { download: 'Downloading', extract: 'Extracting', done: 'Ready', failed: 'Failed' };

const installProgress: WindowScript<InstallProgress> = ({ given: { tools }, say, on, close }) => {
  document.getElementById('line')!.textContent =
    `Setting up ${tools.length} ${tools.length === 1 ? 'tool' : 'tools'} this site needs…`;
  const rows = new Map(
    tools.map((name) => {
      const bar = Object.assign(document.createElement('progress'), { max: 100, value: 0, ariaLabel: name });
      const status = make('span', 'Queued');
      return [name, { bar, status, row: make('li', make('strong', name), bar, status) }];
    }),
  );
  const list = document.getElementById('tools')!;
  list.append(...[...rows.values()].map(({ row }) => row));
  const fit = () => say('height', innerHeight - list.clientHeight + list.scrollHeight);
  on('progress', ({ name, phase, pct, detail }) => {
    const tool = rows.get(name);
    if (!tool) return;
    tool.bar.value = Math.min(100, Math.max(0, pct));
    tool.status.textContent = WORDS[phase];
    tool.row.className = phase;
    if (detail) tool.row.append(make('p', detail));
    fit();
  });
  fit();
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') close();
  });
};
export default installProgress;
