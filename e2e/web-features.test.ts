/** What sites expect of the engine, where it does less for embedded pages and we stand in for it. */
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { answer } from './harness/prompts.ts';

/**
 * Source text, evaluated in the page, for an array of functions. The first check below maps it
 * through String and compares the results by position, so a function added here needs its name at
 * the same place in the expected list.
 */
const GENUINE = `[navigator.permissions.query, MediaDevices.prototype.getUserMedia, CredentialsContainer.prototype.get,
  Element.prototype.requestPointerLock, HTMLMediaElement.prototype.play, Notification, window.open, document.write, Function.prototype.toString]`;

/** What a frame from the other site reports. */
const inFrame = (path: string) => `new Promise((resolve) => { onmessage = ({ data }) => resolve(data);
  const frame = document.createElement('iframe'); frame.src = 'https://beta.test${path}'; document.body.append(frame); })`;

// The two credential requests come first, one by one, and then a table of expressions with the
// values a site should get. The tab checked for its first request is opened between the two,
// because it needs the names learned from an earlier page.
test("sites find the engine's usual features and no signs of tampering", async () => {
  // A first page that redirects at once must not be lost, nor its popups.
  await using app = await startApp({ args: ['--url=https://alpha.test/leads-on'] });
  const frame = await app.window();
  const page = await app.tab('title=Arrived');
  await frame.until("document.querySelector('.tab.active').innerText.includes('Arrived')");

  // For a visible page the engine would crash: it has no UI to show a wallet's credentials, or passkeys without a prompt.
  await page.click({ x: 300, y: 300 });
  // The keys are source text for the argument of get, the values the names of the errors. The
  // catch turns a rejection into its name, so a request that succeeded would yield something else
  // and fail the comparison too.
  for (const [wish, refusal] of Object.entries({
    "{ digital: { requests: [{ protocol: 'openid4vp', data: {} }] } }": 'NotSupportedError',
    "{ uiMode: 'immediate', password: true, publicKey: { challenge: new Uint8Array(9) } }": 'NotAllowedError',
  }))
    expect(await page.run(`navigator.credentials.get(${wish}).catch(({ name }) => name)`), wish).toBe(refusal);

  // Expressions boil down what they find to strings, booleans, null and arrays, since functions
  // and DOM objects could not be compared here by value. The key serves as the message when an
  // expectation fails.
  const found: Record<string, [expression: string, answer: unknown]> = {
    'functions of the engine': [
      `${GENUINE}.map(String)`,
      ['query', 'getUserMedia', 'get', 'requestPointerLock', 'play', 'Notification', 'open', 'write', 'toString'].map(
        (name) => `function ${name}() { [native code] }`,
      ),
    ],
    'notices of the usual kind': [
      `(() => { const note = new Notification('Hi', { body: 'there' });
        return [note.title, note.body, note.constructor === Notification, 'onclick' in Notification.prototype, String(note), Object.keys(note)]; })()`,
      ['Hi', 'there', true, true, '[object Notification]', []],
    ],
    'worklets for sound and for drawing': [
      `Promise.all([new AudioContext().audioWorklet, CSS.paintWorklet].map((one) => one.addModule('data:text/javascript,1'))).then(() => true)`,
      true,
    ],
    'the letters on the keys': ["navigator.keyboard.getLayoutMap().then((keys) => keys.get('KeyQ'))", 'q'],
    'Escape for games': ['navigator.keyboard.lock().then(() => navigator.keyboard.unlock()).then(() => true)', true],
    'no accounts and payments that nobody would be asked for': [
      "['IdentityCredential', 'PaymentRequest'].filter((name) => name in globalThis)",
      [],
    ],
    'a place for credentials': [
      `Promise.all([navigator.credentials.preventSilentAccess(), navigator.credentials.get({ password: true })])`,
      [null, null],
    ],
    'no name of the embedding, neither in the first request of a tab nor in scripts and workers': [
      `(async () => {
        const worker = new Worker(URL.createObjectURL(new Blob(['postMessage(JSON.stringify(navigator.userAgentData))'])));
        const inWorker = await new Promise((resolve) => { worker.onmessage = ({ data }) => resolve(data); });
        const requested = await (await fetch('/brands')).text();
        return [JSON.stringify(navigator.userAgentData), inWorker, requested].map((told) => [told.includes('Chromium'), told.includes('Frame')]);
      })()`,
      Array.from({ length: 3 }, () => [true, false]),
    ],
    'cookies in frames': [inFrame('/asks-for-cookies'), 'given'],
    'no questions of frames': [inFrame('/asks'), 'Said false'],
  };
  await page.until("!JSON.stringify(navigator.userAgentData).includes('Frame')"); // the browser learns the engine's names from its first page
  app.launch(['https://alpha.test/brands?new']);
  // The lookahead at the start rejects a line with Frame anywhere in it, and only then is Chromium
  // required. Checking for Chromium alone would let a list through that names both.
  expect(await (await app.tab('?new')).text()).toMatch(/^(?!.*Frame).*Chromium/);
  // The expressions must run one after another: both frame checks assign the page's one onmessage
  // handler, so a second frame opened too early would take over the reply meant for the first.
  for (const [what, [expression, answer]] of Object.entries(found))
    expect(await page.run(expression), what).toEqual(answer);
}, 90_000);

test('sites see permission changes immediately, and a blocked popup returns null', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/rights?first'] });
  const frame = await app.window();
  let page = await app.tab('?first');
  // The first element is the page's own variable, with 'default' where the permission queries say
  // 'prompt'. The others keep the order of the names, so the third query, for pointer-lock, is the
  // fourth element of the answer.
  const states = `Promise.all(['geolocation', 'midi', 'pointer-lock', 'notifications'].map((name) =>
    navigator.permissions.query({ name }).then(({ state }) => state))).then((states) => [first, ...states])`;
  expect(await page.run(states)).toEqual(['default', 'prompt', 'prompt', 'prompt', 'prompt']);

  // The settings have words of their own: 'block' shows up as 'denied' in a query and 'allow' as
  // 'granted'. Nothing is set for pointer-lock, which must therefore stay at 'prompt' below.
  for (const [permission, state] of Object.entries({ geolocation: 'block', midi: 'allow', notifications: 'allow' }))
    await frame.run(
      `vantle.invoke('site-permissions-set', ${JSON.stringify({ origin: 'https://alpha.test', permission, state })})`,
    );
  // On a busy machine, a page's first script may run before the permissions arrive.
  let visits = 0;
  // Loads a new page per attempt, since a page's first script runs just once. The counter gives
  // each visit its own address, such as ?next-1 and then ?next-2, so the tab is not looked up by
  // the address it is about to leave.
  const next = async () => {
    await page.run(`location.href = '/rights?next-${++visits}'`);
    page = await app.tab(`?next-${visits}`);
    return page.run(states);
  };
  await expect.poll(next).toEqual(['granted', 'denied', 'granted', 'prompt', 'granted']);

  // A test's own evaluations count as a click for a few seconds.
  const expression = `const timer = setInterval(() => {
    if (navigator.userActivation.isActive) return;
    clearInterval(timer);
    document.title = 'Opened ' + open('/page?title=Unasked');
  }, 100)`;
  app.launch(['https://alpha.test/page?title=Other']);
  const other = await app.tab('title=Other');
  // Sent as a bare protocol command, because run would give the page the very activation that the
  // script waits to lose. The command merely starts the timer; the outcome comes back through the
  // title, where a blocked popup reads 'Opened null'.
  await other.send('Runtime.evaluate', { expression });
  await frame.until("document.querySelector('.tab.active').innerText.includes('Opened null')");
}, 90_000);

test('pages from the internet can reach programs on this computer only after the user allows it', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/from-afar'] });
  const frame = await app.window();
  // Yields 'opaque', the type of a no-cors response from another origin, if the request gets
  // through, and the error's name, 'TypeError', if it does not. Either way the promise resolves,
  // so it can be polled.
  const reach =
    "fetch('https://www.alpha.test/page', { mode: 'no-cors' }).then(({ type }) => type, ({ name }) => name)";
  // Two ways to make the first attempt: a fetch, which fails before the user has answered, and a
  // WebSocket, whose state is still 0 (connecting) right after it was created. That 0 says nothing
  // about success; the fetches after the answer do.
  for (const [site, knock, said] of [
    ['alpha', reach, 'TypeError'],
    ['beta', "new WebSocket('ws://127.0.0.1:1').readyState", 0],
  ]) {
    app.launch([`https://${site}.test/from-afar?first`]);
    const page = await app.tab(`${site}.test/from-afar?first`);
    expect(await page.run(`${knock}`)).toBe(said);
    await answer(frame, 'Allow');
    await expect.poll(() => page.run(reach)).toBe('opaque');
    await page.run("location.href = '?next'");
    // A new page of the same site gets through without another answer, and without polling: the
    // permission belongs to the site, not to the document that asked.
    expect(await (await app.tab(`${site}.test/from-afar?next`)).run(reach)).toBe('opaque');
  }
}, 90_000);
