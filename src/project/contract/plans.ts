/** The agent on the user's command line, what agents know, plans that sessions follow, and what users say of the result. */
import { z } from 'zod';
import { bool, done, num, project, req, session, text } from './define.ts';
import { PermissionMode } from './session.ts';

/**
 * A `scope` outside these four fails the check for the whole `listSkills` answer, not just for
 * that entry.
 */
export const SkillEntry = z.object({
  name: text,
  description: text,
  scope: z.enum(['system', 'user', 'project', 'plugin']),
});

/**
 * Serves both `specList` and `specGet`. Since only `id` is required, a reader must handle a plan
 * that comes without its title or content.
 */
export const SpecRecord = z.object({ id: text, title: text.optional(), content: text.optional() });

/**
 * Every field is required: an issue that belongs to no particular lines passes with `lines: []`,
 * but not without the field.
 */
export const FeedbackIssue = z.object({
  description: text,
  location: text,
  severity: z.enum(['high', 'medium', 'low']),
  suggestion: text,
  file: text,
  lines: z.array(num),
});

/**
 * The `sessionId` from `claudeChatCreate` is what `claudeChatSend` and `claudeChatStop` take, just
 * as the `id` from `specCreate` serves `specGet`, `specUpdate` and `setActiveSpec`. `specUpdate`
 * carries no title, so it changes only the content. Nullable fields such as `version` must still
 * be sent, as null.
 */
export const planRequests = {
  checkClaudeStatus: req({ input: {}, output: { installed: bool, version: text.nullable(), authenticated: bool } }),
  claudeChatCreate: req({
    input: { ...project, mode: PermissionMode.optional(), resumeSessionId: text.optional() },
    output: session,
  }),
  claudeChatSend: req({ input: { ...session, message: text }, output: done }),
  claudeChatStop: req({ input: session, output: done }),

  listSkills: req({ input: project, output: { skills: z.array(SkillEntry) } }),

  specList: req({ input: {}, output: { specs: z.array(SpecRecord) } }),
  specCreate: req({ input: { title: text, content: text }, output: { id: text } }),
  specGet: req({ input: { id: text }, output: SpecRecord }),
  specUpdate: req({ input: { id: text, content: text }, output: done }),
  /** If `specId` is null, no plan is active anymore. */
  setActiveSpec: req({ input: { specId: text.nullable(), title: text.optional() }, output: done }),
  getActiveSpec: req({ input: {}, output: { spec: z.object({ id: text, title: text }).nullable() } }),

  analyzeFeedback: req({
    input: { feedback: text, model: text.optional() },
    output: { summary: text, issues: z.array(FeedbackIssue), specId: text.nullable() },
  }),
};
