/** The git panel: in a session's worktree when a folder is given, else in the project's main checkout. */
import { z } from 'zod';
import { bool, done, folder, num, project, req, text, texts } from './define.ts';

/**
 * Spread into the input of each request below. Both fields are optional, so `{}` is a valid input
 * for requests such as `gitFetch`. When `cwd` is given, paths like `file` and `files` are relative
 * to it, not to the project's root.
 */
const place = { ...project, ...folder };
/**
 * `summary` is required even when `ok` is false, so a failed pull or fetch still has to send a
 * string, or the answer doesn't pass its own check.
 */
const told = { ...done, summary: text };
/**
 * `status` is free text, so a client must cope with values it doesn't know. An empty array is how
 * a checkout without changes passes.
 */
const changedFiles = z.array(z.object({ path: text, status: text }));

/**
 * Only `kind` and `message` are certain. The schema doesn't tie `approvalUrl` to
 * "org-restriction", so check that it is there before offering it. A kind outside this list makes
 * the whole `gitPush` answer invalid, so anything unforeseen has to be sent as "unknown".
 */
export const PushFailure = z.object({
  /** "org-restriction": the organization has yet to approve this app for its repositories, at `approvalUrl`. */
  kind: z.enum(['org-restriction', 'no-token', 'invalid-token', 'no-access', 'unknown']),
  message: text,
  org: text.optional(),
  repo: text.optional(),
  approvalUrl: text.optional(),
});

/**
 * These entries are spread into one table with those of the other subjects, where a later entry
 * replaces an earlier one of the same name, hence the `git` prefix. `gitShowFile` needs both
 * outputs: with `data` an empty string, only `exists` tells an empty file from a missing one.
 * `gitMerge` must send `conflicts` even if there are none, as `[]`.
 */
export const gitRequests = {
  gitStatus: req({ input: place, output: { branch: text, remote: text.optional(), files: changedFiles } }),
  gitLog: req({
    input: { ...place, limit: num.optional(), path: text.optional() },
    output: { commits: z.array(z.object({ hash: text, message: text, author: text, date: num })) },
  }),
  gitDiff: req({ input: { ...place, ref: text.optional(), file: text.optional() }, output: { diff: text } }),
  gitCommitShow: req({ input: { ...place, hash: text }, output: { diff: text } }),
  /** With `to`: its changes since it branched off `from`. Without it: a worktree's changes since `from`, committed or not. */
  gitDiffRange: req({
    input: { ...place, from: text, to: text.optional(), file: text.optional() },
    output: { diff: text },
  }),
  gitDiffRangeFiles: req({ input: { ...place, from: text, to: text.optional() }, output: { files: changedFiles } }),
  gitShowFile: req({ input: { ...place, ref: text, file: text }, output: { data: text, exists: bool } }),
  gitCommit: req({ input: { ...place, message: text, files: texts }, output: { hash: text } }),
  gitAdd: req({ input: { ...place, files: texts }, output: done }),
  gitCheckout: req({ input: { ...place, ref: text }, output: done }),
  gitRevertFile: req({ input: { ...place, file: text }, output: done }),
  gitPull: req({ input: place, output: told }),
  gitPush: req({ input: place, output: { ...told, error: PushFailure.optional() } }),
  gitBranchList: req({ input: place, output: { branches: z.array(z.object({ name: text, current: bool })) } }),
  gitBranchCreate: req({ input: { ...place, name: text, checkout: bool.optional() }, output: done }),
  gitBranchDelete: req({ input: { ...place, name: text, force: bool.optional() }, output: done }),
  gitBranchRename: req({ input: { ...place, oldName: text, newName: text }, output: done }),
  gitFetch: req({ input: place, output: told }),
  gitAmend: req({ input: { ...place, message: text.optional() }, output: { hash: text } }),
  gitUndoCommit: req({ input: place, output: told }),
  gitStash: req({ input: { ...place, message: text.optional() }, output: told }),
  gitStashPop: req({ input: place, output: told }),
  gitStashList: req({ input: place, output: { entries: z.array(z.object({ index: num, message: text })) } }),
  gitMerge: req({ input: { ...place, branch: text }, output: { ...told, conflicts: texts } }),
  gitMergeAbort: req({ input: place, output: done }),
  gitRemoteSet: req({ input: { ...place, url: text }, output: done }),
};
