/** Agents, terminals and development servers that run for a project. */
import { z } from 'zod';
import { bool, done, num, project, req, text, texts } from './define.ts';

/**
 * Sizes count from 1: 0, negative and fractional values are rejected before a terminal is resized,
 * so `{ cols: 0 }` fails on `cols` while 1 passes.
 */
const atLeastOne = z.int().min(1);

/** The session's own server, or the project's if there is no session. */
const whichServer = { compositeId: text.optional(), ...project };

/**
 * The id that `spawnAgent` returns is what `killAgent` takes, and the `pty` requests share a
 * `sessionId` from `ptyCreate` in the same way; the two lists call it `id`. A development server
 * has no id of its own. Starting, stopping, reading its status and opening it in the browser app
 * all spread `whichServer`, so they pick the server by the same rule and must keep doing so. A
 * nullable field such as `port` has to be present in the answer, as null if need be, whereas an
 * optional one may be missing.
 */
export const processRequests = {
  spawnAgent: req({ input: { ...project, type: text, args: texts.optional() }, output: { agentId: text } }),
  killAgent: req({ input: { agentId: text }, output: done }),
  listAgents: req({ input: {}, output: { agents: z.array(z.object({ id: text, type: text, running: bool })) } }),

  ptyCreate: req({ input: { ...project, agentType: text, args: texts.optional() }, output: { sessionId: text } }),
  ptyWrite: req({ input: { sessionId: text, data: text }, output: done }),
  ptyResize: req({ input: { sessionId: text, cols: atLeastOne, rows: atLeastOne }, output: done }),
  ptyKill: req({ input: { sessionId: text }, output: done }),
  ptyList: req({ input: {}, output: { sessions: z.array(z.object({ id: text, agentType: text, running: bool })) } }),
  ptyBuffer: req({ input: { sessionId: text }, output: { data: text, cursor: num } }),

  startDevServer: req({
    input: { ...whichServer, worktreePath: text.optional() },
    /** `portBound` is false if the server is running but not responding yet. */
    output: { port: num, pid: num, portBound: bool.optional(), recentOutput: text.optional() },
  }),
  stopDevServer: req({ input: whichServer, output: done }),
  devServerStatus: req({
    input: whichServer,
    output: {
      running: bool,
      port: num.nullable(),
      lastError: text.nullable(),
      lastErrorAt: num.nullable(),
      cwd: text.nullable(),
    },
  }),
  openCurrentDevInBrowserApp: req({
    input: whichServer,
    output: { tunnelUrl: text, deviceCount: num, pushFallback: bool },
  }),
  listDevServers: req({
    input: {},
    output: {
      servers: z.array(
        z.object({
          compositeId: text.nullable(),
          port: num,
          status: z.enum(['starting', 'running', 'stopping', 'stopped', 'failed']),
          cwd: text.nullable(),
        }),
      ),
    },
  }),
};
