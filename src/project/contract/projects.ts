/** The projects that are open, their packages and tests, and a picture of the preview. */
import { z } from 'zod';
import { bool, done, num, project, req, text } from './define.ts';

const place = { name: text, path: text };
/** A task id chosen by the client. Progress events include it, and `cancelTask` takes it. */
const task = { taskId: text.optional() };
const ran = { ...done, output: text };

export const OpenProjectEntry = z.object({
  ...place,
  addedAt: num,
  lastActivityAt: num,
  /** The project's development server was stopped because it was idle, and restarts when needed. */
  hibernated: bool,
});

/** A project's tab shows the first of these that is true. */
export const ProjectAggregate = z.object({ thinkingDone: bool, thinking: bool, blocked: bool });

export const TestEntry = z.object({ id: text, kind: z.enum(['vitest', 'playwright']), file: text, name: text });

export const PreviewCapture = z.object({ imageBase64: text, width: num, height: num, timestamp: num });

export const projectRequests = {
  npmInstall: req({ input: project, output: ran }),
  npmRunScript: req({ input: { ...project, script: text }, output: ran }),

  listTests: req({ input: project, output: { tests: z.array(TestEntry) } }),
  runAllTests: req({ input: project, output: done }),
  runTest: req({ input: { ...project, testId: text }, output: done }),

  capturePreview: req({ input: {}, output: PreviewCapture }),

  openProject: req({ input: { path: text }, output: place }),
  getProjectInfo: req({
    input: project,
    output: {
      name: text.nullable(),
      path: text.nullable(),
      hasGit: bool,
      hasPackageJson: bool,
      projectId: text.nullable(),
    },
  }),
  listRecentProjects: req({
    input: {},
    output: { projects: z.array(z.object({ ...place, lastOpened: num })) },
  }),
  initProject: req({ input: { name: text, parentDir: text.optional(), ...task }, output: place }),
  cloneProject: req({ input: { url: text, parentDir: text.optional(), ...task }, output: place }),
  /** `ok` is false if the task no longer exists, which is not an error. */
  cancelTask: req({ input: { taskId: text }, output: done }),
  closeProject: req({ input: project, output: done }),
  listOpenProjects: req({
    input: {},
    output: {
      projects: z.array(OpenProjectEntry),
      activePath: text.nullable(),
      /** The active project's layout, included to save the client a request. */
      activeLayoutContent: text.nullable(),
    },
  }),
  setActiveProject: req({ input: { projectPath: text }, output: done }),
  getOpenProjectAggregates: req({ input: project, output: { aggregates: z.record(text, ProjectAggregate) } }),
  markSessionViewed: req({ input: { compositeId: text }, output: done }),
};
