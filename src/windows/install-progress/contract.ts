/** Tools that an app needs are on their way. */
export type InstallProgress = {
  name: 'install-progress';
  given: { tools: string[] };
  says: Record<string, never>;
  hears: { progress: [{ name: string; phase: string; pct: number }] };
  answer: never;
};
