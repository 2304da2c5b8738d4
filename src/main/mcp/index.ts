/** Tool servers for the user's own apps. Calling or changing one needs the user's permission first, because some of them are programs. */
import { resolve } from 'node:path';
import { APP_CALLS } from '../../shared/calls/apps/index.ts';
import { reaper } from '../base/reaper.ts';
import type { Caller } from '../calls/index.ts';
import { confineAt, expandTilde, requestRights } from '../daemon/index.ts';
import { DEFAULT_LOCAL_ID } from '../identities/index.ts';
import { type AppCalls, type Capability, perShell, type Shell, tell } from '../shell/index.ts';
import { binariesRoot, bundledEnv, resolveBundledBinary, whenToolReady } from '../tools/index.ts';
import { MCP_CATALOG } from './catalogue.ts';
import { McpManager } from './manager.ts';

const managers = perShell(
  (shell) =>
    new McpManager({
      openExternal: (url) => void shell.platform.system.openExternal(url).catch(() => {}), // the result contains the address
      async prepareSpawn(name, given, { name: server, cwd = process.cwd(), env }) {
        const failure = await whenToolReady(binariesRoot(), name);
        if (failure) throw new Error(failure);
        // People copy commands from instructions for a shell: "node ~/calendar/server.js".
        const [command = '', ...args] = [resolveBundledBinary(name), ...given].map((word) => expandTilde(word));
        const own = bundledEnv(binariesRoot(), process.env.PATH);
        const starter = { origin: `tool server "${server}"` }; // the server is shared by all apps
        const confined = await confineAt(shell, starter, resolve(cwd), [command, ...args], { ...own, ...env });
        return { command, args, env: own, confined };
      },
    }),
);

/** Whether any tool call is in progress. */
export const isToolCalled = (shell: Shell): boolean => managers.of(shell).isCalling;

/** The servers, for apps that the user has granted this right. */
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
  'mcp.openSettings'(caller, _, shell) {
    const own = caller.kind === 'page' ? caller.page.window : null;
    const window = own ?? shell.windows.ofIdentity(caller.identity.id)[0];
    if (window) void tell(window, 'vantle:run-command', 'mcp', false);
  },
};

export const mcp: Capability = {
  name: 'tool servers',
  start: (shell) => reaper.onSweep(() => managers.of(shell).dispose()),
  calls,
  /** The servers have the keys and sign-ins of the user who added them. Only apps of the first account use them. */
  accountDeleted({ localId }, shell) {
    if (localId === DEFAULT_LOCAL_ID) managers.of(shell).removeAll();
  },
  commands: {
    'mcp-list': ({ shell }) => ({ servers: managers.of(shell).listServers() }),
    async 'mcp-remove'({ shell }, { name }) {
      await managers.of(shell).removeServer(String(name));
      return { ok: true };
    },
    'mcp-catalog': () => ({ entries: MCP_CATALOG }),
    'mcp-add'({ shell }, config) {
      const { success, data } = APP_CALLS['mcp.addServer'].takes().safeParse({ config });
      return success ? managers.of(shell).addServer(data.config) : { ok: false, error: 'This is not a tool server.' };
    },
    'mcp-auth': ({ shell }, { name }) => managers.of(shell).auth(String(name)),
  },
};
