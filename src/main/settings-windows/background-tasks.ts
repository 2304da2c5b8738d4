import type { Platform } from '../../platform/index.ts';
import type { BackgroundTasks, ShownTask } from '../../windows/background-tasks/contract.ts';

export type BackgroundTasksDeps = { list(): Promise<ShownTask[]>; stop(id: string): Promise<unknown> };

export async function showBackgroundTasks(
  { openWindow }: Pick<Platform, 'openWindow'>,
  { list, stop }: BackgroundTasksDeps,
): Promise<void> {
  const window = await openWindow<BackgroundTasks>('background-tasks', {
    title: 'Background tasks',
    width: 600,
    height: 560,
    resizable: true,
    given: null,
  });
  // The window keeps asking, so after an error it simply keeps the list it has.
  window.on('list', () =>
    list().then(
      (tasks) => window.say('tasks', tasks),
      () => {},
    ),
  );
  window.on('stop', (id) => stop(id).catch(() => {}));
}
