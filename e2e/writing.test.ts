/*
 * These tests check what becomes of text that a user has typed into a page but not sent: when a
 * notice offers it again, to whom, and when it must be forgotten. The usual path is to write in
 * the page, wait until the browser has heard of the text, lose the page in some way, and look at
 * the notice in the window's frame. The page and the frame are separate targets: the page holds
 * the fields, the frame the notice and its buttons. After a crash or a reopened tab the page has
 * to be looked up anew, and marks set on the old document tell the two apart.
 */
import { once } from 'node:events';
import { expect, test } from 'vitest';
import type { App } from './harness/app.ts';
import { noKeyring, startWithKeyring } from './harness/keyring.ts';
import type { Page } from './harness/page.ts';
import { shareApp } from './harness/shared.ts';

const sharedApp = shareApp();
const LETTER = 'https://alpha.test/letter';
/**
 * Ids of the fields that must never be offered. They are filled in like the others, so their text
 * would show up if it were kept.
 */
const SECRETS = ['password', 'card', 'code', 'off'];

/**
 * Skips a notice that is still arriving, so tests neither read nor judge it before it has settled.
 */
const NOTICE = "document.querySelector('.unsaved:not(.arriving)')";
/**
 * The opening quotation mark ties the words to the beginning of the offered text, while anything
 * may follow them. Without a notice the expression is undefined, and the wait goes on.
 */
const offers = (frame: Page, words: string) =>
  frame.until(`${NOTICE}?.innerText.includes(${JSON.stringify(`“${words}`)})`);
/** Waits as long as the browser gives a page to show its text. */
async function offersNothing(frame: Page, page: Page): Promise<void> {
  // The five seconds count from the moment the page is complete. Any notice fails here, even one
  // that is still arriving, so this uses the bare class instead of NOTICE.
  await page.until("document.readyState === 'complete'");
  await page.run('new Promise((resolve) => setTimeout(resolve, 5000))');
  expect(await frame.run("document.querySelector('.unsaved')?.innerText")).toBeUndefined();
}
const isKept = (page: Page) => page.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to hear of the text
/**
 * Returns only once the text should be known to the browser, so a caller may crash or leave the
 * page right after it.
 */
async function writeIn(page: Page, field: string, words: string): Promise<void> {
  await page.click(field);
  await page.type(words);
  await isKept(page);
}
/**
 * Returns the window's frame, not the page: the reloaded page is a new one, and callers look it up
 * again with app.tab.
 */
async function reloadCrashed(app: App, page: Page): Promise<Page> {
  page.crash();
  const frame = await app.window();
  await frame.click('.trouble.crashed button');
  return frame;
}

/**
 * Source text for an object with the state of the whole letter. The fields are reached by their
 * ids, which browsers expose as global names. The secrets are joined, so '' means that none of
 * them was filled in.
 */
const read = `({
  frame: frame.contentDocument.body.innerText, to: to.value, subject: subject.value, size: size.value, copy: copy.checked, note: note.value, text: text.innerText,
  secrets: ['${SECRETS.join("','")}'].map((id) => document.getElementById(id).value).join(''),
})`;
const EMPTY = { frame: '', to: '', subject: '', size: 'small', copy: false, note: '', text: '', secrets: '' };

/**
 * Fills in the whole letter, with the frame first and the secrets before the other text. The size
 * is chosen with the keyboard: 'l' selects large and Enter confirms it, and the wait makes sure of
 * that before the typing goes on.
 */
async function write(page: Page): Promise<void> {
  await page.click('#frame'); // first, so that nothing watches it yet
  await page.type('More');
  await page.until("frame.contentDocument.body.innerText === 'More'"); // only a test clicks elsewhere before its letters are there
  await page.click('#copy');
  await page.click('#size');
  await page.press('l');
  await page.press('Enter');
  await page.until("size.value === 'large'");
  for (const [field, words] of [
    ...SECRETS.map((id) => [id, '4242'] as const),
    ['to', 'ada'],
    ['subject', 'Lamps'],
    ['note', 'one\n\ntwo'],
    ['text', 'Dear Ada,\n\nhow are you?'],
  ] as const) {
    await page.click(`#${field}`);
    await page.type(words);
  }
  await isKept(page);
}

/**
 * Ways to lose the page, each of which must also bring it back, since the test then looks for the
 * notice and for a fresh letter. The engine's crash needs no click for that.
 */
const ENDS: [string, (app: App, frame: Page, page: Page) => Promise<unknown>][] = [
  [
    'the page crashes',
    (_app, frame, page) => {
      page.crash();
      return frame.click('.trouble.crashed button');
    },
  ],
  [
    'the page hangs and is reloaded',
    async (_app, frame, page) => {
      // The endless loop starts from a timer, so that the evaluation itself can still answer. Run
      // directly, it would never return and the test would hang along with the page.
      await page.run('void setTimeout(() => { for (;;); })');
      await frame.click('.trouble.unresponsive button');
    },
  ],
  ['the engine crashes', (app) => app.killEngine()],
  [
    'its tab is closed and reopened later',
    async (_app, frame) => {
      await frame.press('Control+w');
      // The toast that follows the closing is dismissed first, so the tab comes back through the
      // keyboard shortcut alone, some time after it was closed.
      await frame.click('.toast [aria-label="Dismiss"]');
      await frame.until("!document.querySelector('.toast')");
      await frame.press('Control+Shift+T');
    },
  ],
];

test.each(ENDS)(
  'text is offered after %s, and only restored when the user wants it',
  async (_end, end) => {
    const app = await sharedApp(LETTER);
    const page = await app.tab('/letter');
    await write(page);
    await page.run('window.isOld = true');
    await end(app, await app.window(), page);
    const frame = await app.window();
    // The offer lists the fields in the page's order with line breaks turned into spaces, and ends
    // with the text from the frame. The ticked box and the secrets do not appear in it.
    await offers(frame, 'ada · Lamps · large · one two · Dear Ada, how are you? · More');
    const again = await app.tab('/letter');
    // If the old document were still there, this would yield true instead of the fields. The new
    // one must be empty: text is offered, never put in without being asked.
    expect(await again.run(`window.isOld ?? ${read}`)).toEqual(EMPTY);

    await frame.click('text=Copy');
    await frame.click('text=Copied');
    // Copying keeps what the notice shortens: field names where there are some, and line breaks.
    // Text from the editor and from the frame has no name before it.
    const copied = 'To: ada\nSubject: Lamps\nSize: large\nNote: one\n\ntwo\nDear Ada,\n\nhow are you?\nMore';
    await frame.until(`navigator.clipboard.readText().then((text) => text.trim() === ${JSON.stringify(copied)})`);

    // The field is filled before restoring, to show that newer text wins: 'ben' stays, and 'ada'
    // remains on offer afterwards.
    await again.click('#to');
    await again.type('ben');
    await frame.click('text=Restore');
    await again.until("note.value === 'one\\n\\ntwo'");
    expect(await again.run(read)).toEqual({
      ...EMPTY,
      ...{ to: 'ben', subject: 'Lamps', size: 'large', copy: true, note: 'one\n\ntwo' },
    });
    // The page has to hear of restored fields as if they had been typed, or its scripts would go
    // on with old values. Four names come from restoring, and 'to' from typing.
    expect(await again.run('heard.textContent')).toBe('copy,note,size,subject,to');
    await offers(frame, 'ada · Dear Ada, how are you?'); // the user has written something else in one field, and editors take no text from us
    await frame.click('.unsaved [aria-label="Discard"]');
    await frame.until("!document.querySelector('.unsaved')");
    await frame.press('F5'); // it counts as typed, so closing the page asks first
    await frame.until("document.querySelector('.page-dialog')?.innerText.startsWith('Reload this page?')");
  },
  180_000,
);

test('text that is offered stays until it is answered, on all pages of its site, and hides nothing from the user', async () => {
  const app = await sharedApp(LETTER);
  const page = await app.tab('/letter');
  await writeIn(page, '#note', 'Ann pays late');
  const frame = await reloadCrashed(app, page);
  await offers(frame, 'Ann pays late');
  const again = await app.tab('/letter');
  // Waits until the button is there or gone. The notice itself has to stay in both cases: NOTICE
  // without '?.' does not tolerate its absence.
  const canRestore = (can: boolean) => frame.until(`${NOTICE}.innerText.includes('Restore') === ${can}`);
  // The 0 at the end becomes the result of the evaluation, in place of the value of the
  // assignment.
  await again.run('note.hidden = true; 0');
  await canRestore(false); // nobody would see it there, and it could come up in the reply to someone else
  await again.run('note.hidden = false; 0');
  await canRestore(true);
  await again.run("note.oninput = () => { note.oninput = null; setTimeout(() => { note.value = ''; }); }; 0"); // as scripts do that start late
  await frame.click('text=Restore');
  await frame.until("!document.querySelector('.unsaved')");
  // The page emptied the field right after the text was restored, so the text is not back after
  // all and must be offered again, although the notice had already closed.
  await offers(frame, 'Ann pays late');
  // Another site must not show the text, but leaving must not lose it either: forum.alpha.test
  // belongs to the same site as alpha.test and shows it again.
  await again.run("location.href = 'https://beta.test/page'");
  await frame.until("!document.querySelector('.unsaved')");
  await (await app.tab('beta.test/page')).run("location.href = 'https://forum.alpha.test/page'");
  await offers(frame, 'Ann pays late');
  const elsewhere = await app.tab('forum.alpha.test/page');
  // The page's height has to equal the space between the top of the content card and the top of
  // the notice. A page that was any taller would lie partly under the notice.
  const [height, room] = await Promise.all([
    elsewhere.run('innerHeight'),
    frame.run(
      "document.querySelector('.unsaved').getBoundingClientRect().top - document.querySelector('.content-card').getBoundingClientRect().top",
    ),
  ]);
  expect(height).toBe(room);
  await frame.click('.unsaved [aria-label="Discard"]');
  await frame.until("!document.querySelector('.unsaved')");
  // Discarding on one page counts for the whole site, including the page on which the text was
  // written.
  await elsewhere.run("location.href = 'https://alpha.test/letter'");
  await offersNothing(frame, await app.tab('/letter'));
});

test('rich text that was left is offered on return, and no more once the page was reloaded', async () => {
  const app = await sharedApp(LETTER);
  const frame = await app.window();
  const page = await app.tab('/letter');
  await writeIn(page, '#text', 'Dear Ada, how are you?');
  await page.run("location.href = '/page?title=Elsewhere'");
  // Text that was merely left behind belongs to its own page. Elsewhere on the site it is not
  // offered, unlike text lost in a crash.
  await offersNothing(frame, await app.tab('Elsewhere'));
  await frame.press('Alt+ArrowLeft');
  await offers(frame, 'Dear Ada, how are you?');
  // Each round discards its offer and writes to somebody else, so a later notice cannot be
  // mistaken for an earlier one.
  await frame.click('.unsaved [aria-label="Discard"]');
  const again = await app.tab('/letter');
  await writeIn(again, '#text', 'Dear Eve, how are you?');
  await again.run('location.href = location.pathname'); // such as a link to the cart, in the cart
  await offers(frame, 'Dear Eve, how are you?');
  await frame.click('.unsaved [aria-label="Discard"]');
  await writeIn(again, '#text', 'Dear Ben, how are you?');
  await frame.press('F5');
  // The user has confirmed the loss in the dialog, so nothing is offered after this reload,
  // whereas the page's own navigation to the same address above did lead to an offer.
  await frame.click('text=Reload');
  await again.until("text.innerText === '' && document.readyState === 'complete'");
  await offersNothing(frame, again);
});

test('a letter that was sent without a network is offered once there is one', async () => {
  const app = await sharedApp(LETTER);
  const frame = await app.window();
  const page = await app.tab('/letter');
  await writeIn(page, '#note', 'Dear Ada, how are you?');
  // Waits for the error page to name the given path, which tells the failed sending from the
  // failed step back.
  const fails = (path: string) => frame.until(`document.querySelector('.trouble')?.innerText.includes('${path}')`);
  app.sites.away = true;
  try {
    await page.click('text=Send');
    await fails('/echo');
    await frame.press('Alt+ArrowLeft');
    // The step back fails as well, so the text has to outlast two error pages before its form can
    // be loaded again.
    await fails('/letter');
  } finally {
    // The network returns even if an expectation fails, so the simulated outage does not reach
    // beyond this block.
    app.sites.away = false;
  }
  await frame.click('text=Reload');
  await offers(frame, 'Dear Ada, how are you?');
});

test('a letter that was sent again once there was a network is not offered', async () => {
  const app = await sharedApp(LETTER);
  const frame = await app.window();
  const page = await app.tab('/letter');
  await writeIn(page, '#note', 'Dear Ada, how are you?');
  app.sites.away = true;
  try {
    await page.click('text=Send');
    await frame.until("document.querySelector('.trouble')?.innerText.includes('/echo')");
  } finally {
    app.sites.away = false;
  }
  await frame.click('text=Reload');
  // Reloading the result of a form would post it a second time, so the user is asked first. Once
  // the site has answered, the letter counts as sent.
  await frame.click('text=Send again');
  await frame.until("!document.querySelector('.trouble')");
  await offersNothing(frame, await app.tab('/echo'));
});

// After the name come the query that selects the site's behaviour, isTaken, whether an offer is
// expected, and optionally who signs in next and the protocol. With isTaken true the letter is
// sent and accepted, with false the session has ended before the site could take it, and with null
// the user signs out without sending.
test.each([
  ['offered if the site asked for a login instead of taking it', '', false, true],
  ['offered if the site asked for a login at the same address', '?here', false, true],
  ['offered if the login names no field for the user', '?unmarked', false, true],
  ['offered if the site refused it to a script', '?script', false, true],
  ['offered if the session ended while it was written', '?idle', false, true],
  ['offered if the session ended while it was written, with the login at the same address', '?idle&here', false, true],
  ['offered if the session had ended when the user reloaded the page', '?reload', false, true],
  [
    'offered if the session had ended when the user reloaded the page, with the login at the same address',
    '?reload&here',
    false,
    true,
  ],
  ['offered if the session ended while it was written, and the page deleted its own copy', '?idle&copies', false, true],
  ['not offered to someone else after such a reload', '?reload&here', false, false, 'ben'],
  ['not offered if the site took it', '', true, false],
  ['not offered if the user signed out', '', null, false],
  ['not offered to someone else who signs in next', '', false, false, 'ben'],
  ['not offered to someone else who signs in next without TLS', '', false, false, 'ben', 'http'],
])('a sent letter is %s', async (_what, more, isTaken, isOffered, next = 'ada', protocol = 'https') => {
  const address = `${protocol}://alpha.test/members/letter${more}`;
  const app = await sharedApp(`${protocol}://alpha.test/members/in`);
  const frame = await app.window();
  const page = await app.tab('/members');
  // Signs in through the form and goes on to the letter. It waits for the login page first, so it
  // can be called while the page is still on its way there, and it serves both the writer and
  // whoever comes next.
  const signIn = async (name: string) => {
    await page.until("document.title === 'Members only'");
    await page.click('#name');
    await page.type(name);
    if (more === '?unmarked') {
      await page.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to look at the field
      await page.click('#word'); // only the password tells whose name it is
      await page.type('lamp');
    }
    await page.press('Enter');
    await page.until(`document.title === 'Hello ${name}'`);
    await page.run(`location.href = '${address}'`);
    await page.until("document.title === 'A letter' && document.readyState === 'complete'");
  };
  await signIn('ada');
  await page.click('#text');
  // The letter already contains 'Dear'. Typing at its end gives 'Dear Ada, how are you?', the text
  // expected in the offer.
  await page.press('End');
  await page.type(' Ada, how are you?');
  await isKept(page);
  // Ends the session behind the page's back: the letter stays open and does not know yet that the
  // site will refuse it.
  if (isTaken === false) await page.run("fetch('/members/out').then(() => 0)");
  // The end of the session shows in one of three ways: the user reloads, the user sends, or, with
  // ?idle, the page finds out by itself and nothing is pressed here.
  if (more.includes('reload')) {
    await frame.press('F5');
    await frame.click('text=Reload');
  } else if (isTaken !== null && !more.includes('idle')) await page.click('#send');
  // An accepted letter returns to its initial text. Waiting for that keeps the click on the way
  // out from overtaking the sending.
  if (isTaken) await page.until("text.innerText === 'Dear'");
  if (isTaken !== false) await page.click('#out');
  await page.until("document.title === 'Members only'");
  await page.run('new Promise((resolve) => setTimeout(resolve, 1000))'); // nobody signs in faster
  if (isTaken === false) expect(await frame.run("document.querySelector('.unsaved')?.innerText")).toBeUndefined(); // anyone may stand there
  await signIn(next);
  if (isOffered) await offers(frame, 'Dear Ada, how are you?');
  else await offersNothing(frame, page);
  // Whether or not there is an offer, the letter itself holds its initial text only. The next
  // person may be somebody else, so nothing may be filled in beforehand.
  expect(await page.run('text.innerText')).toBe('Dear');
});

test('a letter that the site refused is offered after a new login, also if its writer has another name at another port, or has saved a setting', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  // Takes the first and the third host. The two addresses differ in their port alone, and cookies
  // are not kept apart by port, so the logins meet on one host although the origins differ.
  const [here, , there] = app.sites.hosts.map(({ plainPort }) => `http://127.0.0.1:${plainPort}`);
  const page = await app.tab('/page');
  const typeName = async (name: string) => {
    await page.until("document.title === 'Members only' && document.readyState === 'complete'");
    await page.click('#name');
    await page.type(name);
    await page.press('Enter');
    await page.until(`document.title === 'Hello ${name}'`);
  };
  // The order matters: 'admin' signs in last, at the other port, and must not replace 'ada' as the
  // writer at the first one.
  for (const [origin, name] of [[here, 'ada'] as const, [there, 'admin'] as const]) {
    await page.run(`location.href = '${origin}/members/in'`);
    await typeName(name);
  }
  // A setting is no name, whatever its field is called.
  await page.run(`location.href = '${here}/page?title=Settings'`);
  await page.until("document.title === 'Settings' && document.readyState === 'complete'");
  // A form that resembles a login at a glance: one text field with 'mail' in its name, submitted
  // with Enter. If its 50 were taken for a user name, the letter would seem to belong to somebody
  // else.
  await page.run(`document.body.innerHTML = '<form>Mails per page <input id="mails" name="mail_pagesize">' +
    'Theme <select><option>Light</select><input type="checkbox"> Previews</form>'; 0`);
  await page.click('#mails');
  await page.type('50');
  await page.press('Enter');
  await page.until("location.search.includes('50')");
  await page.run(`location.href = '${here}/members/letter'`);
  await page.until("document.title === 'A letter' && document.readyState === 'complete'");
  await writeIn(page, '#text', ' Ada, how are you?');
  // The session ends before the letter is sent, so sending it leads to the login, where typeName
  // waits.
  await page.run("fetch('/members/out').then(() => 0)");
  await page.click('#send');
  await typeName('ada');
  await offers(frame, 'Dear Ada, how are you?');
});

/** As with a passkey or another site. */
const signIn = (page: Page, name: string) =>
  page.run(`fetch('/members/in', { method: 'POST', body: 'user=${name}' }).then(() => 0)`);
/**
 * Waits for the new address as well as for the loading, since the old page is complete, too. The
 * path must therefore not redirect, and the page must not be there already, or the wait would be
 * over before anything happened.
 */
async function go(page: Page, path: string): Promise<void> {
  await page.run(`location.href = '${path}'`);
  await page.until(`location.href.endsWith('${path}') && document.readyState === 'complete'`);
}

test('a letter that was left is offered to its writer after a link back, and to nobody else', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  await signIn(page, 'ada');
  await go(page, '/members/letter');
  await page.click('#text');
  await page.press('End');
  await page.type(' Ada, how are you?');
  await isKept(page);
  await go(page, '/members');
  await go(page, '/members/letter');
  await offers(frame, 'Dear Ada, how are you?');
  // The offer is left unanswered, so the text is still waiting when ben signs in. That he sees
  // nothing is due to the change of user alone.
  await go(page, '/members');
  await signIn(page, 'ben');
  await go(page, '/members/letter');
  await offersNothing(frame, page);
});

/**
 * Adds a form with a different text to the page and sends it, which takes the page away without
 * sending the letter. The action ends up in a quoted attribute within a quoted string, so it must
 * not contain quotation marks.
 */
async function sendAnotherForm(page: Page, action: string): Promise<void> {
  const form = `<form method="post" action="${action}"><input name="caption" value="Dear Ada"><button>Upload</button></form>`;
  await page.run(`document.body.insertAdjacentHTML('afterbegin', '${form}')`);
  await page.click('text=Upload');
}

/**
 * What happens between the step back and leaving the page for good, and the text that is offered
 * afterwards. With null there must be no notice.
 */
const AFTER_BACK: [string, (page: Page, frame: Page) => Promise<unknown>, string | null][] = [
  [
    'offered when the page is left again',
    (_page, frame) => frame.press('F5').then(() => frame.click('.page-dialog [value=no]')), // it asks, as about any typed text
    'Dear Ada, how are you?',
  ],
  [
    'offered after another form of its page was sent, however long that takes',
    (page) => sendAnotherForm(page, '/slow?ms=3000').then(() => page.until("document.title === 'Slow'")),
    'Dear Ada, how are you?',
  ],
  [
    'offered together with what is typed after the next step back, where it was just being offered',
    async (page, frame) => {
      // The site answers the form by redirecting to /letter, a fresh and empty copy of the page,
      // where the text is offered. The step back then leads to the older copy, with the text in
      // its field again.
      await sendAnotherForm(page, '/redirect?to=%2Fletter');
      await offers(frame, 'Dear Ada, how are you?');
      await frame.press('Alt+ArrowLeft');
      await page.until("globalThis.note?.value === 'Dear Ada, how are you?'");
      // The subject is added to the older copy. The offer must hold both texts once, in the order
      // of the fields: 'Lamps · Dear Ada, how are you?'.
      await writeIn(page, '#subject', 'Lamps');
    },
    'Lamps · Dear Ada, how are you?',
  ],
  [
    'not offered once the user has deleted it',
    async (page) => {
      await page.click('#note');
      await page.press('Control+a');
      await page.press('Delete');
    },
    null,
  ],
  [
    'not offered once it was sent',
    (page) => page.click('text=Send').then(() => page.until("location.pathname === '/echo'")),
    null,
  ],
  [
    'not offered once the page has saved it',
    (page) => page.run("fetch('/status?code=200', { method: 'POST', body: note.value }).then(() => 0)"),
    null,
  ],
  ['not offered to someone else who has signed in', (page) => signIn(page, 'ben'), null],
];
test.each(AFTER_BACK)('text that is in its form again after a step back is %s', async (_what, act, offered) => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  await signIn(page, 'ada');
  await go(page, '/letter');
  await writeIn(page, '#note', 'Dear Ada, how are you?');
  await go(page, '/page?title=Elsewhere');
  await frame.press('Alt+ArrowLeft');
  // The browser itself has put the text back into the form. The wait makes sure of that, so the
  // following steps start from a filled field and not from a notice.
  await page.until("globalThis.note?.value === 'Dear Ada, how are you?'");
  await isKept(page);
  await act(page, frame);
  // Leaves the page and comes to the letter by a new navigation, not by another step back, so the
  // form is empty and the notice alone can bring the text.
  await go(page, '/page?title=Elsewhere');
  await go(page, '/letter');
  if (offered) await offers(frame, offered);
  else await offersNothing(frame, page);
});

/**
 * Statements that run inside an async function in the page, with the text still in the editor. The
 * form posts into a hidden frame and waits for its answer, so the page itself stays where it is
 * until then.
 */
const SAVED_BY = {
  'a request': "await fetch('/status?code=200', { method: 'POST', body: text.innerHTML })",
  'a beacon': "navigator.sendBeacon('/status?code=200', text.innerHTML)",
  'a form in a frame': `const form = Object.assign(document.createElement('form'), { method: 'post', action: '/echo', target: 'sink' });
    form.append(Object.assign(document.createElement('textarea'), { name: 'text', value: text.innerHTML }));
    const sink = Object.assign(document.createElement('iframe'), { name: 'sink', hidden: true });
    document.body.append(sink, form);
    await new Promise((resolve) => { sink.onload = resolve; form.submit(); })`,
};
test.each(Object.entries(SAVED_BY))(
  'text that was saved with %s before the page went on is not offered',
  async (_what, save) => {
    const app = await sharedApp(LETTER);
    const frame = await app.window();
    const page = await app.tab('/letter');
    await writeIn(page, '#text', 'Dear Ada, how are you?');
    // The page goes on as soon as the saving statement is done, with no pause for the browser to
    // catch up. The void lets the evaluation answer at once instead of waiting for a page that is
    // about to disappear.
    await page.run(`void (async () => { ${save}; location.href = '/page?title=Thanks'; })()`);
    await offersNothing(frame, await app.tab('Thanks'));
    await frame.press('Alt+ArrowLeft');
    // The step back returns to the page on which the text was written, the likeliest place for an
    // offer. There must be none, since the site has the text.
    await offersNothing(frame, await app.tab('/letter'));
  },
);

test('text that was copied, pasted, and saved is not offered any longer, even if the page shows something else at once', async () => {
  const app = await sharedApp(LETTER);
  const page = await app.tab('/letter');
  await writeIn(page, '#note', 'Carson wants to see the team first');
  const frame = await reloadCrashed(app, page);
  await offers(frame, 'Carson wants');
  const again = await app.tab('/letter');
  await frame.click('text=Copy');
  await again.click('#text');
  await again.press('Control+v');
  await again.until('text.innerText.includes("Carson")');
  // The text is taken from the editor before it is emptied, then sent every half second. The
  // saving thus starts when the page no longer shows the text, and has to be recognised by what is
  // sent.
  await again.run(`{
    const body = text.innerHTML;
    text.textContent = '';
    setInterval(() => fetch('/status?code=200', { method: 'POST', body }), 500);
  }`);
  // Nobody answers the notice; it has to go by itself once the pasted copy has been saved.
  await frame.until("!document.querySelector('.unsaved')");
});

test('text that the page has saved is not offered after a crash', async () => {
  const app = await sharedApp('https://alpha.test/editor');
  const page = await app.tab('/editor');
  await page.click('#text');
  await page.type('Dear Ada, how are yo');
  await page.run("history.replaceState(null, '', '?text=Dear+Ada,+how+are+you')"); // the server has saved it
  await page.type('u');
  await isKept(page);
  const frame = await reloadCrashed(app, page);
  const again = await app.tab('/editor');
  await offersNothing(frame, again);
  // Browsers ask before leaving a page only if the user has done something in it. The click makes
  // that possible, so the reload without a question means that there was nothing to ask about.
  await again.click('h1');
  await again.run('window.isOld = true');
  await frame.press('F5'); // nothing to lose
  await again.until('!window.isOld');
});

test('the notice begins with the first words that are missing if the site brings back the rest', async () => {
  const app = await sharedApp(LETTER);
  const page = await app.tab('/letter');
  await writeIn(page, '#text', 'Dear Ada, here are the photos.\nWe met at nine by the lake.');
  const frame = await reloadCrashed(app, page);
  await offers(frame, 'Dear Ada');
  await (await app.tab('/letter')).run("text.textContent = 'Dear Ada, here are the photos.'; 0"); // from its own copy
  // The first sentence is back in the page, so the beginning of the notice moves on to the second.
  await offers(frame, 'We met at nine');
});

test('what was typed for one customer never gets into the record that the page shows after a crash', async () => {
  const app = await sharedApp('https://alpha.test/customers');
  const page = await app.tab('/customers');
  // Takes away the page's stored copy and its own handlers for input, so what comes back after the
  // crash can come only from the browser.
  await page.run('localStorage.clear(); phone.oninput = note.oninput = null');
  await page.click('text=Bob');
  await page.click('#phone');
  await page.press('Control+a');
  await page.type('5 1234 1234');
  await writeIn(page, '#note', 'pays late');
  const frame = await reloadCrashed(app, page);
  await offers(frame, '5 1234 1234 · pays late');
  const again = await app.tab('/customers');
  const shown = () => again.run('[who.textContent, phone.value, note.value]');
  // The page shows Ann after the crash, though the text was typed for Bob. Her record has to be
  // untouched while the offer waits.
  expect(await shown()).toEqual(['Ann', 'Ann 555', '']);
  // The user goes to Bob's record before restoring. Only then do the fields belong to the customer
  // for whom the text was written.
  await again.click('text=Bob');
  await frame.click('text=Restore');
  await frame.until("!document.querySelector('.unsaved')");
  expect(await shown()).toEqual(['Bob', '5 1234 1234', 'pays late']);
  await isKept(again);
  again.crash();
  await frame.click('.trouble.crashed button');
  await offers(frame, '5 1234 1234 · pays late'); // it is as good as typed
  await (await app.tab('/customers')).run("location.href = '/customers?of=another'");
  // At another address the fields may belong to somebody else, so there is nothing to restore
  // into, but the text can still be seen in the notice.
  await frame.until(`!${NOTICE}.innerText.includes('Restore')`);
  await offers(frame, '5 1234 1234 · pays late');
});

test('a second window that opens the tab of a half-written letter leads to it for as long as it is unsaved', async () => {
  const app = await sharedApp(LETTER);
  const frame = await app.window();
  const page = await app.tab('/letter');
  await writeIn(page, '#note', 'Dear Ada, how are you?');
  await frame.press('Control+t');
  // The new tab hides the letter, which keeps running in the background with its text. The second
  // window then finds it among the tabs.
  await page.until("document.visibilityState === 'hidden'");
  await frame.press('Control+n');
  const second = await app.window(1);
  await second.click('text=alpha.test/letter');
  // This notice has the same class as an offer but other words: the text is not lost, it is open
  // elsewhere, and the second window leads to it.
  await second.until(`${NOTICE}?.innerText.includes('You are writing here in another window.')`);
  await second.click('text=Show it');
  // The field still holds the text, so this is the original document brought to the front, not a
  // new copy of the page.
  await page.until("document.visibilityState === 'visible' && note.value === 'Dear Ada, how are you?'");
  expect(await frame.run("document.querySelector('.unsaved')?.innerText")).toBeUndefined();
  await page.click('text=Send');
  await second.until("!document.querySelector('.unsaved')");
});

test('a letter in a popup is offered in the tab below it after a crash, unless the user has discarded it', async () => {
  const app = await sharedApp('https://alpha.test/popup');
  // Returns the popup's page. The popup's tab on /popup stays open below it, and that is where the
  // offer has to appear.
  const open = async () => {
    await (await app.tab('/popup')).run("open('/letter'); 0");
    return app.tab('/letter');
  };
  const write = async () => {
    const popup = await open();
    await writeIn(popup, '#note', 'Dear tax office');
    return popup;
  };
  (await write()).crash(); // and with it the page that has opened it
  await (await app.window()).click('.trouble.crashed button');
  await offers(await app.window(), 'Dear tax office');
  // The offer was not answered, so it has to outlast a crash of the whole engine, too.
  await app.killEngine();
  await offers(await app.window(), 'Dear tax office');
  await (await app.window()).click('.unsaved [aria-label="Discard"]');
  await write();
  await (await app.window()).click('.popup-frame > button');
  // The user closes the popup and confirms the loss, which counts as discarding. The earlier
  // Discard makes sure that the first letter cannot show up here either.
  await (await app.window()).click('text=Leave');
  await offersNothing(await app.window(), await app.tab('/popup'));
});

test('a note that the page saved itself causes no prompt', async () => {
  const app = await sharedApp(LETTER);
  const page = await app.tab('/letter');
  // The page stores the note as JSON, where the quotation marks and the line break are escaped.
  // What it saves is therefore not letter for letter what was typed, and must still be recognised
  // as the same text.
  await page.run('note.oninput = () => { localStorage.note = JSON.stringify([note.value]); }; 0');
  await page.click('#note');
  await page.type('Buy a "lamp" \nand a plug');
  await (await app.window()).press('F5');
  // The navigation type shows that the reload took place with nobody answering a question, and the
  // empty field that this is the new document.
  await page.until("performance.getEntriesByType('navigation')[0].type === 'reload' && note.value === ''");
});

// Without a keyring the test is skipped, and the reason becomes part of its name.
test.skipIf(noKeyring)(
  `text is offered after the system ends the browser, not after the user does, and never stored unencrypted${noKeyring}`,
  async () => {
    await using cleanup = new AsyncDisposableStack();
    const app = await startWithKeyring(cleanup, { start: false });
    await app.start([`--url=${LETTER}`]);
    await write(await app.tab('/letter'));
    app.killAll();
    await app.kill();
    // The subject stands for the whole letter: if the file held the text in plain form, 'Lamps'
    // would be found in it.
    expect(app.read('letters.json')).not.toContain('Lamps');
    await app.start();
    await offers(await app.window(), 'ada · Lamps · large · one two · Dear Ada, how are you?');
    // Ends and starts the app once more with the offer unanswered, so a text that was itself
    // restored from disk has to be kept again.
    await app.stop();
    await app.start();
    const frame = await app.window();
    await offers(frame, 'ada · Lamps · large · one two · Dear Ada, how are you?');
    await frame.press('Control+w');
    // The toast shows that the tab is closed before the app ends. The text then has to survive
    // with a closed tab and come back when that tab is reopened after the start.
    await frame.until("document.querySelector('.toast')");
    await app.stop();
    await app.start();
    const again = await app.window();
    await again.press('Control+Shift+T');
    await offers(again, 'ada · Lamps · large · one two · Dear Ada, how are you?');
    await again.click('.unsaved [aria-label="Discard"]');
    const page = await app.tab('/letter');
    await writeIn(page, '#note', 'Nobody needs this');
    // Listens for the exit before the window is closed. Here the user ends the browser and
    // confirms the loss, so unlike after the earlier stops, the next start must offer nothing.
    const exited = once(app.main, 'exit');
    await again.click('.close');
    await again.click('text=Leave');
    await exited;
    await app.stop();
    await app.start();
    await offersNothing(await app.window(), await app.tab('/letter'));
  },
  180_000,
);
