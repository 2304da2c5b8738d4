/** Servers of tools for the user's own apps. Whoever calls or changes one needs the user's word first: some are programs. */
import { reaper } from '../base/reaper.ts';
import type { Caller } from '../calls/index.ts';
import { requestRights } from '../daemon/index.ts';
import { type AppCalls, type Capability, perShell, type Shell } from '../shell/index.ts';
import { binariesRoot, bundledEnv, resolveBundledBinary, whenToolReady } from '../tools/index.ts';
import { MCP_CATALOG } from './catalogue.ts';
import { McpManager } from './manager.ts';

const managers = perShell(
  ({ platform: { system } }) =>
    new McpManager({
      openExternal: (url) => void system.openExternal(url).catch(() => {}), // the answer names the address
      async prepareSpawn(command, args) {
        const failure = await whenToolReady(binariesRoot(), command);
        if (failure) throw new Error(failure);
        return {
          command: resolveBundledBinary(command),
          args,
          env: bundledEnv(binariesRoot(), process.env.PATH),
        };
      },
    }),
);

/** Whether a tool is at work for somebody. */
export const isToolCalled = (shell: Shell): boolean => managers.of(shell).isCalling;

/** For those that have the user's word. */
async function allowed(shell: Shell, caller: Caller): Promise<McpManager> {
  await requestRights(shell, caller, { mcp: true });
  return managers.of(shell);
}

const calls: AppCalls = {
  'mcp.listServers': (_caller, _, shell) => ({ servers: managers.of(shell).listServers() }),
  'mcp.addServer': async (caller, { config }, shell) => (await allowed(shell, caller)).addServer(config),
  'mcp.removeServer': async (caller, { name }, shell) => (await allowed(shell, caller)).removeServer(name),
  'mcp.updateServer': async (caller, { name, config }, shell) =>
    (await allowed(shell, caller)).updateServer(name, config),
  'mcp.auth': async (caller, { name }, shell) => (await allowed(shell, caller)).auth(name),
  'mcp.listTools': async (caller, { server }, shell) => ({
    tools: await (await allowed(shell, caller)).listTools(server),
  }),
  'mcp.call': async (caller, { server, tool, args }, shell) =>
    (await allowed(shell, caller)).call(server, tool, args ?? {}, caller.gone),
  'mcp.catalog': () => ({ entries: MCP_CATALOG }),
  'mcp.openSettings': () => {}, // they stand in the frame's own menu
};

export const mcp: Capability = {
  name: 'tool servers',
  start: (shell) => reaper.onSweep(() => managers.of(shell).dispose()),
  calls,
  commands: {
    'mcp-list': ({ shell }) => ({ servers: managers.of(shell).listServers() }),
    async 'mcp-remove'({ shell }, { name }) {
      await managers.of(shell).removeServer(String(name));
      return { ok: true };
    },
  },
};
