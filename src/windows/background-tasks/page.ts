import type { WindowScript } from '../../shared/own-window.ts';
import type { BackgroundTasks, ShownTask } from './contract.ts';
import '../settings.css';
import './page.css';

const REFRESH_MS = 1500;
const STOPPED_MS = 150;

const backgroundTasks: WindowScript<BackgroundTasks> = ({ say, on, close }) => {
  const area = document.getElementById('tasks')!;
  let order = '';
  let rows = new Map<string, Row>();

  const refresh = () => say('list');
  const stop = (id: string) => {
    say('stop', id);
    setTimeout(refresh, STOPPED_MS);
  };
  on('tasks', (tasks) => {
    const groups = [...Map.groupBy(tasks, ({ origin }) => origin || '(unknown)')];
    const next = JSON.stringify(groups.map(([origin, own]) => [origin, ...own.map(({ id }) => id)]));
    // Keeps existing rows: a button that is replaced while it is pressed gets no click and loses the focus.
    if (next !== order) {
      const focused = [...rows].find(([, { button }]) => button === document.activeElement)?.[0];
      rows = new Map(tasks.map(({ id }) => [id, makeRow(() => stop(id))]));
      area.replaceChildren(
        ...groups.flatMap(([origin, own]) => [
          make('h2', origin.toLowerCase()),
          ...own.map(({ id }) => rows.get(id)!.element),
        ]),
      );
      if (tasks.length === 0) area.append(make('p', 'No background tasks running.', 'empty'));
      if (focused) rows.get(focused)?.button.focus();
      order = next;
    }
    for (const task of tasks) rows.get(task.id)!.show(task);
  });
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') close();
  });
  refresh();
  setInterval(refresh, REFRESH_MS);
};
export default backgroundTasks;

type Row = { element: HTMLElement; button: HTMLElement; show(task: ShownTask): void };

function makeRow(onStop: () => void): Row {
  const [label, status, line] = [make('span'), make('span'), make('p', '', 'note')];
  const [element, text, name] = [make('div', '', 'row'), make('div'), make('p', '', 'name')];
  const button = Object.assign(make('button', 'Stop', 'button'), { type: 'button', onclick: onStop });
  name.append(label, status);
  text.append(name, line);
  element.append(text, button);
  return {
    element,
    button,
    show(task) {
      label.textContent = task.label || task.kind;
      status.textContent = task.status;
      status.className = `badge ${task.status}`;
      line.textContent = `${task.kind} · ${task.id} · ${age(task.startedAt)}`;
      button.ariaLabel = `Stop ${label.textContent}`;
    },
  };
}

function age(startedAt: number): string {
  const seconds = Math.max(0, Math.round((Date.now() - startedAt) / 1000));
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.round(seconds / 60);
  return minutes < 60 ? `${minutes}m` : `${Math.round(minutes / 60)}h`;
}

const make = (tag: string, textContent = '', className = ''): HTMLElement =>
  Object.assign(document.createElement(tag), { textContent, className });
