/** A server of tools on the web that wants a sign-in, and takes each token that renews one a single time. */
import { randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

export type ToolSite = Awaited<ReturnType<typeof startToolSite>>;

export async function startToolSite() {
  const clients = new Map<string, string>();
  const codes = new Map<string, string>();
  const renewing = new Map<string, boolean>();
  const sessions = new Set<string>();
  const valid = new Set<string>();
  const site = {
    url: '',
    /** The sign-in site, which browsers treat as a different one. */
    accounts: '',
    /** Names of the tools called so far. */
    calls: [] as string[],
    /** One line per request: its host, whether it had "Authorization", and its "X-Key". */
    keys: [] as string[],
    renewals: 0,
    /** Lets pending calls of the tool "wait" finish. */
    release: () => {},
    expire: () => valid.clear(),
    /** Simulates a server restart: users are kept, sessions are lost. */
    restart: () => sessions.clear(),
    close: () => {
      server.closeAllConnections();
      server.close();
    },
  };

  const json = (response: ServerResponse, status: number, value: unknown, headers = {}) =>
    void response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(value));
  const newTokens = () => {
    const [access_token, refresh_token] = [randomUUID(), randomUUID()];
    valid.add(access_token);
    renewing.set(refresh_token, true);
    return { access_token, refresh_token, token_type: 'Bearer', expires_in: 3600 };
  };

  async function answerTool(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!valid.has(request.headers.authorization?.replace('Bearer ', '') ?? ''))
      return json(response, 401, {}, { 'www-authenticate': 'Bearer' });
    if (request.method !== 'POST') return void response.writeHead(405).end();
    const { id, method, params } = JSON.parse(await text(request)) as {
      id?: number;
      method: string;
      params: { name: string; protocolVersion: string };
    };
    const session = String(request.headers['mcp-session-id'] ?? '');
    if (method !== 'initialize' && !sessions.has(session)) return json(response, 404, {});
    if (id === undefined) return void response.writeHead(202).end();
    const answer = (result: unknown, headers = {}) =>
      response
        .writeHead(200, { 'content-type': 'text/event-stream', ...headers })
        .end(`data: ${JSON.stringify({ jsonrpc: '2.0', id, result })}\n\n`);
    if (method === 'initialize') {
      const own = randomUUID();
      sessions.add(own);
      const { protocolVersion } = params;
      answer(
        { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'site', version: '1' } },
        { 'mcp-session-id': own },
      );
    } else if (method === 'ping') answer({});
    else if (method === 'tools/list') answer({ tools: [{ name: 'say', inputSchema: { type: 'object' } }] });
    else {
      const { name } = params;
      site.calls.push(name);
      const said = {
        content: [
          { type: 'text', text: name },
          { type: 'audio', data: 'AA==' },
        ],
      };
      if (name === 'break') {
        response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: {"json');
        setTimeout(() => response.destroy(), 20);
      } else if (name === 'wait') site.release = () => void answer(said);
      else answer(said);
    }
  }

  const server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, site.url);
    const { host, authorization = '', 'x-key': key = '' } = request.headers;
    site.keys.push(`${host} ${authorization && 'token'}${key}`);
    if (pathname === '/mcp') return answerTool(request, response);
    if (pathname === '/.well-known/oauth-protected-resource/mcp')
      return json(response, 200, { resource: `${site.url}/mcp`, authorization_servers: [site.accounts] });
    if (pathname === '/.well-known/oauth-authorization-server')
      return json(response, 200, {
        issuer: site.accounts,
        authorization_endpoint: `${site.accounts}/authorize`,
        token_endpoint: `${site.accounts}/token`,
        registration_endpoint: `${site.accounts}/register`,
        response_types_supported: ['code'],
        code_challenge_methods_supported: ['S256'],
        token_endpoint_auth_methods_supported: ['none'],
      });
    if (pathname === '/register') {
      const client = JSON.parse(await text(request)) as { redirect_uris: string[] };
      const client_id = randomUUID();
      clients.set(client_id, client.redirect_uris[0]!);
      return json(response, 201, { ...client, client_id });
    }
    if (pathname === '/authorize') {
      const back = searchParams.get('redirect_uri')!;
      if (clients.get(searchParams.get('client_id')!) !== back)
        return json(response, 400, { error: 'invalid_request' });
      const code = randomUUID();
      codes.set(code, back);
      const location = `${back}?code=${code}&state=${searchParams.get('state')}`;
      return void response.writeHead(302, { location }).end();
    }
    if (pathname === '/token') {
      const given = new URLSearchParams(await text(request));
      if (given.get('grant_type') === 'authorization_code')
        return codes.delete(given.get('code')!)
          ? json(response, 200, newTokens())
          : json(response, 400, { error: 'invalid_grant' });
      site.renewals++;
      const token = given.get('refresh_token')!;
      if (renewing.get(token)) {
        renewing.set(token, false);
        return json(response, 200, newTokens());
      }
      valid.clear(); // a reused token looks stolen
      renewing.clear();
      return json(response, 400, { error: 'invalid_grant' });
    }
    response.writeHead(404).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  [site.url, site.accounts] = [`http://127.0.0.1:${port}`, `http://localhost:${port}`];
  return site;
}
