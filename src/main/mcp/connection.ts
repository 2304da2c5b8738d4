/** A live connection to one server. This file is loaded when the first one is needed, because the library takes 190 ms. */
import { UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { SSEClientTransport, SseError } from '@modelcontextprotocol/sdk/client/sse.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { EmptyResultSchema, ErrorCode, McpError } from '@modelcontextprotocol/sdk/types.js';
import { z } from 'zod';
import type { McpServerConfig, McpToolInfo } from '../../shared/calls/apps/mcp.ts';
import type { ConfinedProgram } from '../sandbox/index.ts';
import { ProgramTransport } from './program.ts';
import type { FileOAuthProvider } from './sign-in.ts';
import { fetchFor } from './web.ts';

export { UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js';
export { FileOAuthProvider, startLoopback } from './sign-in.ts';

/** If the program belongs to a project, `confined` starts it there under the project's account. */
export type PrepareSpawn = (
  command: string,
  args: readonly string[],
  config: McpServerConfig,
) => Promise<{
  command: string;
  args: readonly string[];
  env: Readonly<Record<string, string>>;
  confined?: ConfinedProgram | null;
}>;

const LIST_MS = 60_000;
const PING_MS = 10_000;
const MOST_PAGES = 20;
/** Our environment variables that a program gets. None of them can contain a secret. */
const HARMLESS =
  /^(HOME|LANG|LC_\w+|LOGNAME|PATH|SHELL|TERM|TMPDIR|TZ|USER|XDG_\w+|DISPLAY|WAYLAND_DISPLAY|(https?|no|all)_proxy|NODE_EXTRA_CA_CERTS|SSL_CERT_(FILE|DIR)|APPDATA|LOCALAPPDATA|HOMEDRIVE|HOMEPATH|USERNAME|USERPROFILE|PROGRAMFILES|PROCESSOR_ARCHITECTURE|SYSTEMDRIVE|SYSTEMROOT|TEMP)$/i;

const toolPage = z.looseObject({
  tools: z.array(
    z.looseObject({ name: z.string(), description: z.string().nullish(), inputSchema: z.unknown().optional() }),
  ),
  nextCursor: z.string().nullish(),
});
/** A tool's result, which may contain anything. */
const callResult = z.looseObject({ content: z.unknown().optional(), isError: z.unknown().optional() });
export type CallResult = z.infer<typeof callResult>;

/** How long to wait for a server that never responds. `signal` ends the wait at once. */
type Patience = { connectMs: number; signal: AbortSignal };
type Ways = { prepareSpawn: PrepareSpawn; provider: FileOAuthProvider | null };

export class Connection {
  toolCount: number | undefined;
  readonly #client: Client;
  readonly #transport: Transport;
  #calls = 0;
  #isRetired = false;
  #look: Promise<boolean> | null = null;

  /** Calls `closed` when the connection ends, for whatever reason. Rejects with an `UnauthorizedError` if the user has to sign in. */
  static async open(config: McpServerConfig, options: Ways & Patience & { closed: () => void }): Promise<Connection> {
    const transport = await transportFor(config, options);
    const client = await connect(transport, options);
    const connection = new Connection(client, transport);
    client.onclose = options.closed;
    client.onerror = (error) => {
      // If a stream can't be resumed, its response is lost and the caller would wait forever, so close the connection.
      if (error instanceof SseError || /^Maximum reconnection attempts/.test(error.message)) void client.close();
    };
    return connection;
  }

  private constructor(client: Client, transport: Transport) {
    this.#client = client;
    this.#transport = transport;
  }

  get isCalling(): boolean {
    return this.#calls > 0;
  }

  /**
   * Whether the server still responds. Programs report when they exit, but a remote server may have restarted, or the sign-in may have
   * expired, unnoticed. Checked before each call, since a call is never sent twice.
   */
  isAlive(): Promise<boolean> {
    if (this.#transport instanceof ProgramTransport) return Promise.resolve(true);
    this.#look ??= this.#client
      .request({ method: 'ping' }, EmptyResultSchema, { timeout: PING_MS })
      .then(() => true, isFromServer) // a busy server, or one that doesn't know "ping", is still alive
      .finally(() => {
        this.#look = null;
      });
    return this.#look;
  }

  async listTools(): Promise<McpToolInfo[]> {
    const all: McpToolInfo[] = [];
    let cursor: string | undefined;
    for (let page = 0; page < MOST_PAGES; page++) {
      const params = cursor === undefined ? {} : { cursor };
      const list = { method: 'tools/list', params };
      const { tools, nextCursor } = await this.#client
        .request(list, toolPage, { timeout: LIST_MS })
        .catch((error: Error) => {
          throw error.name === 'ZodError' ? new Error('The server did not return a list of tools') : error;
        });
      for (const { name, description, inputSchema } of tools)
        all.push({ name, ...(description && { description }), inputSchema });
      if (!nextCursor) break;
      cursor = nextCursor;
    }
    this.toolCount = all.length;
    return all;
  }

  async call(
    tool: string,
    args: Record<string, unknown>,
    { callMs, signal }: { callMs: number; signal: AbortSignal },
  ): Promise<CallResult> {
    this.#calls++;
    try {
      const call = { method: 'tools/call' as const, params: { name: tool, arguments: args } };
      return await this.#client.request(call, callResult, { timeout: callMs, signal });
    } finally {
      this.#calls--;
      if (this.#isRetired) this.retire();
    }
  }

  /** Accepts no new calls. The connection closes when the last running one has finished. */
  retire(): void {
    this.#isRetired = true;
    if (this.#calls === 0) void this.close();
  }

  async close(): Promise<void> {
    await this.#client.close().catch(() => {});
  }
}

/** Resolves when the server has issued a token for `code`, which the user's browser brings back. `provider` stores the token. */
export async function signIn(
  config: McpServerConfig,
  { code, ...options }: Ways & Patience & { code: Promise<string> },
): Promise<void> {
  const transport = await transportFor(config, options);
  try {
    await (await connect(transport, options)).close();
  } catch (error) {
    if (!(error instanceof UnauthorizedError) || !('finishAuth' in transport)) throw error;
    await (transport as StreamableHTTPClientTransport | SSEClientTransport).finishAuth(await code);
  }
}

/** Whether the server is still reachable after a failed call: it returned the error itself, or the call just timed out. */
export const isFromServer = (error: unknown): boolean =>
  error instanceof McpError && error.code !== ErrorCode.ConnectionClosed;

async function connect(transport: Transport, { connectMs, signal }: Patience): Promise<Client> {
  const client = new Client({ name: 'quib-vantle', version: '1.0.0' });
  const limit = AbortSignal.any([signal, AbortSignal.timeout(connectMs)]);
  const givenUp = Promise.withResolvers<never>();
  const giveUp = () => givenUp.reject(new Error(signal.aborted ? 'It was removed' : 'It isn’t responding'));
  limit.addEventListener('abort', giveUp);
  if (limit.aborted) giveUp();
  try {
    await Promise.race([client.connect(transport, { timeout: connectMs + 1000 }), givenUp.promise]);
    return client;
  } catch (error) {
    await transport.close().catch(() => {});
    const why = transport instanceof ProgramTransport ? transport.lastWords : '';
    if (error instanceof McpError && error.code === ErrorCode.ConnectionClosed)
      throw new Error(`It stopped right away${why && `: ${why}`}`);
    throw error;
  } finally {
    limit.removeEventListener('abort', giveUp);
  }
}

async function transportFor(config: McpServerConfig, { prepareSpawn, provider }: Ways): Promise<Transport> {
  const { name, transport, command, args = [], cwd, env = {}, url, headers = {} } = config;
  if (transport === 'stdio') {
    if (!command) throw new Error(`MCP server "${name}" has no command`);
    const { confined = null, ...prepared } = await prepareSpawn(command, args, config);
    const ours = Object.entries(process.env).filter(([key, value]) => value !== undefined && HARMLESS.test(key));
    return new ProgramTransport({
      name,
      command: prepared.command,
      args: prepared.args,
      cwd,
      env: { ...(Object.fromEntries(ours) as Record<string, string>), ...prepared.env, ...env },
      confined,
    });
  }
  if (!url) throw new Error(`MCP server "${name}" has no url`);
  const server = new URL(url);
  const filled = Object.entries(headers).map(([key, value]) => [key, fill(value, env)]);
  const options = {
    fetch: fetchFor(server, Object.fromEntries(filled) as Record<string, string>),
    ...(provider && { authProvider: provider }),
  };
  return transport === 'sse'
    ? new SSEClientTransport(server, options)
    : new StreamableHTTPClientTransport(server, options);
}

/** Replaces each `${NAME}`, so that keys can be kept in the server's environment, or in ours, instead of in the headers. */
export const fill = (value: string, env: Readonly<Record<string, string>>): string =>
  value.replace(/\$\{(\w+)\}/g, (_, name: string) => (Object.hasOwn(env, name) ? env[name] : process.env[name]) ?? '');
