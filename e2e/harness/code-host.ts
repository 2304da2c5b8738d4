/** A code host with a repository "/shop.git" for people who have signed in at the service's page for devices. */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import { request } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import type { Service } from '../../service/service.ts';
import { processesNaming } from './app.ts';

const MAKE = `git init -q work && cd work && echo bread > list && git add list
git -c user.name=Ada -c user.email=ada@quibnet.test commit -qm List
cd .. && git clone -q --bare work shop.git && git -C shop.git update-server-info`;

export type CodeHost = {
  origin: string;
  /** The service whose device page users sign in on. */
  service: Service | null;
  /** Processes that exposed the token on their command line while it was in use. */
  told: number[];
  /** Enters a device code as a user does on the device page. */
  enter(code: string): Promise<unknown>;
} & Disposable;

export async function startCodeHost(folder: string): Promise<CodeHost> {
  execFileSync('sh', ['-ec', MAKE], { cwd: folder });
  const tokens: string[] = [];
  const ask = async (path: string, body: string): Promise<string> => {
    const asked = request({
      host: '127.0.0.1',
      port: host.service!.host.port,
      path,
      method: 'POST',
      headers: { host: 'code.quibnet.test' },
      rejectUnauthorized: false,
    });
    asked.end(body);
    const [reply] = (await once(asked, 'response')) as [IncomingMessage];
    return text(reply);
  };
  const server = createServer(async (asked, response) => {
    const path = asked.url!.split('?')[0]!;
    if (asked.method === 'POST') {
      const reply = await ask(path, await text(asked));
      tokens.push(...(/code_\w+/.exec(reply) ?? []));
      return response.end(reply);
    }
    const [name, token = ''] = Buffer.from(asked.headers.authorization?.slice(6) ?? '', 'base64')
      .toString()
      .split(':');
    if (name !== 'x-access-token' || !tokens.includes(token))
      return response.writeHead(401, { 'www-authenticate': 'Basic realm="code"' }).end();
    host.told.push(...processesNaming(token));
    try {
      response.end(readFileSync(join(folder, path)));
    } catch {
      response.writeHead(404).end();
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const host: CodeHost = {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    service: null,
    told: [],
    enter: (code) => ask('/login/device', new URLSearchParams({ code }).toString()),
    [Symbol.dispose]: () => void server.close(),
  };
  return host;
}
