/** A coding agent's session as its client shows it: one record, sent whole whenever something in it changes. */
import { z } from 'zod';
import { anyByName, bool, num, text, texts } from './define.ts';

/**
 * The type, the list and the check below all come from this enum, so a level is added here and
 * nowhere else.
 */
export const reasoningEffortSchema = z.enum(['off', 'low', 'medium', 'high', 'max']);
export type ReasoningEffort = z.infer<typeof reasoningEffortSchema>;
export const REASONING_EFFORTS = reasoningEffortSchema.options;
/**
 * Returns false instead of throwing for an unknown level. Case matters: "high" passes, "High"
 * doesn't.
 */
export const isReasoningEffort = (level: string): level is ReasoningEffort =>
  reasoningEffortSchema.safeParse(level).success;

/**
 * The snapshot uses this twice: `mode` must be present, while `permissionMode` falls back to
 * "edit".
 */
export const PermissionMode = z.enum(['edit', 'yolo', 'claude-plan']);

/**
 * The `kind` decides which other fields are required, so `{ kind: 'single' }` without a model is
 * rejected. Removing a kind would make stored sessions that still have it unreadable.
 */
export const ModelMode = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('auto') }),
  /** A session that runs no model itself but coordinates others. */
  z.object({ kind: z.literal('max') }),
  z.object({ kind: z.literal('single'), model: text }),
  /** Only in stored sessions, like "auto-cheap": when resumed, they use a newer mode. */
  z.object({ kind: z.literal('mid'), survivor: text }),
  z.object({ kind: z.literal('auto-cheap') }),
  z.object({ kind: z.literal('group'), models: texts, personas: z.record(text, text).optional() }),
]);

/**
 * Only real patterns, which is what `resolvedPattern` may hold. "none" and "auto" are choices and
 * not results, so they are added below.
 */
const Pattern = z.enum([
  'spec-build-verify',
  'super-spec-build-verify',
  'quick-edit',
  'investigate-fix',
  'super-investigate-fix',
  'chat-qa',
  'chat-advisory',
]);
/**
 * Built from `Pattern`, so a pattern added there can be chosen here as well.
 */
export const PatternMode = z.enum(['none', 'auto', ...Pattern.options]);

export const InjectionStyle = z.enum(['advisory', 'imperative']);

/**
 * Every field is required, so a binding is either complete or, in the snapshot, null.
 */
export const SessionWorktreeBindingSchema = z.object({
  path: text,
  branch: text,
  parentBranch: text,
  parentSha: text,
  mainRepo: text,
  createdAt: num,
});

/**
 * A stage can be reported while it is still pending, so the command, exit code and message may be
 * missing.
 */
export const FinishStageSnapshot = z.object({
  name: z.enum(['precheck_dirty_main', 'merge_parent', 'tsc', 'lint', 'tests', 'merge_squash', 'cleanup']),
  state: z.enum(['pending', 'running', 'passed', 'failed', 'skipped', 'stopped']),
  command: text.optional(),
  exitCode: num.optional(),
  message: text.optional(),
});

/**
 * `ok` means little by itself, because it is also false before a run has started: read it together
 * with `done`. `conflictStage` takes its two names from the stage enum, so renaming a stage there
 * without changing it here is a type error.
 */
export const FinishPipelineSnapshot = z.object({
  running: bool,
  done: bool,
  ok: bool,
  stages: z.array(FinishStageSnapshot),
  conflicts: texts.optional(),
  conflictStage: FinishStageSnapshot.shape.name.extract(['merge_parent', 'merge_squash']).optional(),
  squashSha: text.optional(),
  message: text.optional(),
});

/** The state while a session is not being finished. */
export const EMPTY_FINISH_PIPELINE_SNAPSHOT: z.infer<typeof FinishPipelineSnapshot> = {
  running: false,
  done: false,
  ok: false,
  stages: [],
};

/**
 * `params` is open, unlike the fixed fields around it, so a client can't count on a particular
 * name in it. The snapshot holds a list of these, since several can wait at once.
 */
export const PermissionRequestSnapshot = z.object({
  id: text,
  sessionId: text,
  toolCallId: text,
  toolName: text,
  description: text,
  action: text,
  path: text,
  params: anyByName,
});

/**
 * The schema accepts an empty `options` list, so a client must be able to show a question without
 * choices.
 */
export const PendingAskUserSnapshot = z.object({
  id: text,
  sessionId: text,
  toolCallId: text,
  question: text,
  header: text.optional(),
  options: z.array(z.object({ label: text, description: text })),
});

/**
 * `stepId` is plain text, whereas the snapshot's `currentStepId` is an enum: an id outside that
 * list is still readable here.
 */
export const PendingStepReviewSnapshot = z.object({
  id: text,
  sessionId: text,
  stepId: text,
  stepLabel: text,
  patternId: text,
  specId: text.optional(),
  createdAt: num,
});

/**
 * `conflicts` isn't tied to "refresh_conflict" by the schema, so check that it is there before
 * using it.
 */
export const WorktreeStatusSnapshot = z.object({
  kind: z.enum([
    'created',
    'reattached',
    'refreshed',
    'refresh_conflict',
    'refresh_failed',
    'lost',
    'unavailable',
    'removed',
  ]),
  message: text.optional(),
  conflicts: texts.optional(),
});

/**
 * `lastUpdatedAt` has to be sent even when there is no time to report, as null. `lastMessage` is
 * simply left out.
 */
export const LspStatusSnapshot = z.object({
  state: z.enum(['initializing', 'ready', 'error', 'disabled', 'closed', 'idle']),
  errors: num,
  warnings: num,
  lastUpdatedAt: num.nullable(),
  lastMessage: text.optional(),
});

/**
 * Also the answer to `getCodebaseReadiness`, so a change here affects both. The two parts advance
 * independently and name failure differently: "failed" for the architecture, "error" for the
 * indexer. The counts may be missing or zero, so check the total before working out a percentage.
 */
export const CodebaseReadiness = z.object({
  architecture: z.object({
    status: z.enum(['idle', 'building', 'ready', 'failed']),
    filesAnalyzed: num.optional(),
    filesTotal: num.optional(),
    lastWrittenAt: num.optional(),
    error: text.optional(),
  }),
  indexer: z.object({
    status: z.enum(['idle', 'indexing', 'ready', 'error']),
    indexedChunks: num.optional(),
    totalChunks: num.optional(),
    totalFiles: num.optional(),
  }),
});

/**
 * `runTotals` is required even if grading was skipped, while the scores are optional. `tscExit`
 * has three cases to keep apart: missing, null and a number, where 0 is a real exit code and not
 * an absent one.
 */
export const EvalGradeResult = z.object({
  taskName: text,
  gradedAt: text,
  /** Why grading was skipped. */
  skipped: text.optional(),
  score: num.optional(),
  scoreMax: num.optional(),
  summary: text.optional(),
  checks: z.array(z.object({ name: text, passed: bool, detail: text.optional() })).optional(),
  tscExit: num.nullable().optional(),
  tscErrors: num.optional(),
  tscErrorSample: text.optional(),
  judgeResults: z
    .array(z.object({ gateName: text, points: num, pointsAwarded: num, rubricKey: text, verdict: text }))
    .optional(),
  runTotals: z.object({
    durationMs: num,
    turns: num,
    cost: z.object({ total: num, input: num, output: num, cacheRead: num }),
    tokens: z.object({ input: num, output: num, cacheRead: num, cacheCreate: num }),
  }),
});

/**
 * The index also tells how many turns come before the next one: at 2, those are turns 0 and 1.
 */
export const SessionEvalState = z.object({
  taskName: text,
  /** The next turn to send, counted from 0. */
  currentTurnIndex: num,
  runStartedAt: text.optional(),
  evalGradeResult: EvalGradeResult.nullable().optional(),
});

const cacheTokens = { cacheReadTokens: num, cacheCreationTokens: num };
/**
 * A plain object and not a schema, so that its fields can be spread straight into the snapshot and
 * into `peerTotals`. Its `promptTokens` and `completionTokens` are called `inputTokens` and
 * `outputTokens` in the rows per model, so copying between them means renaming.
 */
const usage = { cost: num, promptTokens: num, completionTokens: num, ...cacheTokens };
/**
 * The session's own list defaults to empty, but the one inside `peerTotals` must be sent.
 */
const PerModel = z.array(
  z.object({ model: text, inputTokens: num, outputTokens: num, ...cacheTokens, cost: num, turnCount: num }),
);

/** Fields with defaults were added later: older stored sessions read as if the newer feature were not in use. */
export const SessionSnapshot = z.object({
  /** `workspaceId` and `sessionId` joined by ":". */
  compositeId: text,
  workspaceId: text,
  sessionId: text,
  title: text,
  cwd: text,
  createdAt: num,
  updatedAt: num,
  mode: PermissionMode,
  /** The model that served the last turn. Users see `modelDisplayLabel`. */
  model: text,
  modelDisplayLabel: text.default(''),
  reasoningEffort: reasoningEffortSchema,
  supportsReasoning: bool.default(false),
  specId: text.optional(),
  permissionMode: PermissionMode.default('edit'),
  modelMode: ModelMode.default({ kind: 'auto' }),
  superSpec: z
    .object({
      additionalSpecModels: texts,
      synthesisModel: text,
      injectionStyle: InjectionStyle.optional(),
      /** Left over from older sessions; has no effect. */
      freshSurvivor: bool.optional(),
    })
    .optional(),
  patternMode: PatternMode.default('auto'),
  resolvedPattern: Pattern.nullable().default(null),
  currentStepId: z
    .enum([
      'spec',
      'build',
      'verify',
      'edit',
      'verify-touched',
      'repro',
      'diagnose',
      'fix',
      'answer',
      'research',
      'synthesize',
    ])
    .nullable()
    .default(null),
  currentStepIter: num.default(0),
  currentStepFinished: bool.default(false),
  /** The session that started this one alongside itself. */
  parentSessionId: text.optional(),
  maxModeWinnerSessionId: text.optional(),
  ...usage,
  /** The cost reported by an external agent, if one did the work. */
  billedCost: num.optional(),
  perModel: PerModel.default([]),
  /** Totals of the sessions that this one started, if it runs no model itself. */
  peerTotals: z.object({ ...usage, perModel: PerModel, peerCount: num }).optional(),
  contextTokens: num.optional(),
  contextBudget: num.optional(),
  contextWindow: num.optional(),
  messageCount: num,
  lastViewedAt: num.default(0),
  worktree: SessionWorktreeBindingSchema.nullable(),
  worktreeBlocked: bool,
  worktreeStatus: WorktreeStatusSnapshot.nullable(),
  finishPipeline: FinishPipelineSnapshot,
  pendingPermissions: z.array(PermissionRequestSnapshot),
  pendingAskUsers: z.array(PendingAskUserSnapshot),
  pendingStepReviews: z.array(PendingStepReviewSnapshot),
  lspStatus: LspStatusSnapshot,
  codebaseReadiness: CodebaseReadiness,
  eval: SessionEvalState.nullable().default(null),
});
/**
 * The type after parsing, in which fields with defaults are always present. A stored session has
 * to go through the schema before it can be used as one.
 */
export type SessionSnapshot = z.infer<typeof SessionSnapshot>;
