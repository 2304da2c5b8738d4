/** What runs on this computer for web apps, and the way to end it. */
export type BackgroundTasks = {
  name: 'background-tasks';
  given: null;
  says: { list: []; stop: [id: string] };
  hears: { tasks: [tasks: ShownTask[]] };
  answer: never;
};

export type ShownTask = {
  id: string;
  kind: string;
  label: string;
  /** The web app that the task belongs to; may be empty. */
  origin: string;
  status: 'starting' | 'running' | 'exited' | 'error';
  /** Milliseconds since the epoch. */
  startedAt: number;
};
