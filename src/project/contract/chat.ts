/** Talking with a coding agent: its turns, its switches, and answers to what it asks. `sessionId` is the composite id. */
import { z } from 'zod';
import { any, anyByName, bool, done, doneOrWhyNot, num, project, req, session, text } from './define.ts';
import {
  EvalGradeResult,
  ModelMode,
  PatternMode,
  PermissionMode,
  reasoningEffortSchema,
  SessionSnapshot,
} from './session.ts';

export const ImageAttachment = z.object({
  kind: z.literal('image'),
  mediaType: z.enum(['image/png', 'image/jpeg', 'image/webp', 'image/gif']),
  /** Only the data, without the "data:…," prefix. */
  base64: text,
  filename: text.optional(),
});

export const ChatMessage = z.object({
  id: text,
  /** Messages with the role "status" are never sent to the model. */
  role: z.enum(['user', 'assistant', 'system', 'tool', 'judge', 'status']),
  parts: z.array(z.object({ type: text, data: any })),
  created_at: num.optional(),
});

export const PermissionGrantSubject = z.object({
  id: text,
  session_id: text,
  tool_call_id: text,
  tool_name: text,
  description: text,
  action: text,
  path: text,
  params: anyByName,
});

/** A session's initial settings, or the stored ones when it is resumed. */
const chosen = {
  specId: text.optional(),
  mode: PermissionMode.optional(),
  model: text.optional(),
  reasoningEffort: reasoningEffortSchema.optional(),
};

/** A different kind of agent can't continue the session's history. The user is asked before it is lost, and the session gets a new id. */
const switched = { ...done, needsFamilySwitchConfirm: bool.optional(), sessionId: text.optional() };
const projectOrNone = { projectPath: text.nullable().optional() };

export const chatRequests = {
  getCodingAgentSnapshot: req({ input: { compositeId: text }, output: { snapshot: SessionSnapshot.nullable() } }),
  codingAgentChatCreate: req({
    input: {
      ...project,
      ...chosen,
      resumeSessionId: text.optional(),
      taskId: text.optional(),
      /** Whether an external agent gets the client's own tools. */
      exposeMcp: bool.default(true),
    },
    output: { ...session, ...chosen },
  }),
  codingAgentChatSend: req({
    input: { ...session, message: text, attachments: z.array(ImageAttachment).optional() },
    output: done,
  }),
  codingAgentChatStop: req({ input: session, output: done }),
  codingAgentChatClearMessages: req({ input: session, output: done }),
  codingAgentToolStop: req({ input: { ...session, toolCallId: text }, output: done }),
  codingAgentCompactNow: req({
    input: session,
    output: { ...doneOrWhyNot, dropped: num.optional(), tokens: num.optional(), budget: num.optional() },
  }),
  codingAgentRestoreCheckpoint: req({ input: { ...session, msgId: text }, output: doneOrWhyNot }),
  codingAgentChatListMessages: req({
    input: z
      .object({
        ...project,
        ...session,
        limit: z.int().min(1).max(200).optional(),
        beforeId: text.optional(),
        afterId: text.optional(),
      })
      .refine(({ beforeId, afterId }) => beforeId === undefined || afterId === undefined, {
        error: 'beforeId and afterId are mutually exclusive',
      }),
    output: { messages: z.array(ChatMessage), hasMore: bool },
  }),

  codingAgentChatSetModel: req({
    input: { ...session, model: text, ...projectOrNone, resetForFamilySwitch: bool.optional() },
    output: switched,
  }),
  codingAgentSetReasoningEffort: req({
    /** Only new sessions can use the highest effort. */
    input: { ...session, effort: reasoningEffortSchema.exclude(['max']) },
    output: done,
  }),
  codingAgentSetPermissionMode: req({ input: { ...session, permissionMode: PermissionMode }, output: done }),
  codingAgentSetModelMode: req({ input: { ...session, ...projectOrNone, modelMode: ModelMode }, output: switched }),
  codingAgentSetPatternMode: req({ input: { ...session, patternMode: PatternMode }, output: done }),
  codingAgentSkipPermissions: req({ input: { ...session, skip: bool }, output: done }),

  codingAgentGrantPermission: req({
    input: { ...session, permission: PermissionGrantSubject, action: z.enum(['allow', 'allow_session', 'deny']) },
    output: done,
  }),
  codingAgentAnswerAskUser: req({ input: { ...session, toolCallId: text, value: text }, output: doneOrWhyNot }),
  codingAgentAnswerStepReview: req({
    input: { ...session, id: text, action: z.enum(['continue', 'iterate']), feedback: text.optional() },
    output: {
      ...doneOrWhyNot,
      outcome: z.enum(['ok', 'already_answered', 'aborted', 'unknown', 'no_session']).optional(),
    },
  }),

  evalGradeSession: req({ input: { compositeId: text }, output: EvalGradeResult }),

  /** This request and the next are for tests, and do nothing unless the sidecar was started for them. */
  e2eAppendCodingAgentMessage: req({
    input: { ...project, ...session, role: ChatMessage.shape.role.extract(['user', 'assistant']), text },
    output: { ...done, messageId: text.optional() },
  }),
  e2eGetCapturedLlmRequests: req({
    input: {},
    output: {
      ...done,
      requests: z
        .array(z.object({ seq: num, model: text, messages: z.array(any), tools: z.array(any).optional() }))
        .optional(),
    },
  }),
};
