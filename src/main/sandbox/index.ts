/** System accounts for programs of projects: they can work on their project, and can't read anything else of the user's. */
export { type ConfinedProgram, ProjectAccounts, SaidNo } from './accounts.ts';
export { ancestorsOf, isProjectId, projectEnv, projectHomeDir, projectTmpDir, usernameFor } from './model.ts';
export type { Project } from './records.ts';
export { run } from './run.ts';
export { toolPlaces } from './tool-places.ts';
