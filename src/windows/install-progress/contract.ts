import type { ToolProgress } from '../../shared/bridge/tools.ts';

/** Tools that an app needs are on their way. */
export type InstallProgress = {
  name: 'install-progress';
  given: { tools: string[] };
  says: { height: [pixels: number] };
  hears: { progress: [ToolProgress] };
  answer: never;
};
