/** Where projects are put online: three sites of different make that give a token in the end. And an app that shows them within its own page. */
import type { Page } from './pages.ts';

/**
 * Gives the `respond` part of a page, to be spread beside its `about`. An empty cookie spreads to
 * nothing, so the set-cookie header is left out altogether.
 */
const back = (location: string, cookie = '') => ({
  respond: ({ response }: Parameters<NonNullable<Page['respond']>>[0]) =>
    void response.writeHead(302, { location, ...(cookie && { 'set-cookie': cookie }) }).end(),
});
/**
 * The forms pages hold no state on the server: this cookie alone decides. /forms/enter and the
 * script of /forms/with set it, and /forms/leave expires it.
 */
const isIn = (cookie: string) => cookie.includes('provider=in');
/**
 * The form needs no valid name, since /forms/enter signs in whatever it is sent. The link has to
 * use `open`, because the new window reaches back through `opener` to move this page on.
 */
const SIGN_IN =
  '<form id="login" action="/forms/enter"><input name="name" placeholder="Name"><button id="enter">Sign in</button></form><a id="with" href="#" onclick="open(\'/forms/with\', \'\', \'width=400,height=300\')">Sign in with another account</a>';

/**
 * The forms path runs from /forms through /forms/name to /forms/token. On the name step a hidden
 * Next button comes before the real one, which is enabled by input events. In /rows the table
 * appears after 400 ms and a token 1500 ms after a click; the buttons are alike, so only the row's
 * text tells them apart: "Project staging" gives tok_staging_5ecret. In /twice/sure a click made
 * by script has `isTrusted` false and does nothing, and `replace` keeps that page out of the
 * history.
 */
export const providers: Record<string, Page> = {
  '/publisher': {
    about: "An app with a provider's page in it: ?at=forms",
    body: ({ url }) =>
      `<p><input id="beside" placeholder="Beside it"></p><div id="room" style="height:1200px"><webview id="view" partition="persist:publish" src="https://beta.test/${url.searchParams.get('at') ?? ''}" style="display:block;width:600px;height:380px"></webview></div>`,
    script: "globalThis.ready = 0; view.addEventListener('dom-ready', () => ready++);",
  },

  '/forms': {
    about: 'Gives a token at the end of a form in steps',
    // One address serves both states, so the redirect from /forms/enter and the reload started by
    // the other window land here and find the links in place of the form.
    body: (_exchange, { cookie }) =>
      isIn(cookie)
        ? '<a class="btn" id="tokens" href="/forms/name">API tokens</a> <a id="out" href="/forms/leave">Sign out</a>'
        : SIGN_IN,
  },
  '/forms/enter': { about: 'Signs in', ...back('/forms', 'provider=in; Path=/') },
  '/forms/leave': { about: 'Signs out', ...back('/forms', 'provider=; Max-Age=0; Path=/') },
  '/forms/with': {
    about: 'The window of another account, which signs in there',
    body: '<button id="yes">Continue</button>',
    script:
      "yes.onclick = () => { document.cookie = 'provider=in; Path=/'; opener.location.href = '/forms'; close(); };",
  },
  '/forms/name': {
    about: 'Its first step, whose button waits for a name',
    body: '<button hidden>Next</button><label>Name <input name="token-name"></label> <button id="next" disabled>Next</button>',
    script:
      "const field = document.querySelector('input'); field.oninput = () => { next.disabled = !field.value; }; next.onclick = () => { location.href = '/forms/token?name=' + field.value; };",
  },
  '/forms/token': {
    about: 'Its last step: the token, to be copied or downloaded',
    // The token is the value of an input, so it does not appear in the page's text. If the
    // clipboard refuses, the button shows the error message instead of "Copied".
    body: ({ url }) =>
      `<h2>${url.searchParams.get('name')}</h2><input id="token" readonly value="tok_forms_5ecret"> <button id="copy">Copy</button> <a id="file" href="/forms/credentials" download>Download</a> <a id="out" href="/forms/leave">Sign out</a>`,
    script:
      "copy.onclick = () => navigator.clipboard.writeText(token.value).then(() => { copy.textContent = 'Copied'; }, ({ message }) => { copy.textContent = message; });",
  },
  '/forms/credentials': {
    about: 'The token as a file',
    headers: { 'content-disposition': 'attachment; filename="credentials.json"', 'content-type': 'application/json' },
    // The attachment header makes the browser save this under the given name instead of showing
    // it. The token is the same one that /forms/token displays, so change both together.
    respond: ({ response }) =>
      void response
        .writeHead(200, {
          'content-disposition': 'attachment; filename="credentials.json"',
          'content-type': 'application/json',
        })
        .end('{"token":"tok_forms_5ecret"}'),
  },

  '/rows': {
    about: 'A list whose rows look alike, drawn by script; the token takes its time',
    body: '<main id="main"></main><pre id="token"></pre>',
    script: `const names = ['production', 'staging', 'testing'];
      setTimeout(() => {
        main.innerHTML = '<table>' + names.map((name) => '<tr><td>Project ' + name + '</td><td><button aria-label="Connect">…</button></td></tr>').join('') + '</table>';
        for (const button of document.querySelectorAll('button')) button.onclick = (event) => {
          const name = button.closest('tr').innerText.trim().split(/\\s+/)[1];
          token.textContent = 'Generating…';
          setTimeout(() => { token.textContent = 'tok_' + name + '_5ecret'; }, 1500);
        };
      }, 400);`,
  },

  '/twice': {
    about: 'Leads by way of two addresses to a page that asks once more',
    ...back('/redirect?times=2&to=%2Ftwice%2Fsure'),
  },
  '/twice/sure': {
    about: 'Asks for the password again; only a real click counts',
    body: '<input id="word" type="password"> <button id="go">Confirm</button> <a id="help" target="_blank" href="/page?title=Help">Help</a>',
    script:
      "go.onclick = ({ isTrusted }) => { if (isTrusted && word.value) location.replace('/redirect?to=%2Ftwice%2Ftoken'); };",
  },
  '/twice/token': {
    about: 'Shows its token in a dialog',
    body: '<dialog open><code class="api-key">tok_twice_5ecret</code><button>Done</button></dialog>',
  },
};
