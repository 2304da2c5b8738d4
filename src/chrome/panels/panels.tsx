/*
 * Draws the open panel by looking up its kind in a table of titles and components. The store alone
 * decides which panel is open; without one, or with a kind that the table lacks, nothing is drawn.
 */
import type { ComponentType } from 'react';
import type { PanelKind } from '../../shared/records.ts';
import { Panel } from '../frame/panel.tsx';
import { useStore } from '../state/store-context.ts';
import { Downloads } from './downloads.tsx';
import { History } from './history.tsx';
import { TaskManager } from './task-manager.tsx';

const NotYet = () => <p className="panel-empty">This is not available yet.</p>;

const PANELS: Partial<Record<PanelKind, { title: string; Content: ComponentType }>> = {
  taskmgr: { title: 'Task Manager', Content: TaskManager },
  downloads: { title: 'Downloads', Content: Downloads },
  history: { title: 'History', Content: History },
  passwords: { title: 'Passwords', Content: NotYet },
  inspect: { title: 'Inspector', Content: NotYet },
  sessions: { title: 'Devices', Content: NotYet },
  chat: { title: 'Quib Chat', Content: NotYet },
};

/** The open tool in its frame beside the pages. */
export function Panels() {
  // Selects the table's own entry instead of building an object, so the result stays identical
  // while the kind does.
  const panel = useStore(({ ui }) => ui.panel && PANELS[ui.panel.kind]);
  return panel ? (
    <Panel title={panel.title}>
      <panel.Content />
    </Panel>
  ) : null;
}
