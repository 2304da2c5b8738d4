/** Programs that the user lets a web app run. They belong to its site: a page that was loaded anew finds them by their ids. */
import { z } from 'zod';
import { call, everyKind, topic } from '../declared.ts';

const rule = { from: everyKind, accounts: 'first' } as const;
const named = { ...rule, grant: null } as const;

export const processCalls = {
  'process.spawn': call<{ id: string; pid: number | null }>()({
    ...rule,
    grant: 'process',
    takes: () =>
      z.object({
        cmd: z.string(),
        args: z.array(z.string()).default([]),
        opts: z
          .object({
            cwd: z.string().optional(),
            env: z.record(z.string(), z.string().nullish()).optional(),
            replaceEnv: z.boolean().optional(),
            detached: z.boolean().optional(),
            treeKill: z.boolean().optional(),
            sandbox: z
              .object({
                projectId: z.string(),
                mode: z.enum(['edit', 'yolo', 'claude-plan']),
                projectDir: z.string().optional(),
              })
              .optional(),
          })
          .default({}),
      }),
  }),
  'process.write': call<void>()({ ...named, takes: () => z.object({ id: z.string(), data: z.string() }) }),
  'process.closeStdin': call<void>()({ ...named, takes: () => z.object({ id: z.string() }) }),
  'process.kill': call<void>()({
    ...named,
    takes: () =>
      z.object({
        id: z.string(),
        signal: z
          .string()
          .regex(/^SIG[A-Z0-9]+$/)
          .optional(),
      }),
  }),
};

/** The key of each is a program's id. The end event follows all output. */
export const processTopics = {
  'process.stdout': topic<{ chunk: string }>()(named),
  'process.stderr': topic<{ chunk: string }>()(named),
  'process.error': topic<{ err: string }>()(named),
  'process.exit': topic<{ code: number | null }>()(named),
};
