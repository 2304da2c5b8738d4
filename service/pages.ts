/** The pages of the service: home, sign-in, apps, account, search. Their texts are in site/. */
import { readFile } from 'node:fs/promises';
import { createRequire, stripTypeScriptTypes } from 'node:module';
import { join } from 'node:path';
import { typedAddress } from '../src/shared/web-address.ts';
import { billingState, type Call } from './api.ts';
import { apps, catalogue, tile } from './apps.ts';
import { isOwnUser } from './own-user.ts';
import type { Account } from './store.ts';

const site = join(import.meta.dirname, 'site');
const require = createRequire(import.meta.url);
const fonts: Record<string, string> = {
  'text.woff2': '@fontsource/ibm-plex-mono/files/ibm-plex-mono-latin-400-normal.woff2',
  'text-medium.woff2': '@fontsource/ibm-plex-mono/files/ibm-plex-mono-latin-500-normal.woff2',
  'names.woff2': '@fontsource-variable/bricolage-grotesque/files/bricolage-grotesque-latin-wght-normal.woff2',
};
const AUTH_COOKIE = 'auth_token';
const YEAR = 365 * 24 * 60 * 60;

/** Returns false if there is no page at the address. */
export async function answerPage(call: Call): Promise<boolean> {
  const { url, subdomain } = call;
  const file = /^\/-\/((?:[\w-]+\/)?[\w-]+\.\w+)$/.exec(url.pathname)?.[1];
  if (file) return asset(call, file);
  if (subdomain && subdomain !== 'search') return app(call, subdomain);
  const known = subdomain ? { '/': search, ...brand } : pages;
  const page = new Map(Object.entries(known)).get(url.pathname);
  return page ? page(call) : false;
}

type Answers = Record<string, (call: Call) => boolean | Promise<boolean>>;

const brand: Answers = {
  '/manifest.webmanifest': (call) =>
    manifest(call, {
      name: call.subdomain ? 'quibnet search' : 'quibnet',
      start_url: call.subdomain ? '/' : '/home',
      icon: '/icon.png',
      colour: '#ff5500',
    }),
  '/icon.png': (call) => send(call, 'image/svg+xml', brandIcon),
  '/favicon.ico': (call) => send(call, 'image/svg+xml', brandIcon),
};

const pages: Answers = {
  '/': (call) => redirect(call, '/home'),
  '/home': async (call) => {
    const person = account(call);
    return html(call, 'Home', 'home', {
      name: person ? `, ${person.name}` : '',
      account: person ? `<a href="/settings">${escaped(person.name)}</a>` : '<a href="/oauth">Sign in</a>',
      apps: list(
        catalogue(call.name),
        ({ url, icon, title }) => `<a href="${url}"><img src="${icon}" alt="" width="56" height="56">${title}</a>`,
      ),
    });
  },
  /** The start page's field, for browsers that do not intercept what is typed into it. */
  '/find': (call) => {
    const typed = call.url.searchParams.get('q') ?? '';
    const isOwn = call.request.headers['sec-fetch-site'] === 'same-origin'; // other sites must not use this as a redirect
    return redirect(
      call,
      (isOwn && typedAddress(typed)) || `https://search.${call.name}/?q=${encodeURIComponent(typed)}`,
    );
  },
  '/apps': (call) =>
    html(call, 'Apps', 'apps', {
      apps: list(
        catalogue(call.name),
        ({ url, icon, title, about }) =>
          `<li><img src="${icon}" alt="" width="44" height="44"><div><b>${title}</b><span>${about}</span></div><a class="button" href="${url}">Open</a></li>`,
      ),
    }),
  '/oauth': signIn,
  '/auth/magic-link/verify': signIn,
  '/auth/set-password': signIn,
  '/sign-out': (call) => {
    if (call.request.method !== 'POST') return redirect(call, '/home');
    call.store.signOut(cookie(call) ?? '');
    return redirect(
      call,
      '/oauth',
      `${AUTH_COOKIE}=; Domain=${call.name}; Path=/; Max-Age=0; Secure; HttpOnly; SameSite=Lax`,
    );
  },
  '/settings': (call) => (call.url.searchParams.has('billing') ? billing(call) : settings(call)),
  '/account/billing': billing,
  ...brand,
};

/** The same logo as in the browser's frame. */
const brandIcon =
  '<svg xmlns="http://www.w3.org/2000/svg" width="192" height="192" viewBox="0 0 96 96"><path fill="#f50" d="M0 0h96v96H0z"/>' +
  '<path fill="#fff" fill-rule="evenodd" d="M49 33V28h10v46H48V59a15 18 0 1 1 1-26M40.5 35.5a7.5 10 0 1 0 0 20 7.5 10 0 1 0 0-20"/>' +
  '<path fill="#0b0a0d" d="M64 53h10v10H64z"/></svg>';

/** A name is all it takes to sign in, so the request must come from the user's own browser. */
async function signIn(call: Call): Promise<boolean> {
  const form = new URLSearchParams(call.body);
  const name = form.get('name')?.trim().slice(0, 80);
  const sent = call.request.method === 'POST';
  const isStranger = sent && !isOwnUser(call.request.socket);
  if (!sent || !name || isStranger) {
    const problem = isStranger ? 'This service belongs to another user of this computer.' : 'Please tell us your name.';
    return html(call, 'Sign in', 'sign-in', { problem: sent ? problem : '' });
  }
  const token = call.store.signIn(name);
  return redirect(
    call,
    '/home',
    `${AUTH_COOKIE}=${token}; Domain=${call.name}; Path=/; Max-Age=${YEAR}; Secure; HttpOnly; SameSite=Lax`,
  );
}

async function settings(call: Call): Promise<boolean> {
  const person = account(call);
  if (!person) return redirect(call, '/oauth');
  const name = new URLSearchParams(call.body).get('name')?.trim().slice(0, 80);
  const isTaken = call.request.method === 'POST' && !!name && !call.store.rename(person, name);
  return html(call, 'Settings', 'settings', {
    name: person.name,
    userId: person.userId,
    saved: isTaken ? 'Somebody else has this name.' : call.request.method === 'POST' ? 'Saved.' : '',
    mail: mail(call, person),
  });
}

/** There are no email addresses on this machine, so messages are shown on this page. */
function mail({ devices }: Call, { userId }: Account): string {
  const sent = devices.documents.code(userId);
  return sent && sent.until > Date.now() ? `Your code to destroy the sync key: ${sent.code}` : 'Nothing new.';
}

async function billing(call: Call): Promise<boolean> {
  const person = account(call);
  if (!person) return redirect(call, '/oauth');
  const form = new URLSearchParams(call.body);
  if (call.request.method === 'POST') {
    const amount = Number(form.get('add'));
    if ([5, 10, 25].includes(amount)) person.creditsUsd = Math.round((person.creditsUsd + amount) * 100) / 100;
    if (form.has('plan')) person.subscribed = form.get('plan') === 'on';
    call.store.save();
  }
  return html(call, 'Credit and plan', 'billing', {
    credit: person.creditsUsd.toFixed(2),
    state: { ok: 'Good for a while.', lowBalance: 'Almost used up.', outOfBalance: 'Used up. Add credit to continue.' }[
      billingState(person)
    ],
    plan: person.subscribed ? 'Quibnet Plus' : 'Free',
    other: person.subscribed ? 'off' : 'on',
    change: person.subscribed ? 'Go back to Free' : 'Switch to Plus',
  });
}

/** Searches what is on this machine; a web search is one click away. */
async function search(call: Call): Promise<boolean> {
  const query = (call.url.searchParams.get('q') ?? '').slice(0, 500);
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  const help = JSON.parse(await readFile(join(site, 'help.json'), 'utf8')) as { title: string; text: string }[];
  const fits = (...texts: string[]) =>
    words.length > 0 && words.some((word) => texts.join(' ').toLowerCase().includes(word));
  const found = [
    ...catalogue(call.name)
      .filter(({ title, about }) => fits(title, about))
      .map(({ url, title, about }) => ({ url, title, text: about })),
    ...help.filter(({ title, text }) => fits(title, text)).map((entry) => ({ ...entry, url: '' })),
  ];
  const elsewhere = {
    DuckDuckGo: 'https://duckduckgo.com/?q=',
    Google: 'https://www.google.com/search?q=',
    Bing: 'https://www.bing.com/search?q=',
    Brave: 'https://search.brave.com/search?q=',
  };
  return html(call, query || 'Search', 'search', {
    query,
    home: `https://${call.name}/home`,
    results: found.length
      ? list(
          found,
          ({ url, title, text }) =>
            `<li>${url ? `<a href="${url}">${escaped(title)}</a><small>${url}</small>` : `<b>${escaped(title)}</b>`}<p>${escaped(text)}</p></li>`,
        )
      : query
        ? '<li><p>Nothing found in the Quibnet apps or the help. Search the web instead:</p></li>'
        : '',
    elsewhere: query
      ? list(
          Object.entries(elsewhere),
          ([name, prefix]) => `<a href="${prefix}${encodeURIComponent(query)}">${name}</a>`,
        )
      : '',
  });
}

async function app(call: Call, subdomain: string): Promise<boolean> {
  const one = apps.find((each) => each.subdomain === subdomain);
  if (!one) return false;
  const { pathname } = call.url;
  if (pathname === '/icon.png' || pathname === '/favicon.ico')
    return send(call, 'image/svg+xml', await tile(one.glyph, one.colour));
  if (pathname === '/manifest.webmanifest')
    return manifest(call, { name: one.title, start_url: '/', icon: '/icon.png', colour: one.colour });
  if (pathname !== '/' && !(subdomain === 'chat' && /^\/(new-chat|settings\/[^/]+)$/.test(pathname))) return false;
  if (!one.hasItems) return html(call, one.title, `apps/${subdomain}`);
  const person = account(call);
  if (!person) return html(call, one.title, 'signed-out', { title: one.title, signIn: `https://${call.name}/oauth` });
  const items = JSON.stringify(call.items.of(person.userId, subdomain)).replaceAll('<', '\\u003c');
  return html(call, one.title, `apps/${subdomain}`, { items }, 'no-store'); // or going back would show them after signing out
}

async function asset(call: Call, name: string): Promise<boolean> {
  const types: Record<string, string> = {
    css: 'text/css',
    js: 'text/javascript',
    txt: 'text/plain; charset=utf-8',
    woff2: 'font/woff2',
  };
  const type = types[name.split('.')[1] ?? ''];
  if (!type) return false;
  const font = Object.hasOwn(fonts, name) ? fonts[name] : undefined;
  const path = font ? require.resolve(font) : join(site, name.replace(/\.js$/, '.ts'));
  const content = await readFile(path).catch(() => null);
  if (content === null) return false;
  return send(
    call,
    type,
    type === types.js ? plainScript(content.toString()) : content,
    font && `public, max-age=${YEAR}, immutable`,
  );
}

/** A script as browsers can read it: without types, and with imports renamed to the served files. */
const plainScript = (source: string): string => stripTypeScriptTypes(source).replace(/(from '\.[^']+)\.ts'/g, "$1.js'");

/** Everything that a page's scripts import. Otherwise, the browser would find out script by script, and wait for each. */
async function scriptsOf(page: string): Promise<string[]> {
  const found = new Set<string>();
  const look = async (source: string, place: string): Promise<void> => {
    const named = source.matchAll(/(?:from |src=)['"]([./][^'"]+\.js)['"]/g).map(([, path]) => new URL(path!, place));
    const next = [...named].filter(({ pathname }) => !found.has(pathname));
    for (const { pathname } of next) found.add(pathname);
    await Promise.all(
      next.map(async (url) => {
        const file = join(site, url.pathname.replace(/^\/-/, '').replace(/js$/, 'ts'));
        await look(plainScript(await readFile(file, 'utf8')), url.href);
      }),
    );
  };
  await look(page, 'https://x');
  return [...found];
}

const manifest = (
  call: Call,
  { name, start_url, icon, colour }: { name: string; start_url: string; icon: string; colour: string },
) =>
  send(
    call,
    'application/manifest+json',
    JSON.stringify({
      name,
      short_name: name,
      id: '/',
      start_url,
      scope: '/',
      display: 'standalone',
      theme_color: colour,
      background_color: '#f2f2f4',
      icons: [{ src: icon, sizes: '192x192', type: 'image/svg+xml', purpose: 'any' }],
    }),
  );

/** A file from site/ with the head that all pages share. */
export async function html(
  call: Call,
  title: string,
  file: string,
  values: Record<string, string> = {},
  caching?: string,
): Promise<boolean> {
  const page = await readFile(join(site, `${file}.html`), 'utf8');
  // {{name}} is external text and gets escaped; {{=name}} is markup built above.
  const filled = page.replace(/\{\{(=?)(\w+)\}\}/g, (_all, raw: string, name: string) =>
    raw ? (values[name] ?? '') : escaped(values[name] ?? ''),
  );
  return send(
    call,
    'text/html; charset=utf-8',
    `<!doctype html>
<html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${escaped(title)}</title>
<link rel="icon" href="/icon.png"><link rel="manifest" href="/manifest.webmanifest"><link rel="stylesheet" href="/-/quib.css">
${list(await scriptsOf(page), (path) => `<link rel="modulepreload" href="${path}">`)}
${filled}`,
    caching,
  );
}

function send({ response }: Call, type: string, content: string | Uint8Array, caching = 'no-cache'): boolean {
  response
    .writeHead(200, {
      'content-type': type,
      'cache-control': caching,
      'access-control-allow-origin': '*',
      'cross-origin-resource-policy': 'cross-origin',
    })
    .end(content);
  return true;
}

function redirect({ response }: Call, location: string, setCookie?: string): boolean {
  response.writeHead(303, { location, ...(setCookie && { 'set-cookie': setCookie }) }).end();
  return true;
}

export const cookie = ({ request }: Pick<Call, 'request'>): string | undefined =>
  request.headers.cookie
    ?.split('; ')
    .find((each) => each.startsWith(`${AUTH_COOKIE}=`))
    ?.slice(AUTH_COOKIE.length + 1);
const account = (call: Call): Account | undefined => call.store.account(cookie(call));

const list = <Item>(items: Item[], line: (item: Item) => string): string => items.map(line).join('\n');
const escaped = (text: string): string => text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
