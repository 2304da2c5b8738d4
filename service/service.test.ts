/*
 * Starts the whole service in this process and talks to it over HTTPS as a client would. A test
 * must assign the shared `service` before it calls a helper, because the helpers take the port and
 * the certificate authority from it. Tokens come from the sign-in form or directly from `signIn`,
 * and go back as a cookie for pages or as a bearer token for the API. Tests that pass `file` keep
 * data on disk, so they can restart the service or search what remains there.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { get } from 'node:http';
import { request } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { type Service, startService } from './service.ts';

const folder = mkdtempSync(join(tmpdir(), 'service-'));
const file = join(folder, 'service.json');
let service: Service;
afterEach(() => service.close());
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** A client that trusts only the service's own authority. */
function ask(
  path: string,
  {
    host = 'quibnet.test',
    body,
    headers = {},
  }: { host?: string; body?: string; headers?: Record<string, string> } = {},
) {
  return new Promise<{ status?: number; cookie: string; location?: string; text: string }>((resolve, reject) => {
    const { port, ca } = service.host;
    request(
      {
        host: '127.0.0.1',
        port,
        ca,
        servername: host,
        path,
        method: body === undefined ? 'GET' : 'POST',
        headers: { host, ...headers },
      },
      async (response) => {
        let text = '';
        for await (const chunk of response.setEncoding('utf8')) text += chunk;
        resolve({
          status: response.statusCode,
          cookie: String(response.headers['set-cookie'] ?? ''),
          location: response.headers.location,
          text,
        });
      },
    )
      .on('error', reject)
      .end(body);
  });
}
/**
 * Returns the account's data, or just the status number if refused, so one helper can show both
 * that a token works and that it doesn't.
 */
const menu = async (token: string) => {
  const { status, text } = await ask('/api/accountMenu', {
    body: '{"input":{}}',
    headers: { authorization: `Bearer ${token}` },
  });
  return status === 200 ? (JSON.parse(text) as { result: Record<string, unknown> }).result : status;
};

test('a name is enough to sign in, and the session survives a restart but not signing out', async () => {
  service = await startService({ file });
  // In a form, `+` means a space, so this name is blank.
  expect((await ask('/oauth', { body: 'name=+' })).text).toContain('Please tell us your name.');
  const { cookie, location } = await ask('/oauth', { body: 'name=%3Ci%3EAda' });
  expect(location).toBe('/home');
  expect(cookie).toMatch(/^auth_token=[\w-]{32}; Domain=quibnet\.test; .*Secure; HttpOnly/);
  // `auth_token=` has 11 characters and the token 32, which gives 11 to 43.
  const token = cookie.slice(11, 43);
  // The page must escape the name, while the API below returns it unchanged as JSON.
  expect((await ask('/home', { headers: { cookie: `auth_token=${token}` } })).text).toContain(', &#60;i&#62;Ada</h1>');
  await ask('/api/userUpdate', {
    body: '{"input":{"searchEngine":"brave"}}',
    headers: { authorization: `Bearer ${token}` },
  });

  const { spki } = service.host;
  await service.close();
  service = await startService({ file });
  // The same key after the restart shows that the service's identity comes from the file and is
  // not created anew.
  expect(service.host.spki).toBe(spki);
  // The mask leaves only the permission bits. Only the owner may read the file, as sessions are
  // restored from it.
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(await menu(token)).toMatchObject({ name: '<i>Ada', billingState: 'ok', searchEngineId: 'brave' });
  service.signOutAll();
  expect(await menu(token)).toBe(401);
});

test('nobody can take the name of another account', async () => {
  service = await startService();
  const [ada, bob] = [service.signIn('Ada'), service.signIn('Bob')];
  const rename = (name: string) => ask('/settings', { body: `name=${name}`, headers: { cookie: `auth_token=${bob}` } });
  // Differs from "Ada" only in case, and still counts as taken.
  expect((await rename('ada')).text).toContain('Somebody else has this name.');
  expect(await menu(bob)).toMatchObject({ name: 'Bob' });
  // The same comparison must not stop Bob from changing the case of his own name.
  expect((await rename('bob')).text).toContain('Saved.');
  expect(await menu(bob)).toMatchObject({ name: 'bob' });
  expect(await menu(ada)).toMatchObject({ name: 'Ada' });
});

test('requests from other sites are refused and leave no trace', async () => {
  service = await startService();
  const token = service.signIn('Ada');
  const form = 'name=Eve';
  // Besides a foreign site, these are a host that merely begins with the service's name, the right
  // host without TLS, and the opaque origin, which can't be parsed as a URL.
  for (const origin of ['https://evil.test', 'https://quibnet.test.evil.test', 'http://quibnet.test', 'null'])
    for (const path of ['/oauth', '/sign-out', '/api/feedbackReportCreateNoAuth'])
      expect(await ask(path, { body: form, headers: { origin } }), path).toMatchObject({ status: 403, cookie: '' });
  // Without an `origin` header, the request doesn't count as coming from another site. It also has
  // no cookie, so Ada stays signed in.
  expect((await ask('/sign-out', { body: '' })).status).toBe(303); // from nobody
  expect(await menu(token)).toMatchObject({ name: 'Ada' });
  // A GET is let through from anywhere, since other sites may link here.
  expect((await ask('/home', { headers: { origin: 'https://evil.test' } })).status).toBe(200);
  expect((await ask('/oauth', { body: form, headers: { origin: 'https://quibnet.test' } })).location).toBe('/home');
  // Nothing is recorded without `keepsRequests`, not even the sign-in that was just accepted.
  expect(service.received).toEqual([]);

  const plain = (host: string) =>
    new Promise((resolve, reject) => {
      // A path with two slashes would name another host if it were resolved as a relative address.
      // The redirect must keep it as a path.
      const options = { port: service.host.plainPort, path: '//evil.test/x', headers: { host } };
      get(options, ({ headers, statusCode }) => resolve(headers.location ?? statusCode)).on('error', reject);
    });
  expect(await plain('quibnet.test')).toBe('https://quibnet.test//evil.test/x');
  // The host is checked before the redirect, so a foreign name is not sent on to HTTPS.
  expect(await plain('evil.test')).toBe(421);
});

test('tests can read received requests and simulate failures', async () => {
  service = await startService({ keepsRequests: true });
  const report = JSON.stringify({ input: { type: 'bug' } });
  service.behave('/api/feedbackReportCreateNoAuth', { status: 503 });
  expect((await ask('/api/feedbackReportCreateNoAuth', { body: report })).status).toBe(503);
  // The service drops the connection without a response, so `ask` rejects instead of resolving
  // with a status.
  service.behave('/api/feedbackReportCreateNoAuth', { fault: 'reset' });
  await expect(ask('/api/feedbackReportCreateNoAuth', { body: report })).rejects.toThrow();
  service.behave('/api/feedbackReportCreateNoAuth');
  expect((await ask('/api/feedbackReportCreateNoAuth', { body: report })).status).toBe(200);
  // All three are listed because a request is recorded before any simulated failure applies.
  expect(service.received.map(({ path, body }) => [path, body])).toEqual(
    Array(3).fill(['/api/feedbackReportCreateNoAuth', report]),
  );
});

test('every app in the catalog has a page, a manifest, and an icon', async () => {
  service = await startService();
  const { apps } = JSON.parse((await ask('/v1/appstore/list')).text) as { apps: { url: string }[] };
  expect(apps.length).toBeGreaterThanOrEqual(5);
  for (const { url } of apps) {
    // Each app has its own host, taken from its address in the catalog.
    const answers = await Promise.all(
      ['/', '/manifest.webmanifest', '/icon.png'].map((path) => ask(path, { host: new URL(url).host })),
    );
    expect(
      answers.map(({ status }) => status),
      url,
    ).toEqual([200, 200, 200]);
  }
  const pictures = await Promise.all(
    Array.from({ length: 34 }, (_, index) => ask(`/dock-icons/cat-${String(index).padStart(2, '0')}.webp`)),
  );
  // Comparing the failures with an empty list makes a failed test show them. The pictures are SVG
  // despite their file names, `cat-00` to `cat-33`.
  expect(pictures.filter(({ text }) => !text.includes('<svg'))).toEqual([]);
  expect((await ask('/dock-icons/cat-34.webp')).status).toBe(404);
});

test("an app's items are only for its own pages, and only for the person who is signed in", async () => {
  service = await startService();
  const [ada, bob] = ['Ada', 'Bob'].map((name) => ({ cookie: `auth_token=${service.signIn(name)}` }));
  const page = async (headers = {}, host = 'notes.quibnet.test') => (await ask('/', { host, headers })).text;
  // The page contains the id of the person it was made for. The requests below all send Ada's id,
  // so only their cookie and origin vary.
  const [, person] = /"person":"([^"]+)"/.exec(await page(ada))!;
  const changes = [{ id: '1', writer: 'a', turn: 1, was: 0, value: 'Oslo </script>' }];
  const send = async (headers = {}) => {
    const body = JSON.stringify({ person, since: 0, changes });
    return (await ask('/items', { host: 'notes.quibnet.test', body, headers })).status;
  };
  expect(await send()).toBe(401);
  // Bob is signed in, but the id in the body is Ada's.
  expect(await send(bob)).toBe(401);
  // Ada's own cookie is not enough if the request comes from another app's page.
  expect(await send({ ...ada, origin: 'https://chat.quibnet.test' })).toBe(403);
  // Shows that the three refused requests stored nothing.
  expect(await page(ada)).not.toContain('Oslo');
  expect(await send({ ...ada, origin: 'https://notes.quibnet.test' })).toBe(200);
  // `<` must be escaped inside the script, or the value would end the script element early.
  expect(await page(ada)).toContain('Oslo \\u003c/script>');
  for (const other of [await page(bob), await page(), await page(ada, 'tasks.quibnet.test')])
    expect(other).not.toContain('Oslo');
});

// The word "walrus" marks what only Ada may see, and "Hello Bob" what she wrote to somebody else.
// After `forget`, the first must be gone and the second must still be there.
test("a person's data can be deleted, while others keep what was written to them", async () => {
  service = await startService({ file });
  const [ada, bob] = ['Ada', 'Bob'].map((name) => ({ cookie: `auth_token=${service.signIn(name)}` }));
  const call = async (who: object | undefined, host: string, path: string, body: object) => {
    const { text } = await ask(path, { host, headers: { ...who }, body: JSON.stringify(body) });
    return JSON.parse(text);
  };
  const chat = (who: object | undefined, command: string, body = {}) =>
    call(who, 'chat.quibnet.test', `/chats/${command}`, body);
  const { me, people, chats } = await chat(ada, 'all');
  const changes = [{ id: '1', writer: 'a', turn: 1, was: 0, value: 'walrus note' }];
  await call(ada, 'notes.quibnet.test', '/items', { person: me.id, since: 0, changes });
  await chat(ada, 'say', { id: chats[0].id, text: 'walrus to self', sent: '1' });
  const id = await chat(ada, 'start', { people: [people[0].id] });
  await chat(ada, 'say', { id, text: 'Hello Bob', sent: '2' });

  await service.forget(me.id);
  expect(await chat(ada, 'all')).toEqual({ error: 'Please sign in.' });
  expect((await chat(bob, 'lines', { id })).map(({ text }: { text: string }) => text)).toEqual([
    'Hello Bob',
    'Ada left.',
  ]);
  // Searches the raw bytes of every file in the folder, so text that a database has deleted but
  // not yet overwritten would be found as well.
  for (const name of readdirSync(folder)) expect(readFileSync(join(folder, name), 'utf8')).not.toContain('walrus');
  // The name is free again, but signing in with it starts an empty account, with nothing but the
  // chat with oneself.
  const back = { cookie: `auth_token=${service.signIn('Ada')}` };
  expect((await chat(back, 'all')).chats).toMatchObject([{ kind: 'self', last: null }]);
});
