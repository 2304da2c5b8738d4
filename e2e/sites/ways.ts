/** Every way from one page to another that the web knows, for going through them by hand or by script. */
import type { Page } from './pages.ts';

const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds).unref());
const text = (value: string) => value.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
const file = (about: string, type: string, body: string): Page => ({
  about,
  respond: ({ response }) => void response.writeHead(200, { 'content-type': type }).end(body),
});

/** The cases that are links: each link's id and attributes. */
const LINKS: [id: string, attributes: string][] = [
  ['plain', 'href="/page?title=Plain"'],
  ['self', 'target="_self" href="/page?title=Self"'],
  ['blank', 'target="_blank" href="/page?title=Blank"'],
  ['named', 'target="named" href="/child?named"'],
  ['noopener', 'target="_blank" rel="noopener" href="/child?noopener"'],
  ['opener', 'target="_blank" rel="opener" href="/child?opener"'],
  ['hash', 'href="#below"'],
  ['nothing', 'href="/loaded"'],
  ['loop', 'href="/redirect-loop"'],
  ['download', 'download="named.txt" href="/text.txt"'],
  ['saved', 'href="/download?name=header.txt"'],
  ['data', 'href="data:text/html,<title>Data</title>data"'],
  ['script', 'href="javascript:void(document.title=\'Script\')"'],
  ['mail', 'href="mailto:ada@alpha.test?subject=Hello"'],
  ['phone', 'href="tel:+4912345"'],
  ['strange', 'href="strange:thing"'],
  ['led', 'href="/redirect?to=strange:led"'],
];

export const ways: Record<string, Page> = {
  '/ways': {
    about: 'Links, forms and scripts that lead elsewhere in every way',
    body: `<p>${LINKS.map(([id, attributes]) => `<a id="${id}" ${attributes}>${id}</a>`).join(' ')}</p>
      <form id="post" method="post" action="/echo"><input name="a" value="1"><button id="send">Send</button> <button id="send-window" formtarget="_blank">Into a window</button> <button id="send-frame" formtarget="inner">Into the frame</button></form>
      <button id="blob">Blob</button> <button id="blob-file">Save a blob</button> <button id="write">Write into a window</button>
      <iframe name="inner" src="/inner"></iframe><p style="height:2000px"></p><h2 id="below">Below</h2>`,
    script: `const blobOf = (text, type) => URL.createObjectURL(new Blob([text], { type }));
      blob.onclick = () => { location.href = blobOf('<title>Blob</title>blob', 'text/html'); };
      document.getElementById('blob-file').onclick = () => Object.assign(document.createElement('a'), { href: blobOf('from a blob', 'text/plain'), download: 'blob.txt' }).click();
      write.onclick = () => { window.made = open('', 'made', 'width=300,height=200'); made.document.write('<title>Written</title><p id="text">written</p>'); made.document.close(); };`,
  },
  '/inner': {
    about: 'A frame that leads its top elsewhere',
    body: '<a id="top" target="_top" href="/page?title=Top">Top</a> <a id="parent" target="_parent" href="/page?title=Parent">Parent</a> <a id="within" href="/page?title=Within">Within</a>',
  },
  '/redirect-loop': {
    about: 'Redirects to itself',
    respond: ({ response }) => void response.writeHead(302, { location: '/redirect-loop' }).end(),
  },
  '/meeting': {
    about: 'Starts a program by itself, as pages of meetings do',
    body: '<iframe src="strange:first"></iframe>',
    script: 'const again = () => { for (let count = 0; count < 5; count++) location.href = `strange:${count}`; };',
  },
  '/refresh': {
    about: 'Goes on by itself',
    body: '<meta http-equiv="refresh" content="0; url=/page?title=Refreshed">',
  },
  '/based': {
    about: 'Its links count from elsewhere',
    body: '<base href="/deep/er/"><a id="up" href="../../page?title=Based">Up</a>',
  },
  '/frameset': file(
    'A page of frames',
    'text/html',
    '<title>Frameset</title><frameset cols="50%,50%"><frame name="one" src="/inner"><frame name="two" src="/page?title=Two"></frameset>',
  ),
  '/refuses-frames': {
    about: 'Will not be shown in a frame',
    headers: { 'x-frame-options': 'DENY' },
    body: '<p>Alone.</p>',
  },
  '/framing': { about: 'Holds a page that refuses', body: '<iframe src="/refuses-frames"></iframe>' },
  '/unloads': {
    about: 'Does things while it is left',
    script:
      "onpagehide = () => { navigator.sendBeacon('/loaded?beacon'); try { location.href = '/page?title=Trap'; open('/page?title=Trap'); } catch {} }; onunload = () => { location.href = '/page?title=Trap'; };",
  },
  '/text.txt': file('A text', 'text/plain; charset=utf-8', 'Plain text, with ümlauts.'),
  '/data.json': file('Data', 'application/json', '{"a":[1,2,3]}'),
  '/data.xml': file('A tree', 'text/xml', '<?xml version="1.0"?><tree><leaf/></tree>'),
  '/worker': {
    about: 'Its second visit is answered by its service worker',
    body: '<p id="state">first</p>',
    script:
      "navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready).then(() => { state.textContent = 'ready'; });",
  },
  '/worker.js': file(
    'That worker',
    'text/javascript',
    "addEventListener('activate', (event) => event.waitUntil(clients.claim())); addEventListener('fetch', (event) => { if (event.request.url.endsWith('/from-worker')) event.respondWith(new Response('<title>From the worker</title>', { headers: { 'content-type': 'text/html' } })); });",
  ),
  '/secret': {
    about: 'Behind a password of the server: Ada, lace. ?realm= names the place, ?picture shows one from there',
    respond: async ({ url, request, response }) => {
      const [, given = ''] = /^Basic (.*)$/.exec(request.headers.authorization ?? '') ?? [];
      const isRight = Buffer.from(given, 'base64').toString() === 'Ada:lace';
      await wait(1);
      response.writeHead(isRight ? 200 : 401, {
        'content-type': 'text/html; charset=utf-8',
        'cache-control': 'no-store',
        ...(!isRight && {
          'www-authenticate': `Basic realm="${text(url.searchParams.get('realm') ?? 'The cellar')}", charset="UTF-8"`,
        }),
      });
      response.end(
        isRight
          ? `<title>Secret</title><p id="sent">${request.method}</p>`
          : '<title>Refused</title><p>Not without a name.</p>',
      );
    },
  },
};
