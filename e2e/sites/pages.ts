/** The pages of the test sites. Each is as small as its purpose allows. */
import type { Exchange } from '../../service/listen.ts';
import { articlePages } from './articles.ts';
import { everyday } from './everyday.ts';
import { pdf, wav } from './files.ts';
import { logins } from './logins.ts';
import { passkeys } from './passkeys.ts';
import { providers } from './providers.ts';
import type { Visit } from './sites.ts';
import { push } from './push.ts';
import { ways } from './ways.ts';

/**
 * Answers requests to the test sites from one table that maps a path to a page. A request enters
 * through answer, which looks up the path; a page with respond then writes its own response, and
 * the others are put together by html from their title, body, script and headers. Most behaviour
 * is chosen in the query, so one entry serves many cases, and elsewhere builds addresses on the
 * other of the two sites. The table keeps no state between requests: what a page remembers lies in
 * the browser, and the number of requests is handed in by the caller.
 */
export type Page = {
  /**
   * Shown beside the path in the list at "/", where it is put in as markup.
   */
  about: string;
  /**
   * Gives way to ?title= in the address. Without either, the title is made of path and host.
   */
  title?: string;
  /**
   * Goes into the document as markup, unescaped. A function is called anew for each request, which
   * a page needs when it depends on the address, the cookies or what was sent.
   */
  body?: string | ((exchange: Exchange, visit: Visit) => string);
  /**
   * Runs after the body has been parsed, so it can use the elements there by their ids. What must
   * run earlier, or needs a nonce, stands in the body as a script of its own.
   */
  script?: string;
  /**
   * Wins over the defaults of html, as long as the names are in lower case like those. Not looked
   * at when respond is there.
   */
  headers?: Record<string, string>;
  /** Answers the request itself, for anything but an ordinary page. */
  respond?: (exchange: Exchange, visit: Visit) => unknown;
};

/**
 * The timer is unreferenced, so a slow answer does not by itself keep the process alive.
 */
const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds).unref());
/**
 * The default counts only when the parameter is missing: "?ms=" gives 0, since an empty string
 * converts to 0.
 */
const number = (url: URL, name: string, otherwise: number) => Number(url.searchParams.get(name) ?? otherwise);
/** The same page on the other site. */
const elsewhere = (url: URL, path: string) =>
  `${url.protocol}//${url.host.includes('alpha') ? 'beta.test' : 'alpha.test'}${path}`;
/**
 * Decoded once at load and shared by all answers of /dot.png.
 */
const DOT = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
/**
 * The run is part of each address, so that a new run does not find the pictures of the last one in
 * the cache, where they may stay for 60 seconds.
 */
const pictures = (url: URL, otherwise: number) => {
  const [count, ads] = [number(url, 'count', otherwise), number(url, 'ads', 0)];
  // Spreads the ads evenly instead of putting them first. With 10 pictures and 3 ads, the
  // remainders of index * 3 are 0, 3, 6, 9, 2, 5, 8, 1, 4, 7, and those below 3 fall on the
  // pictures 0, 4 and 7. With no ads, nothing is below 0.
  const isAd = (index: number) => (index * ads) % count < ads;
  return Array.from(
    { length: count },
    (_, index) =>
      `<img src="/dot.png?${isAd(index) ? 'advertiser_id=' : ''}${index}-${url.searchParams.get('run') ?? ''}" width="16" height="16" alt="">`,
  ).join('');
};
/**
 * Ends with a space, so that the repeated text of /article keeps its sentences apart. It must
 * stand above the table, which reads it while it is being built.
 */
const lorem =
  'The station clock had stopped at ten past four, and nobody in the town could say which day. People set their watches by the bakery instead, which opened when the bread was done. ';

/**
 * The helpers html, icon and text are declared below and yet can be used here, because they are
 * called only from functions that run on a request. A call while the table is being built would
 * fail for icon and text, which are constants. Of two entries with the same path, the later one
 * wins, also among the groups spread in near the end.
 */
export const pages: Record<string, Page> = {
  '/page': {
    about: 'A plain page; ?title= names it',
    body: '<p><a id="next" href="/page?title=Next">Next</a> <a id="away" target="_blank" href="/page?title=Away">In a new tab</a></p>',
  },
  '/room': {
    about: 'Keeps the size that its first script found',
    body: '<script>const room = `${innerWidth} ${innerHeight}`</script><a id="next" target="_blank" href="/room?title=Behind">Next</a>',
  },
  '/hurries': {
    about: 'Goes on with its first script, to a page that never comes',
    body: '<script>location.href = "/never"</script><p>Words that can be read meanwhile</p>',
  },
  '/leads-on': {
    about: 'Goes on to a plain page with its first script, as short links do',
    body: '<script>location.replace("/page?title=Arrived")</script>',
  },
  '/asks-for-cookies': {
    about: 'Asks whether it may use its cookies in a frame, as embedded sign-ins do',
    script:
      "document.requestStorageAccess().then(() => 'given', ({ name }) => name).then((answer) => parent.postMessage(answer, '*'));",
  },
  '/brands': {
    about: 'Answers with what the request says of the browser',
    // Accept-CH asks the browser to add the full version list to later requests, so a first visit
    // may not show it yet. The pattern can be in lower case because Node gives header names that
    // way.
    respond: ({ request, response }) =>
      void response
        .writeHead(200, { 'content-type': 'text/html', 'accept-ch': 'Sec-CH-UA-Full-Version-List' })
        .end(JSON.stringify(Object.entries(request.headers).filter(([name]) => /^(sec-ch-|user-agent)/.test(name)))),
  },
  '/members-only': {
    about: 'Shows itself only to those who come from a page of its own site',
    respond: ({ request, response, url }) => {
      // URL.parse gives null for a missing or malformed referrer instead of throwing, and the
      // comparison is then false. The host includes the port, so the same name on another port
      // counts as foreign.
      const isOwn = URL.parse(request.headers.referer ?? '')?.host === url.host;
      response
        .writeHead(isOwn ? 200 : 403, { 'content-type': 'text/html' })
        .end(`<title>${isOwn ? 'Welcome' : 'Forbidden'}</title>`);
    },
  },
  '/asks': {
    about: 'Asks with its first script, and tells the page around it',
    body: '<script>document.title = `Said ${confirm("Well?")}`; parent.postMessage(document.title, "*")</script>',
  },
  '/from-afar': {
    about: 'Counts as a page of the internet, from which nothing on this computer is reached unasked',
    // The empty data: icon keeps the browser from asking this server for one, which would be a
    // request of the very kind that the header is about.
    respond: ({ response }) =>
      void response
        .writeHead(200, { 'content-type': 'text/html', 'content-security-policy': 'treat-as-public-address' })
        .end('<link rel="icon" href="data:,"><title>From afar</title>'),
  },
  '/rights': {
    about: 'Keeps what its first script found that it may do',
    body: '<script>const first = Notification.permission</script>',
  },
  '/cookie': {
    about: 'Sets a cookie and shows those it was sent',
    headers: { 'set-cookie': 'seen=1; Max-Age=86400; Path=/' },
    // Shows what came with this request, not what the answer sets: without other cookies, the
    // first visit says "none" and the second "seen=1".
    body: (_exchange, { cookie }) => `<p id="sent">${cookie || 'none'}</p>`,
  },
  '/storage': {
    about: 'Counts its visits in localStorage',
    script: 'localStorage.visits = Number(localStorage.visits ?? 0) + 1; document.body.append(localStorage.visits);',
  },
  '/redirect': {
    about: 'Redirects ?times= before it ends at ?to=',
    respond: ({ url, response }) => {
      const times = number(url, 'times', 1);
      const to = url.searchParams.get('to') ?? '/page?title=Arrived';
      // Counts down in the address itself: ?times=3 leads to 2, then to 1, then to the goal, which
      // makes three redirects. The goal is encoded on each hop, or an "&" within it would end it
      // early.
      response
        .writeHead(302, { location: times > 1 ? `/redirect?times=${times - 1}&to=${encodeURIComponent(to)}` : to })
        .end();
    },
  },
  '/redirect-away': {
    about: 'Redirects to the other site',
    // Goes to beta.test if the host contains "alpha", and to alpha.test otherwise, with the same
    // protocol and without a port.
    respond: ({ url, response }) =>
      void response.writeHead(302, { location: elsewhere(url, '/page?title=Other+site') }).end(),
  },
  '/slow': {
    about: 'Answers after ?ms=, with ?field in which one can write',
    respond: async (exchange) => {
      // Nothing is sent before the wait is over, not even the headers, so the browser stays on its
      // former page until then.
      await wait(number(exchange.url, 'ms', 2000));
      const field = exchange.url.searchParams.has('field') ? '<textarea autofocus aria-label="Note"></textarea>' : '';
      // No count is passed on here, so data-load is 1 on this page however often it is requested.
      // The same holds for /status.
      html(exchange, 'Slow', `<p>At last.</p>${field}`);
    },
  },
  '/never': { about: 'Never answers', respond: () => {} },
  '/endless': {
    about: 'Shows its text, but one picture never ends',
    body: '<p>Still loading.</p><img src="/never" alt="">',
  },
  '/status': {
    about: 'Answers with the status ?code=',
    // Other pages post here as well, to get an answer with a status of their choice; what they
    // send is ignored.
    respond: (exchange) =>
      html(exchange, 'Status', '<p>Not what you wanted.</p>', { status: number(exchange.url, 'code', 404) }),
  },
  '/empty': {
    about: 'A page with nothing in it',
    // Written by hand, as html would add a title, a heading, styles and an icon.
    respond: ({ response }) =>
      void response.writeHead(200, { 'content-type': 'text/html' }).end('<div id="root"></div>'),
  },
  '/long': {
    about: 'Long enough to scroll, with anchors',
    body: Array.from({ length: 60 }, (_, index) => `<h2 id="part-${index}">Part ${index}</h2><p>${lorem}</p>`).join(''),
  },
  '/article': {
    about: 'A text with a title, an author and things around it',
    body: `<nav><a href="/">All</a></nav><article><h1>The clock at the station</h1><p class="byline">By Mara Lind</p>${`<p>${lorem.repeat(3)}</p>`.repeat(8)}</article><aside>Subscribe!</aside>`,
  },
  ...Object.fromEntries(
    ['phishing', 'malware', 'unwanted-software'].map((kind): [string, Page] => [
      `/threat/${kind}`,
      {
        about: `At beta.test on the threat list as ${kind}: never opens there`,
        body: '<p>You should not be here.</p>',
      },
    ]),
  ),
  '/popup': {
    about: 'Opens windows of every kind',
    body: '<button id="small">Small window</button> <button id="tab">Tab</button> <a id="link" target="_blank" rel="opener" href="/child">Link</a> <p id="heard"></p>',
    script: `small.onclick = () => { window.child = open('/child', 'child', 'width=420,height=320'); }; tab.onclick = () => open('/child');
      addEventListener('message', (event) => { heard.textContent = event.data; });`,
  },
  '/club': {
    about: 'Keeps its sign-in for as long as the tab is open',
    body: '<button id="enter">Sign in</button> <p id="who"></p>',
    script: `who.textContent = sessionStorage.member ?? 'nobody'; enter.onclick = () => { who.textContent = sessionStorage.member = 'Ada'; };`,
  },
  '/child': {
    about: 'Greets the page that opened it',
    body: '<button id="close">Close</button>',
    script:
      "opener?.postMessage('hello from the child', '*'); document.getElementById('close').onclick = () => window.close();",
  },
  '/frames': {
    about: 'Frames of its own site and of the other one',
    // The first address is relative and so shares the origin of the page; the second is on the
    // other site.
    body: ({ url }) =>
      `<iframe name="own" src="/page?title=Own"></iframe><iframe name="other" src="${elsewhere(url, '/form')}"></iframe>`,
  },
  '/found': {
    about:
      'Allows only frames and its first script, which tells the page around it what QuibNative says; ?frames has some',
    headers: { 'content-security-policy': "default-src 'none'; frame-src *; script-src 'nonce-first'" },
    body: ({ url }) => {
      // The frames load /found without ?frames and therefore have none of their own, which ends
      // the nesting. The script between them reaches into the first frame by its name, which its
      // shared origin allows.
      const frames = `<iframe name="own" src="/found"></iframe><script nonce="first">own.touched = true</script><iframe src="${elsewhere(url, '/found')}"></iframe>`;
      // The script stands in the body because it needs the nonce: the one that html adds has none,
      // and the policy would block it. The listener is set before anything is told, since in a
      // page without a frame around it parent is the window itself, which then hears its own
      // words.
      return `<script nonce="first">
        globalThis.heard = [];
        addEventListener('message', ({ origin, data }) => heard.push(origin + ' ' + data));
        const tell = (words) => parent.postMessage(words, '*');
        if (globalThis.QuibNative) QuibNative.invoke('permissions.query').then(({ granted }) => tell(granted.fs), ({ message }) => tell(message));
        else tell('nothing');
      </script>${url.searchParams.has('frames') ? frames : ''}`;
    },
  },
  '/beside': {
    about: 'Allows little, has frames, and tells what its first script saw of code that is not its own',
    headers: {
      'content-security-policy':
        "default-src 'self' https://beta.test; script-src 'unsafe-inline'; style-src 'unsafe-inline'",
    },
    // The braces keep dataset from becoming a global of the page. What was found goes into
    // attributes of the root element, where it can be read from the document later. A value that
    // is undefined becomes null in the JSON.
    body: ({ url }) =>
      `<script>{ const { dataset } = document.documentElement; dataset.page = 'ran'; dataset.seen = JSON.stringify([dataset.words, typeof chrome?.runtime, typeof quibHost]); }</script>
       <iframe src="/page?title=Own"></iframe><iframe src="${elsewhere(url, '/page?title=Other')}"></iframe>`,
  },
  '/ads': {
    about: 'A text with ads: a script, a frame and a picture of "ads." before the other site, and a box of its own',
    body: ({ url }) => {
      const ads = elsewhere(url, '').replace('//', '//ads.');
      return `<p>News</p><div class="ad-box">Buy!</div><iframe src="${ads}/page?title=Ad" width="300" height="250"></iframe>
        <img src="${ads}/dot.png" width="300" height="100" alt=""><p id="end">More news</p><script src="${ads}/advert.js"></script>`;
    },
  },
  '/advert.js': {
    about: 'The script of an ad',
    // The global exists only where the script was both loaded and run, so it tells whether the ad
    // got through.
    respond: ({ response }) =>
      void response.writeHead(200, { 'content-type': 'text/javascript' }).end('globalThis.advert = "shown"'),
  },
  '/form': {
    about: 'Fields of many kinds; what is sent comes back',
    body: `<form action="/echo" method="post"><input name="city" aria-label="City"><textarea name="story" data-quib-restore="safe" aria-label="Story"></textarea>
      <select name="size" aria-label="Size"><option>small<option>large</select><input name="file" type="file" aria-label="File"><button>Send</button></form>`,
  },
  '/note': { about: 'A field that has the caret at once', body: '<textarea autofocus aria-label="Note"></textarea>' },
  '/login': {
    about: 'Name and password',
    body: `<form action="/welcome" method="post"><input name="username" autofocus autocomplete="username" aria-label="Name"><input name="password" type="password" autocomplete="current-password" aria-label="Password"><button>Sign in</button></form>`,
  },
  '/welcome': { about: 'Where a sign-in ends', body: '<p>Welcome.</p>' },
  '/echo': {
    about: 'Shows what was sent to it',
    // Shows the body as it came, still encoded, such as "POST city=Oslo&size=small", and escaped
    // so that markup in it stays text. The form of /form names no encoding of its own, so a chosen
    // file arrives as its name only.
    body: (_exchange, { method, body }) => `<pre id="sent">${method} ${text(body)}</pre>`,
  },
  '/download': {
    about:
      'A file: ?name= (also one that can harm), ?begins= with it, ?size= in bytes, ?ms= it takes, ?broken after half of it, ?cut the same, but the rest can be had, ?silent the same without an end, ?unmeasured without telling its size',
    // Sends the file in ten parts, with a tenth of ?ms= after each. A request for the rest of a
    // file that was cut short is answered at once and in one piece.
    respond: async ({ url, request, response }) => {
      const name = url.searchParams.get('name') ?? 'notes.txt';
      const size = number(url, 'size', 1000);
      const isSilent = url.searchParams.has('silent');
      // A silent download counts as cut too, so it gets the same headers and its rest can be had
      // in the same way.
      const isCut = isSilent || url.searchParams.has('cut');
      // Gives NaN without a Range header and 0 for "bytes=0-". Both are falsy, so both lead to the
      // answer from the start.
      const from = Number(/^bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1]);
      // Only cut downloads honour a range. For the others, ?broken among them, a request for the
      // rest brings the whole file with status 200.
      if (isCut && from) {
        // The last position is included: with 1000 bytes from 600 on, it reads "bytes
        // 600-999/1000", and the length is 400.
        const range = `bytes ${from}-${size - 1}/${size}`;
        // The ETag is the same as in the first answer, which tells the browser that both pieces
        // belong to one file.
        return void response
          .writeHead(206, { 'content-range': range, 'content-length': size - from, etag: '"one"' })
          .end(Buffer.alloc(size, 'quib').subarray(from));
      }
      // Spreading false adds nothing, so the headers for resuming appear only on cut downloads.
      // Without a length, the browser cannot know how much is still to come. The name is
      // percent-encoded, so a quote or a line break in it cannot end the header early.
      response.writeHead(200, {
        ...(isCut && { etag: '"one"', 'accept-ranges': 'bytes' }),
        'content-type': 'application/octet-stream',
        ...(!url.searchParams.has('unmeasured') && { 'content-length': size }),
        'content-disposition': `attachment; filename="${encodeURIComponent(name)}"`,
      });
      const begins = url.searchParams.get('begins') ?? '';
      // Also stops when the browser has gone away, instead of writing on to a closed connection.
      for (let part = 0; part < 10 && !response.destroyed; part++) {
        // Takes the difference of two rounded positions, so that the parts add up to exactly the
        // size announced. With 15 bytes they begin 1, 2, 1, 2 and end at 15; rounding a tenth down
        // each time would give only 10.
        const bytes = Buffer.alloc(Math.floor((size * (part + 1)) / 10) - Math.floor((size * part) / 10), 'quib');
        // Overwrites the start of the first part and does not lengthen it. What does not fit into
        // that tenth is left out.
        if (part === 0) bytes.write(begins);
        response.write(bytes);
        await wait(number(url, 'ms', 0) / 10);
        // Six of the ten parts are out by now, 600 of 1000 bytes, and the connection stays open
        // without another word. This must come before the next line, which would close it, as
        // silent implies cut.
        if (part === 5 && isSilent) return;
        // Breaks the connection instead of ending the response, so the browser sees that bytes are
        // missing. The wait before it gives the parts already written time to go out.
        if (part === 5 && (isCut || url.searchParams.has('broken'))) response.destroy();
      }
      response.end();
    },
  },
  '/paper.pdf': {
    about: 'A PDF file with ?pages=, each with ?text=',
    // The later pages carry their number: ?text=Hi&pages=3 gives "Hi", "Hi 2" and "Hi 3".
    respond: ({ url, response }) =>
      void response
        .writeHead(200, { 'content-type': 'application/pdf' })
        .end(pdf(url.searchParams.get('text') ?? 'A paper', number(url, 'pages', 1))),
  },
  '/report': {
    about: 'A PDF that only its header tells; ?name= in it',
    // Neither the address nor its ending says PDF, so the type has to. The starred form of the
    // filename carries letters beyond ASCII, percent-encoded as UTF-8.
    respond: ({ url, response }) =>
      void response
        .writeHead(200, {
          'content-type': 'application/pdf',
          'content-disposition': `inline; filename*=UTF-8''${encodeURIComponent(url.searchParams.get('name') ?? 'paper.pdf')}`,
        })
        .end(pdf('A report')),
  },
  '/sound.wav': {
    about: 'A tone; "?seconds=60" for a longer one',
    respond: ({ url, request, response }) => {
      // The whole tone is computed for each request, even if only its end is asked for.
      const sound = wav(440, Number(url.searchParams.get('seconds') ?? 3));
      const start = /^bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1]; // players go to a later place only if they can ask for it
      // The start is kept as a string, so that "0" is truthy and "bytes=0-" gets a 206, which
      // tells a player that it may seek. An upper limit in the request is ignored: the answer runs
      // to the end and says so.
      const range = start && { 'content-range': `bytes ${start}-${sound.length - 1}/${sound.length}` };
      response
        .writeHead(start ? 206 : 200, { 'content-type': 'audio/wav', ...range })
        .end(sound.subarray(Number(start ?? 0)));
    },
  },
  '/talks': {
    about: 'Two long recordings',
    body: '<audio src="/sound.wav?seconds=200" controls></audio><audio src="/sound.wav?seconds=300" controls></audio>',
  },
  '/media': {
    about: 'A tone to play, and a moving picture that can fill the screen',
    body: '<audio id="sound" src="/sound.wav" controls loop></audio><video id="film" width="320" height="180" muted playsinline></video><button id="full">Full screen</button>',
    script: `const canvas = document.createElement('canvas'), pen = canvas.getContext('2d'); let turn = 0;
      setInterval(() => { pen.fillStyle = 'hsl(' + (turn += 5) + ' 60% 50%)'; pen.fillRect(0, 0, 300, 150); }, 50);
      film.srcObject = canvas.captureStream(20); film.play(); full.onclick = () => film.requestFullscreen();`,
  },
  '/strict': {
    about: 'Allows nothing but its own text',
    body: '<p id="text">Only text.</p><img src="/icon.svg" alt="">',
    headers: {
      'content-security-policy': "default-src 'none'; sandbox allow-same-origin; require-trusted-types-for 'script'",
      'x-frame-options': 'DENY',
      'cross-origin-opener-policy': 'same-origin',
    },
  },
  '/push-state': {
    about: 'Changes its address without a load',
    body: '<button id="go">Go</button> <button id="replace">Replace</button> <p id="where"></p>',
    script: `let step = 0; const show = () => { where.textContent = location.search; document.title = 'Step ' + step; };
      go.onclick = () => { history.pushState(++step, '', '?step=' + step); show(); }; replace.onclick = () => { history.replaceState(step, '', '?replaced'); show(); };
      onpopstate = (event) => { step = event.state ?? 0; show(); };`,
  },
  '/leave': {
    about: 'Asks before it is left',
    body: '<input aria-label="Text">',
    script: 'onbeforeunload = (event) => event.preventDefault();',
  },
  '/editor': {
    about:
      'Sends its text after each pause with ?method= to a server that answers with the status ?code=, and looks at nothing else; begins with ?text=',
    // Each input clears the message and restarts the timer, so one request goes out 200 ms after
    // the last key. Only exactly "PATCH" is taken over, anything else becomes POST. The message
    // depends on ok alone, which is true for a status from 200 to 299.
    body: ({ url }) =>
      `<div id="text" contenteditable aria-label="Text" style="border: 1px solid; min-height: 4em">${url.searchParams.get('text') ?? ''}</div><p id="said"></p>
      <script>let pause;
        text.oninput = () => {
          said.textContent = '';
          clearTimeout(pause);
          pause = setTimeout(async () => {
            const { ok } = await fetch('/status?code=${number(url, 'code', 200)}', { method: '${url.searchParams.get('method') === 'PATCH' ? 'PATCH' : 'POST'}', body: text.innerHTML });
            said.textContent = ok ? 'Saved' : 'Not saved';
          }, 200);
        };</script>`,
  },
  '/letter': {
    about: 'A letter, with fields of all kinds around it; shows what its script has heard of',
    body: `<form action="/echo" method="post"><input id="to" name="to" aria-label="To"><input id="subject" name="subject" aria-label="Subject"><select id="size" name="size" aria-label="Size"><option>small<option>large</select>
      <label><input id="copy" name="copy" type="checkbox"> Copy to me</label><textarea id="note" name="note" aria-label="Note"></textarea><div id="text" contenteditable aria-label="Text" style="border: 1px solid; min-height: 4em"></div>
      <iframe id="frame" srcdoc="<body contenteditable></body>" title="More text"></iframe><button>Send</button></form><form>
      <input id="password" type="password" aria-label="Password"><input id="card" autocomplete="cc-number" aria-label="Number"><input id="code" autocomplete="one-time-code" aria-label="Code"><input id="off" autocomplete="off" aria-label="Word"></form><p id="heard"></p>`,
    script:
      "const all = new Set(); for (const name of ['input', 'change']) document.addEventListener(name, ({ target }) => { heard.textContent = [...all.add(target.id)].sort().join(); });",
  },
  '/steps': {
    about: 'A form in two steps, whose fields have labels but no names',
    body: '<div id="step"></div><button id="next">Next</button>',
    script: `let ids = 0; const show = (label) => { step.innerHTML = '<label for=f' + ++ids + '>' + label + '</label><textarea id=f' + ids + '></textarea>'; };
      next.onclick = () => show('History'); show('Allergies');`,
  },
  '/customers': {
    about: 'One customer after another in the same fields, which are saved as one writes',
    body: '<button>Ann</button><button>Bob</button><button>Eve</button><h1 id="who"></h1><input id="phone" aria-label="Phone"><textarea id="note" aria-label="Note"></textarea><div id="terms" contenteditable aria-label="Terms" style="border: 1px solid; min-height: 4em"></div>',
    script: `const fields = [[phone, 'value'], [note, 'value'], [terms, 'innerText']];
      const stored = (customer, field) => localStorage[customer + field.id] ?? (field === phone ? customer + ' 555' : customer === 'Eve' ? 'Half the price' : '');
      const show = (customer) => {
        who.textContent = customer;
        for (const [field, text] of fields) field[text] = stored(customer, field);
      };
      for (const [field, text] of fields) field.oninput = () => {
        localStorage[who.textContent + field.id] = field[text];
        void fetch('/status?code=200', { method: 'POST', body: field[text] });
      };
      document.onclick = ({ target }) => target.matches('button') && show(target.textContent);
      show('Ann');`,
  },
  '/shared-text': {
    about:
      'A text that is saved as one writes, and a title that is drawn: its letters are heard by a field that nobody sees',
    body: '<h1 id="heading"></h1><div style="position: relative; overflow: hidden; height: 0"><textarea id="ear" style="position: absolute"></textarea></div><div id="text" contenteditable></div><textarea id="article"></textarea>',
    script:
      "article.value = localStorage.article ?? 'Oslo is a town.'; text.innerHTML = localStorage.text ?? 'Dear Bob,'; text.oninput = () => { localStorage.text = text.innerHTML; }; ear.oninput = () => { heading.textContent += ear.value; };",
  },
  '/hang': {
    about: 'Stops answering when clicked',
    body: '<button id="hang">Hang</button>',
    script: 'hang.onclick = () => { for (;;); };',
  },
  '/ask': {
    about: 'Asks for permissions',
    body: '<button id="place">Place</button><button id="camera">Camera</button><button id="sound">Microphone</button><button id="notes">Notifications</button><button id="read">Clipboard</button><button id="screen">Screen</button><p id="answer"></p>',
    script: `const asks = { place: () => new Promise((yes, no) => navigator.geolocation.getCurrentPosition(yes, no)), camera: () => navigator.mediaDevices.getUserMedia({ video: true }),
      sound: () => navigator.mediaDevices.getUserMedia({ audio: true }), notes: () => Notification.requestPermission(), read: () => navigator.clipboard.readText(), screen: () => navigator.mediaDevices.getDisplayMedia() };
      for (const [id, ask] of Object.entries(asks)) document.getElementById(id).onclick = () => ask().then((value) => answer.textContent = id + ': ' + (typeof value === 'string' ? value : 'yes'), (error) => answer.textContent = id + ': ' + error.message);`,
  },
  '/app': {
    about: 'Can become an app',
    body: '<link rel="manifest" href="/app.webmanifest"><p><a id="out" href="/page">Out of the app</a> <a id="sign-in" href="/oauth/authorize">Sign in</a></p>',
  },
  '/app.webmanifest': {
    about: 'Its manifest',
    // The scope covers addresses that begin with /app. Both links on the app's page, /page and
    // /oauth/authorize, therefore lead out of it.
    respond: ({ response }) =>
      void response.writeHead(200, { 'content-type': 'application/manifest+json' }).end(
        JSON.stringify({
          name: 'Test app',
          start_url: '/app',
          scope: '/app',
          display: 'standalone',
          theme_color: '#3366aa',
          background_color: '#eef',
          icons: [{ src: '/icon.svg', sizes: 'any', type: 'image/svg+xml' }],
        }),
      ),
  },
  '/oauth/authorize': {
    about: 'A sign-in page that leads back to the app',
    body: '<a id="back" href="/app">Back to the app</a>',
  },
  '/feedback': {
    about: 'Takes feedback itself',
    script: 'window.__quibFeedback = { version: 1, submit: (report) => { window.report = report; return true; } };',
  },
  '/many': { about: '?count= pictures, each a request', body: ({ url }) => pictures(url, 500) },
  '/measured': {
    about:
      'Tells the server when it is painted and when it is loaded; ?count= pictures, ?ads= of which filter lists know',
    // The link carries only the next run, not ?count= or ?ads=, so the page behind it has no
    // pictures. In the script, a frame callback runs before its frame is painted, and the timer
    // within it puts the message after that. The query goes along, so the reports can be told
    // apart.
    body: ({ url }) =>
      `<a id="next" target="_blank" href="/measured?run=${number(url, 'run', 0) + 1}">Next</a>${pictures(url, 0)}`,
    script:
      "requestAnimationFrame(() => setTimeout(() => fetch('/painted' + location.search))); onload = () => fetch('/loaded' + location.search);",
  },
  '/painted': { about: 'Hears of it', respond: ({ response }) => void response.writeHead(204).end() },
  '/loaded': { about: 'Hears of it', respond: ({ response }) => void response.writeHead(204).end() },
  '/icon.svg': {
    about: 'The icon of every page',
    // The colour shows which site an icon came from. It may be cached for a minute, so not every
    // load asks for it.
    respond: ({ url, response }) =>
      void response
        .writeHead(200, { 'content-type': 'image/svg+xml', 'cache-control': 'max-age=60' })
        .end(icon(url.host.includes('beta') ? '#28a' : '#a62')),
  },
  '/dot.png': {
    about: 'One point, as cheap to draw as a picture can be',
    // The query is ignored: differing addresses give the same bytes, but each is a request and a
    // cache entry of its own.
    respond: ({ response }) =>
      void response.writeHead(200, { 'content-type': 'image/png', 'cache-control': 'max-age=60' }).end(DOT),
  },
  '/heavy-icon': { about: 'Its icon is far too large', body: '<link rel="icon" href="/heavy.svg">' },
  '/heavy.svg': {
    about: 'That icon',
    // The spaces after the closing tag are allowed in XML, so the picture still draws and is only
    // heavy to load, at more than 600,000 bytes.
    respond: ({ response }) =>
      void response.writeHead(200, { 'content-type': 'image/svg+xml' }).end(icon('#333') + ' '.repeat(600_000)),
  },
  '/suggest': {
    about: 'Completes what somebody searches for, after ?ms=',
    respond: async ({ url, response }) => {
      await wait(number(url, 'ms', 0));
      response.setHeader('content-type', 'application/json');
      // For ?q=oslo this gives {"suggestions":["oslo at night"]}.
      response.end(JSON.stringify({ suggestions: [`${url.searchParams.get('q')} at night`] }));
    },
  },
  '/translate': {
    about: 'German, with what must stay as it is',
    body: `<h2 id="hello">Guten Tag</h2><p id="changed">Ein Satz.</p><input id="typed" type="search" placeholder="Suche" value="eigene Worte">
      <input id="secret" type="password" placeholder="geheim"><code id="code">let x</code><p id="link">www.alpha.test</p>
      <div id="shadow"></div><iframe srcdoc='<html lang=de>Rahmen'></iframe>`,
    script: "document.documentElement.lang = 'de'; shadow.attachShadow({ mode: 'open' }).textContent = 'Im Schatten';",
  },
  ...articlePages,
  ...everyday,
  ...passkeys,
  ...providers,
  ...logins,
  ...ways,
  ...push,
  '/': {
    about: 'This list',
    // Has to be a function: pages has no value yet while the table is being built. On a request it
    // lists all entries, the groups spread in and this one included.
    body: () =>
      `<ul>${Object.entries(pages)
        .map(([path, { about }]) => `<li><a href="${path}">${path}</a> ${about}</li>`)
        .join('')}</ul>`,
  },
};

/**
 * Sends a request to its page. The result of respond is handed back, so the caller can wait for a
 * page that takes its time or see it fail.
 */
export function answer(exchange: Exchange, visit: Visit, count: number): unknown {
  const { url, response } = exchange;
  // Looks only at the table's own keys, so nothing inherited from Object is taken for a page.
  const page = Object.hasOwn(pages, url.pathname) ? pages[url.pathname] : undefined;
  if (!page) return void response.writeHead(404, { 'content-type': 'text/plain' }).end('There is no such page.');
  // From here on, the other fields of the page have no effect, and the count is not passed on.
  if (page.respond) return page.respond(exchange, visit);
  const body = typeof page.body === 'function' ? page.body(exchange, visit) : (page.body ?? '');
  // Spreading the page hands over its headers and script; it has no status, so 200 applies. An
  // empty ?title= still counts as given.
  html(exchange, url.searchParams.get('title') ?? page.title ?? `${url.pathname} of ${url.hostname}`, body, {
    ...page,
    count,
  });
}

/** Each document shows how often its address was requested, so that a test can tell whether a page was reloaded. */
function html(
  { response }: Exchange,
  title: string,
  body: string,
  {
    status = 200,
    headers = {},
    script = '',
    count = 1,
  }: { status?: number; headers?: Record<string, string>; script?: string; count?: number } = {},
): void {
  // With no-store, a return to the page asks the server again, without which the count in
  // data-load would fall behind. The page's headers come last so that they can replace these.
  response.writeHead(status, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store', ...headers });
  // The title is escaped, while body and script go in as they are. The usual icon is left out if
  // the body brings its own, and an empty script adds no element.
  response.end(
    `<!doctype html><html lang="en" data-load="${count}"><meta charset="utf-8"><title>${text(title)}</title>` +
      `${body.includes('rel="icon"') ? '' : '<link rel="icon" href="/icon.svg">'}<style>body{font:16px/24px sans-serif;max-width:640px;margin:40px auto;padding:0 20px}iframe{width:100%;height:200px}</style>` +
      `<h1>${text(title)}</h1>${body}${script && `<script>${script}</script>`}</html>`,
  );
}

/**
 * Fills the whole square, so the colour can be recognised at the size of a tab's icon.
 */
const icon = (colour: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16"><path fill="${colour}" d="M0 0h16v16H0z"/></svg>`;
/**
 * Replaces in a single pass, so the "&" of a new reference is not escaped again: "<" becomes
 * "&#60;". Single quotes stay as they are, so within an attribute the result needs double quotes
 * around it.
 */
const text = (value: string) => value.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
