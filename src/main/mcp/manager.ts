/** The servers of tools that the user has, for all apps: kept in one file, each with one live connection at most. */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type {
  McpAnswer,
  McpAuthAnswer,
  McpCallContentPart,
  McpCallResult,
  McpServerConfig,
  McpServerInfo,
  McpToolInfo,
} from '../../shared/calls/apps/mcp.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { quibDir } from '../base/paths.ts';
import type { Connection, PrepareSpawn } from './connection.ts';

export type McpManagerOptions = {
  prepareSpawn: PrepareSpawn;
  /** Opens an address in the user's browser. */
  openExternal(url: string): void;
  folder?: () => string;
  /** How long a server may take to start. Some programs are downloaded first. */
  connectMs?: number;
  /** How long a call may take. Some tools run for a long time. */
  callMs?: number;
  consentMs?: number;
};

type Pooled = { opening: Promise<Connection>; connection: Connection | null; ending: AbortController };

const storedServers = z.object({
  servers: z.array(z.looseObject({ name: z.string().min(1), transport: z.string().catch('http') })),
});
/** The folder with a subfolder for each server's sign-in. */
const SIGN_INS = 'oauth';
const SILENT_REDIRECT = 'http://127.0.0.1:0/callback';
const never = new AbortController().signal;

const configFolder = (): string => process.env.QUIB_VANTLE_MCP_CONFIG_DIR || join(quibDir(), 'mcp');
const connections = () => import('./connection.ts');

export class McpManager {
  readonly #options: Required<McpManagerOptions>;
  readonly #pool = new Map<string, Pooled>();
  readonly #signingIn = new Map<string, { answer: Promise<McpAuthAnswer>; ending: AbortController }>();
  #servers: Map<string, McpServerConfig> | null = null;

  constructor(options: McpManagerOptions) {
    this.#options = {
      folder: configFolder,
      connectMs: 120_000,
      callMs: 6 * 60 * 60_000,
      consentMs: 300_000,
      ...options,
    };
  }

  listServers(): McpServerInfo[] {
    return [...this.#registry().values()].map(({ name, transport }) => {
      const connection = this.#pool.get(name)?.connection;
      return {
        name,
        transport,
        status: connection ? 'connected' : 'disconnected',
        authState: 'none',
        ...(connection?.toolCount !== undefined && { toolCount: connection.toolCount }),
      };
    });
  }

  addServer(config: McpServerConfig): McpAnswer {
    if (!config.name) return { ok: false, error: 'Server name is required' };
    this.#disconnect(config.name);
    this.#registry().set(config.name, config);
    this.#save();
    return { ok: true };
  }

  async removeServer(name: string): Promise<void> {
    this.#disconnect(name);
    const config = this.#registry().get(name);
    if (!config) return;
    this.#registry().delete(name);
    this.#save();
    if (config.transport !== 'stdio') await (await this.#provider(config))?.forget();
  }

  /** Prepares for the next user, who must not get the servers or any of their keys and sign-ins. */
  removeAll(): void {
    for (const name of this.#registry().keys()) this.#disconnect(name);
    this.#registry().clear();
    this.#save();
    rmSync(join(this.#options.folder(), SIGN_INS), { recursive: true, force: true });
  }

  updateServer(name: string, config: McpServerConfig): McpAnswer {
    if (!config.name) return { ok: false, error: 'Server name is required' };
    this.#disconnect(name);
    if (config.name !== name) this.#registry().delete(name);
    return this.addServer(config);
  }

  /** Checks whether the server responds. If it requires a sign-in, opens the user's browser and waits for the result. */
  auth(name: string): Promise<McpAuthAnswer> {
    const config = this.#registry().get(name);
    if (!config) return Promise.resolve({ ok: false, error: `Unknown MCP server: ${name}` });
    const known = this.#signingIn.get(name);
    if (known) return known.answer;
    const ending = new AbortController();
    const answer = this.#auth(config, ending.signal).finally(() => {
      if (this.#signingIn.get(name)?.ending === ending) this.#signingIn.delete(name);
    });
    this.#signingIn.set(name, { answer, ending });
    return answer;
  }

  async listTools(server: string): Promise<McpToolInfo[]> {
    return (await this.#living(server)).listTools();
  }

  /** Calls a tool. Never rejects, and never sends a call twice. `signal` cancels the call when nobody is waiting for it anymore. */
  async call(
    server: string,
    tool: string,
    args: Record<string, unknown> = {},
    signal: AbortSignal = never,
  ): Promise<McpCallResult> {
    let connection: Connection;
    try {
      connection = await this.#living(server);
    } catch (error) {
      return { ok: false, content: [], error: `Could not connect to ${server}: ${textOf(error)}` };
    }
    try {
      const { content, isError } = await connection.call(tool, args, { callMs: this.#options.callMs, signal });
      const parts = Array.isArray(content) ? content.map(partOf) : [];
      return { ok: isError !== true, content: parts, ...(isError === true && { isError }) };
    } catch (error) {
      const { isFromServer } = await connections();
      if (!isFromServer(error) && !signal.aborted) this.#retire(server, connection);
      return { ok: false, content: [], error: textOf(error) };
    }
  }

  get isCalling(): boolean {
    return [...this.#pool.values()].some(({ connection }) => connection?.isCalling);
  }

  async dispose(): Promise<void> {
    const ending = [...this.#pool.values()].map(({ connection }) => connection?.close());
    for (const name of [...this.#pool.keys()]) this.#disconnect(name);
    await Promise.all(ending);
  }

  async #auth(config: McpServerConfig, signal: AbortSignal): Promise<McpAuthAnswer> {
    const { name } = config;
    const { signIn, FileOAuthProvider, startLoopback, UnauthorizedError } = await connections();
    const look = async (): Promise<McpAuthAnswer> => {
      const known = this.#pool.get(name)?.connection;
      if (known) this.#retire(name, known);
      await (await this.#connect(name)).listTools();
      return { ok: true };
    };
    try {
      return await look();
    } catch (error) {
      if (config.transport === 'stdio' || !(error instanceof UnauthorizedError))
        return { ok: false, error: textOf(error) };
    }
    const { openExternal, prepareSpawn, connectMs, consentMs } = this.#options;
    const loopback = await startLoopback();
    signal.addEventListener('abort', loopback.close);
    if (signal.aborted) loopback.close();
    const provider = new FileOAuthProvider({
      folder: this.#signInFolder(name),
      server: config.url ?? '',
      redirectUrl: loopback.redirectUrl,
      open: openExternal,
    });
    try {
      // The server compares the redirect address with the one we registered at the last sign-in. The port has changed, so register again.
      await provider.invalidateCredentials('all');
      // Listen before the sign-in starts: some browsers return before the library has reported that it needs one.
      const code = loopback.waitForCode(consentMs, provider.state());
      code.catch(() => {});
      await signIn(config, { prepareSpawn, provider, connectMs, signal, code });
      return await look();
    } catch (error) {
      const { lastAuthUrl } = provider;
      return { ok: false, error: textOf(error), ...(lastAuthUrl && { authorizationUrl: lastAuthUrl }) };
    } finally {
      loopback.close();
    }
  }

  /** A connection that was just checked, so that a call can start on it. */
  async #living(name: string): Promise<Connection> {
    const connection = await this.#connect(name);
    if (await connection.isAlive()) return connection;
    this.#retire(name, connection);
    return this.#connect(name);
  }

  /** Connects to a server. Concurrent callers share one connection. */
  #connect(name: string): Promise<Connection> {
    const known = this.#pool.get(name);
    if (known) return known.opening;
    const config = this.#registry().get(name);
    if (!config) return Promise.reject(new Error(`Unknown MCP server: ${name}`));
    const ending = new AbortController();
    const forget = () => {
      if (this.#pool.get(name) === pooled) this.#pool.delete(name);
    };
    const open = async () => {
      const { Connection } = await connections();
      const { prepareSpawn, connectMs } = this.#options;
      const provider = await this.#provider(config);
      return Connection.open(config, { prepareSpawn, provider, connectMs, signal: ending.signal, closed: forget });
    };
    const pooled: Pooled = { opening: open(), connection: null, ending };
    this.#pool.set(name, pooled);
    pooled.opening.then((connection) => {
      if (ending.signal.aborted) void connection.close();
      else pooled.connection = connection;
    }, forget);
    return pooled.opening;
  }

  #disconnect(name: string): void {
    this.#signingIn.get(name)?.ending.abort();
    this.#signingIn.delete(name);
    const pooled = this.#pool.get(name);
    this.#pool.delete(name);
    pooled?.ending.abort();
    void pooled?.connection?.close();
  }

  #retire(name: string, connection: Connection): void {
    if (this.#pool.get(name)?.connection === connection) this.#pool.delete(name);
    connection.retire();
  }

  /** What the library needs to sign in. Null for a program, whose keys are in its environment. */
  async #provider({ name, transport, url = '' }: McpServerConfig) {
    if (transport === 'stdio') return null;
    const { FileOAuthProvider } = await connections();
    return new FileOAuthProvider({
      folder: this.#signInFolder(name),
      server: url,
      redirectUrl: SILENT_REDIRECT,
    });
  }

  #signInFolder(name: string): string {
    return join(this.#options.folder(), SIGN_INS, name.replace(/[^A-Za-z0-9_-]/g, '_'));
  }

  #registry(): Map<string, McpServerConfig> {
    this.#servers ??= new Map(
      readJson(this.#file(), (value) => storedServers.parse(value))?.servers.map((one) => [one.name, one]),
    );
    return this.#servers;
  }

  #save(): void {
    const servers = [...this.#registry().values()];
    writeJsonAtomic(this.#file(), { servers }, { secret: true, precious: true, indent: 2 });
  }

  #file(): string {
    return join(this.#options.folder(), 'servers.json');
  }
}

function partOf(part: unknown): McpCallContentPart {
  const { type, text, data, mimeType, resource } = Object(part) as Record<string, unknown>;
  if (type === 'text') return { type, text: String(text ?? '') };
  if (type === 'image') return { type, data: String(data ?? ''), mimeType: String(mimeType ?? 'image/png') };
  if (type === 'resource') return { type, text: JSON.stringify(resource ?? part), mimeType: 'application/json' };
  return { type: 'json', text: JSON.stringify(part), mimeType: 'application/json' };
}

/** The library's own message, such as "MCP error -32000: Connection closed". */
const textOf = (error: unknown): string =>
  (error instanceof Error ? error.message : String(error))
    .replace(/^MCP error -?\d+: /, '')
    .replace(/^Connection closed$/, 'The server stopped before it answered');
