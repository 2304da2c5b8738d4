/** Sign-in and sign-up as sites build them. Each says what it got. */
import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import type { Exchange } from '../../service/listen.ts';
import type { Page } from './pages.ts';

/**
 * Serves sign-in forms in many shapes, and a small members' area whose session lives in cookies
 * alone. The shared pieces of markup give the fields and the button fixed ids, so that the scripts
 * can find them whatever the form looks like. Forms that are sent mostly end at /logins/in, which
 * shows what arrived, while those that stay on the page report to /logins/took by fetch. In the
 * members' area /members/in sets the cookies, /members and /members/letter read them, and
 * /members/out removes them; the server itself remembers nobody.
 */
const WRONG = 'wrong';
/** Signs in without leaving the page: the form disappears, or the page says that the password was wrong. */
const STAYS = `async function signIn(name, word) {
  if (word === '${WRONG}') { said.textContent = 'Wrong password'; return false; }
  await fetch('/logins/took', { method: 'POST', body: name + ' ' + word });
  document.getElementById('login')?.remove();
  said.textContent = 'Hello ' + name;
}`;
/**
 * Scripts have to look this field up with getElementById: the global "name" is the window's own
 * name, a string, and hides the element with that id.
 */
const USER = '<input id="name" name="user" autocomplete="username">';
/**
 * Has no autocomplete and another field name, so /members/in also looks for "u" when it reads what
 * was sent.
 */
const UNMARKED = '<input id="name" name="u">';
/**
 * Unlike "name", the id "word" is free as a global, so scripts read word.value directly.
 */
const WORD = '<input id="word" name="word" type="password" autocomplete="current-password">';
/**
 * What is passed as more replaces the default attributes and is not added to them. With
 * method="post" alone, the form goes to the address it was shown at, query included. The id
 * "login" is what signIn removes.
 */
const form = (fields: string, more = 'method="post" action="/logins/in"') =>
  `<form id="login" ${more}>${fields}<button id="send">Sign in</button></form>`;

/** With ?floating, a label covers each field until it is focused or filled. The name is then an email address. */
const floating = ({ searchParams }: URL, fields: string) =>
  searchParams.has('floating')
    ? `<style>input { opacity: 0; transition: opacity 0.1s } input:focus, input:not(:placeholder-shown) { opacity: 1 }</style>${fields.replaceAll('<input', '<input placeholder=" "').replace('name="user"', 'name="user" type="email"')}`
    : fields;

/**
 * A browser follows a 302 after a POST with a GET, so a sign-in ends on an ordinary load of the
 * new page. Each cookie becomes a header of its own, as one Set-Cookie cannot carry several.
 */
const redirect = ({ response }: Exchange, location: string, ...cookies: string[]) =>
  void response.writeHead(302, { location, 'set-cookie': cookies }).end();
/**
 * Writes the document without the html function of pages.ts, so these pages have no data-load
 * count and no link to an icon. With no-store, a new load asks the server again and shows the
 * session as it is then.
 */
const fresh = ({ response }: Exchange, title: string, body: string) =>
  void response
    .writeHead(200, { 'content-type': 'text/html', 'cache-control': 'no-store' })
    .end(`<!doctype html><title>${title}</title><h1>${title}</h1>${body}`);

/** Reloads the page when nobody has touched it for a while and the session has ended. */
const IDLE = `<script>
  let last = 0;
  for (const name of ['pointerdown', 'keydown']) addEventListener(name, () => (last = Date.now()), true);
  setInterval(async () => last && Date.now() - last > 6000 && (await fetch('/members')).url.endsWith('/in') && location.reload(), 500);
</script>`;

/** Like a webmail that wants to survive a crash. */
const COPIES = `<script>
  text.oninput = () => { localStorage.copy = text.innerText; };
  onpagehide = () => localStorage.removeItem('copy');
</script>`;

/**
 * The paths must differ from those of the other groups, since pages.ts spreads them all into one
 * object, where a later entry replaces an earlier one.
 */
export const logins: Record<string, Page> = {
  '/members': {
    about: 'Greets who is signed in, until the browser ends, and leads all others to the sign-in',
    respond(exchange, { cookie }) {
      const [, name] = /\bsid=(\w+)/.exec(cookie) ?? [];
      if (!name) return redirect(exchange, '/members/in');
      fresh(exchange, `Hello ${name}`, '<a id="out" href="/members/out">Sign out</a><input id="note">');
    },
  },
  '/members/in': {
    about: 'Where one signs in there',
    // Shows the form on GET and signs in on POST. The password is not looked at, so any name gets
    // in.
    respond(exchange, { method, body }) {
      const name = exchange.url.searchParams.has('unmarked') ? UNMARKED : USER;
      // The form has no action, so it comes back to this address and keeps ?unmarked.
      if (method !== 'POST') return fresh(exchange, 'Members only', form(name + WORD, 'method="post"'));
      const sent = new URLSearchParams(body);
      const user = sent.get('user') ?? sent.get('u');
      // None of the three cookies has an age, so they end with the browser's session. "visit" is
      // new at each sign-in, even for the same name. "deep" is sent only below /members/deep, so
      // /members does not receive it.
      redirect(
        exchange,
        '/members',
        `sid=${user}; HttpOnly; Path=/`,
        `visit=${randomUUID()}; HttpOnly; Path=/`,
        `deep=${user}; HttpOnly; Path=/members/deep`,
      );
    },
  },
  '/members/out': {
    about: 'Signs out there',
    // A browser knows a cookie by its name, domain and path together. Each path here must
    // therefore equal the one used at the sign-in: with Path=/, "deep" would stay. The redirect to
    // /members then leads on to the sign-in.
    respond: (exchange) =>
      redirect(
        exchange,
        '/members',
        'sid=; Max-Age=0; Path=/',
        'visit=; Max-Age=0; Path=/',
        'deep=; Max-Age=0; Path=/members/deep',
      ),
  },
  '/forum': {
    about:
      'Greets who is signed in, until the browser ends, and takes its time. Everybody else gets the session of a guest. ?as=NAME signs in',
    async respond(exchange, { cookie }) {
      const known = /\bforum=(\w+)/.exec(cookie)?.[1];
      // The query wins over the cookie, and the cookie over the guest: with forum=ada and ?as=bob,
      // the name is bob.
      const name = exchange.url.searchParams.get('as') ?? known ?? 'guest';
      await delay(300);
      // Sends the cookie only when the name changes, so a reload by somebody known sets nothing.
      // It must come before fresh, which sends the headers.
      if (name !== known) exchange.response.setHeader('set-cookie', `forum=${name}; HttpOnly; Path=/`);
      fresh(exchange, `Hello ${name}`, '');
    },
  },
  '/members/letter': {
    about:
      'Letters of members. Others have to sign in first: with ?here, at the same address. With ?script, a script sends the letter. With ?idle, the page reloads once the session has ended. With ?unmarked, nothing but the password says that it is a login. With ?copies, the page keeps a copy until it is left',
    respond(exchange, { method, cookie }) {
      const { response, url } = exchange;
      const isIn = /\bsid=\w/.test(cookie);
      // Comes before the checks below, because fetch would follow their redirect and take the
      // sign-in page, a 200, for success. With 401, the script sees that ok is false and goes to
      // the sign-in itself.
      if (method === 'POST' && url.searchParams.has('script')) return void response.writeHead(isIn ? 204 : 401).end();
      // Answers with the form under the letter's own address and with status 200. The form is sent
      // to /members/in, so signing in ends at /members and not at the letter.
      if (!isIn && url.searchParams.has('here'))
        return fresh(exchange, 'Members only', form(USER + WORD, 'method="post" action="/members/in"'));
      // Hands on the query, so that ?unmarked reaches the sign-in page.
      if (!isIn) return redirect(exchange, `/members/in${url.search}`);
      const send =
        "event.preventDefault(); fetch('', { method: 'POST' }).then(({ ok }) => ok || location.assign('/members/in'))";
      // Without ?script, the handler is empty and the form posts to this same address, which shows
      // the letter again while the session lasts. With ?idle, the page asks /members only after it
      // has been touched once and then left alone for more than 6 seconds; if that ends at the
      // sign-in, it reloads and meets the checks above.
      fresh(
        exchange,
        'A letter',
        `<form method="post" onsubmit="${url.searchParams.has('script') ? send : ''}"><div id="text" contenteditable>Dear</div><button id="send">Send</button></form>
         <form method="post" action="/members/out"><button id="out">Sign out</button></form>
         ${url.searchParams.has('idle') ? IDLE : ''}${url.searchParams.has('copies') ? COPIES : ''}`,
      );
    },
  },
  '/logins/both': { about: 'Name and password in one form', body: ({ url }) => floating(url, form(USER + WORD)) },
  '/logins/home': {
    about: 'Leads to a page of the account, which can change the password there',
    body: form(USER + WORD, 'method="post" action="/logins/account"'),
  },
  '/logins/account': {
    about: 'What an account page has',
    body: '<a href="/members/out">Sign out</a><form><input name="email" type="email"><input name="word" type="password"><button>Change address</button></form>',
  },
  '/logins/boxes': {
    about: 'A code that serves once, with a masked box for each digit',
    body: form('<input id="name" type="password"><input id="word" type="password">'),
  },
  '/logins/eager': {
    about: 'A button that cannot be pressed twice, and says what was pressed',
    body: `<form id="login" method="post" action="/logins/in">${USER}<input id="word" name="rootpass" type="password"><button id="send" name="go" value="in">Sign in</button></form>`,
    script: 'send.onclick = () => setTimeout(() => { send.disabled = true; });',
  },
  '/logins/refused': {
    about: 'Whatever was typed is wrong',
    // The form posts to this same address. A GET has no body and leaves the message empty;
    // whatever is posted brings it up, without a look at the words.
    body: (_exchange, { body }) =>
      `${form(USER + WORD, 'method="post"')}<p id="said">${body ? 'Wrong password' : ''}</p>`,
  },
  '/logins/window': {
    about: 'Goes on in a window of its own',
    body: form(USER + WORD, 'method="post" action="/logins/in" target="_blank"'),
  },
  '/logins/name': {
    about: 'The name first',
    body: form(USER, 'method="post" action="/logins/word"'),
  },
  '/logins/word': { about: 'The password on the next page', body: form(WORD) },
  '/logins/formless': {
    about: 'No form element at all',
    body: `<div id="login">${USER}${WORD}<button id="send" class="is-visible">Sign in</button></div><p id="said"></p>`,
    script: `${STAYS} send.onclick = () => signIn(document.getElementById('name').value, word.value);`,
  },
  '/logins/shadow': {
    about: 'Each field within an element of the site',
    body: '<div id="login"><a-field id="name" type="email"></a-field><a-field id="word" type="password"></a-field><button id="send">Sign in</button></div><p id="said"></p>',
    script: `${STAYS} customElements.define('a-field', class extends HTMLElement { connectedCallback() {
        this.attachShadow({ mode: 'open', delegatesFocus: true }).innerHTML = '<input type="' + this.getAttribute('type') + '">'; }
      get value() { return this.shadowRoot.querySelector('input').value; } });
      send.onclick = () => signIn(document.getElementById('name').value, word.value);`,
  },
  '/logins/shown': {
    about: 'The password can be read while it is typed',
    body: form(USER + WORD),
    script: "word.oninput = () => { word.type = 'text'; };",
  },
  '/logins/late': {
    about: 'Fields drawn by a script, some time after the load',
    body: '<main id="main"></main>',
    script: `setTimeout(() => { main.innerHTML = ${JSON.stringify(form(USER + WORD))}; }, 500);`,
  },
  '/logins/stays': {
    about: 'A form that submits by script and stays',
    body: `${form(USER + WORD)}<p id="said"></p>`,
    script: `${STAYS} login.onsubmit = (event) => { event.preventDefault(); signIn(document.getElementById('name').value, word.value); };`,
  },
  '/logins/routed': {
    about:
      'A form that submits by script, looks at nothing but the status, and goes on to another address of the same document',
    body: form(USER + WORD),
    script: `login.onsubmit = async (event) => {
      event.preventDefault();
      const { ok } = await fetch('/page');
      if (!ok) return;
      history.pushState(null, '', '/logins/home');
      login.remove();
    };`,
  },
  '/logins/code': {
    about: 'A one-time code beside it',
    body: form(`<input id="name" type="email"><input id="code" name="otp" inputmode="numeric">${WORD}`),
  },
  '/logins/card': {
    about: 'Hides what is typed, and yet asks for no password',
    body: form(
      '<input id="name" name="cardnumber"><input id="word" name="cvv" type="password"><input id="code" type="password" autocomplete="one-time-code">',
    ),
  },
  '/logins/change': {
    about: 'Change the password, and repeat it',
    body: form('<input id="word" type="password"><input id="next" type="password"><input id="again" type="password">'),
  },
  '/logins/join': {
    about: 'Sign up, with the password twice',
    // The added placeholder is a single space, because :placeholder-shown matches an empty field
    // only if it has one. These fields have no name="user", so floating changes nothing else in
    // them.
    body: ({ url }) =>
      floating(
        url,
        form(
          '<input id="name" type="email"><input id="next" type="password" name="new"><input id="again" type="password" name="confirm">',
        ),
      ),
  },
  '/logins/framed': {
    about: 'Within a frame of the same site, or of ?site=',
    // Without ?site= the address stays relative and the frame is of the same origin. With it, the
    // value goes directly before the path, so it has to be an origin without a slash at its end.
    body: ({ url }) => `<iframe src="${url.searchParams.get('site') ?? ''}/logins/both"></iframe>`,
  },
  '/logins/hidden': {
    about: 'A form that nobody sees, with the ?style= of its box, or that of what lies ?over= it',
    // Only a missing ?style= hides the form; an empty one leaves it visible. The second box
    // follows the form, so a style that positions it can lay it over the fields.
    body: ({ url }) =>
      `<div style="${url.searchParams.get('style') ?? 'opacity:0'}">${form(USER + WORD)}</div><div style="${url.searchParams.get('over') ?? ''}"></div>`,
  },
  '/logins/in': { about: 'Where the forms lead', body: (_exchange, { body }) => `<p id="said">${body}</p>` },
  '/logins/took': { about: 'Hears of it, with an answer that nobody may keep' },
};
