/** Terminals on the user's computer, each in its own window. An app that can run a shell can open one. */
import { z } from 'zod';
import { call } from '../declared.ts';

const rule = { from: ['page', 'task', 'device'], accounts: 'first', grant: 'process' } as const;
const options = () =>
  z.object({
    /** The program to run with `args`; defaults to the user's shell. */
    cmd: z.string().min(1).optional(),
    args: z.array(z.string()).default([]),
    cwd: z.string().optional(),
    title: z.string().optional(),
  });

export const terminal = {
  'terminal.open': call<{ id: string }>()({ ...rule, takes: options }),
  /** Answers when the program has exited. */
  'terminal.run': call<{ id: string; exitCode: number | null }>()({ ...rule, takes: options }),
  'terminal.write': call<void>()({ ...rule, takes: () => z.object({ id: z.string(), data: z.string() }) }),
  'terminal.close': call<void>()({ ...rule, takes: () => z.object({ id: z.string() }) }),
};
