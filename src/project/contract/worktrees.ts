/** Bringing a session's work home from its worktree, and the lists of sessions. */
import { z } from 'zod';
import { bool, done, doneOrWhyNot, num, project, req, session, text, texts } from './define.ts';
import { FinishStageSnapshot, PermissionMode } from './session.ts';

/** Where finishing stopped: at a stage that the session shows, at the user's review, or at a final state. */
const FinishStage = z.enum([...FinishStageSnapshot.shape.name.options, 'awaiting_review', 'conflict', 'done']);
const merged = { ...done, squashSha: text.optional(), conflicts: texts.optional(), message: text.optional() };

export const FinishResult = z.object({
  ...merged,
  stage: FinishStage.optional(),
  /** Uncommitted changes in the main checkout. */
  dirtyFiles: texts.optional(),
  /** The fields below are what the user sees at the review. */
  proposedCommitMessage: text.optional(),
  parentBranch: text.optional(),
  sessionBranch: text.optional(),
  worktreePath: text.optional(),
});

export const SessionWorktreeEntry = z.object({
  compositeId: text,
  title: text,
  branch: text,
  parentBranch: text,
  path: text,
  live: bool,
  finished: bool,
  running: bool,
  finishing: bool,
  blocked: bool,
});

export const SessionListEntry = z.object({
  compositeId: text,
  workspaceId: text,
  sessionId: text,
  title: text,
  mode: PermissionMode,
  specId: text.optional(),
  created_at: num,
  updated_at: num,
  message_count: num,
  running: bool,
  blocked: bool,
  blockedReason: text.optional(),
  archived: bool,
  archived_at: num.optional(),
  live: bool,
  finished: bool,
  worktree: z.object({ branch: text, path: text, parentBranch: text }).optional(),
  model: text,
  totalTokens: num,
  totalCost: num,
  /** Missing in older sidecars; use `updated_at` instead. */
  lastViewedAt: num.optional(),
  parentSessionId: text.optional(),
  kind: z.literal('main').optional(),
});

export const ScratchpadEntry = z.object({
  key: text,
  value: text,
  mergeToMemory: bool,
  createdAt: num,
  updatedAt: num,
});

export const worktreeRequests = {
  finishCodingAgentSession: req({
    input: {
      ...session,
      runTypecheck: bool.default(true),
      runLint: bool.default(true),
      runTests: bool.default(true),
      commitDirtyMainBeforeMerge: bool.optional(),
      pauseBeforeSquash: bool.optional(),
    },
    output: FinishResult,
  }),
  mergeFinishedCodingAgentSession: req({
    input: { ...session, commitMessage: text.optional() },
    output: { ...merged, stage: FinishStage.extract(['merge_squash', 'cleanup', 'conflict', 'done']).optional() },
  }),
  /** Merging and later stages can't be stopped. */
  codingAgentFinishStop: req({
    input: { ...session, stage: FinishStage.extract(['tsc', 'lint', 'tests']) },
    output: done,
  }),
  abandonCodingAgentSession: req({ input: { ...project, ...session }, output: doneOrWhyNot }),
  deleteCodingAgentSession: req({ input: { ...project, ...session }, output: doneOrWhyNot }),
  refreshCodingAgentSession: req({
    input: session,
    output: {
      ...doneOrWhyNot,
      blocked: bool.optional(),
      conflicts: texts.optional(),
      conflictKind: z.enum(['merge', 'stash_apply']).optional(),
    },
  }),
  getCodingAgentWorktreeBehind: req({
    input: session,
    output: {
      ...doneOrWhyNot,
      kind: z.enum(['up_to_date', 'behind', 'in_progress_merge', 'unknown']).optional(),
      reason: text.optional(),
    },
  }),
  /** `count` is -1 if it could not be determined. */
  getCodingAgentWorktreeAhead: req({ input: session, output: { ...doneOrWhyNot, count: num.optional() } }),
  listSessionWorktrees: req({ input: project, output: { worktrees: z.array(SessionWorktreeEntry) } }),
  codingAgentListSessions: req({
    input: { ...project, includeArchived: bool.optional() },
    output: { sessions: z.array(SessionListEntry) },
  }),
  codingAgentGetOrCreateMain: req({
    input: { ...project, model: text },
    output: { ...session, model: text, mode: PermissionMode },
  }),
  codingAgentArchiveSession: req({ input: { ...project, compositeId: text }, output: done }),
  codingAgentUnarchiveSession: req({ input: { ...project, compositeId: text }, output: done }),
  codingAgentGetScratchpad: req({ input: session, output: { entries: z.array(ScratchpadEntry) } }),
};
