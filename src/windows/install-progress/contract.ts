import type { ToolProgress } from '../../shared/bridge/tools.ts';

/** Shown while tools that an app needs are being downloaded. */
export type InstallProgress = {
  name: 'install-progress';
  given: { tools: string[] };
  says: { height: [pixels: number] };
  hears: { progress: [ToolProgress] };
  answer: never;
};
