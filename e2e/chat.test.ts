/*
 * Tests the chat companion: the conversation list in the sidebar, the chat panel, shared pages,
 * notifications and a service that is slow or fails. Ada uses the browser, while Bob is a bare
 * HTTPS client of the same test service; start() sets up both, with one message from Bob waiting.
 * The tests compare the window's frame, the chat page found as "chat.quibnet", and the
 * conversation as Bob reads it with "lines". behave() makes a path slow or faulty, and a call with
 * the path alone restores it, which has to happen before any step that needs the path to work.
 */
import { request } from 'node:https';
import { expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import { openTab, type Page, pickInPalette } from './harness/page.ts';

type Fields = Record<string, unknown>;
/**
 * Gives one string per row, its visible lines joined, such as "Bob | Have you seen this? | 1": the
 * name, the latest message and the number of unread ones. The last part is missing when nothing is
 * unread.
 */
const ROWS = "[...document.querySelectorAll('.chat-row')].map((row) => row.innerText.split('\\n').join(' | '))";
/** The window fetches the conversations once it is idle, which can take a minute on a busy machine. */
const patient = { timeout: 90_000 };

/** Another user of the same service, without a browser. */
function person(app: App, name: string) {
  const token = app.service.signIn(name);
  const host = 'chat.quibnet.test';
  const { port, ca } = app.service.host;
  return <Answer = unknown>(command: string, given: Fields = {}) =>
    new Promise<Answer>((resolve, reject) => {
      // The connection goes to the local test host, while servername and the Host header name the
      // chat site, so no name has to be looked up. The ca lets the host's test certificate pass
      // the check against that name.
      const options = { host: '127.0.0.1', port, ca, servername: host, path: `/chats/${command}`, method: 'POST' };
      request({ ...options, headers: { host, cookie: `auth_token=${token}` } }, async (response) => {
        let text = '';
        // With an encoding set, the stream holds back a character that is split between two
        // chunks, so adding up the strings does not garble it.
        for await (const chunk of response.setEncoding('utf8')) text += chunk;
        resolve(JSON.parse(text) as Answer);
      })
        .on('error', reject)
        .end(JSON.stringify(given));
    });
}

/** Bob has messaged Ada before she starts her browser. */
async function start(address: string) {
  const app = await startApp({ start: false, chats: true });
  const bob = person(app, 'Bob');
  const { people } = await bob<{ people: { id: string; name: string }[] }>('all');
  // Bob learns Ada's id from the list of people, and "start" returns the id of the conversation,
  // which "say" and "lines" need later on.
  const id = await bob<string>('start', { people: people.filter(({ name }) => name === 'Ada').map((one) => one.id) });
  await bob('say', { id, text: 'Have you seen this?', sent: '1' });
  await app.start([`--url=${address}`]);
  return { app, bob, id, frame: await app.window() };
}
const say = (bob: ReturnType<typeof person>, id: string, text: string) => bob('say', { id, text, sent: text });
/**
 * Matches the beginning of the label only, so the name is enough even if the label goes on after
 * it.
 */
const open = (frame: Page, name: string) => frame.click(`.chat-row .hit[aria-label^="${name}"]`);

test('the sidebar lists conversations and stays up to date without taking focus from the page', async () => {
  const { app, bob, id, frame } = await start('https://alpha.test/form');
  await using _ = app;
  const page = await app.tab('/form');
  await page.hasKeyboard();
  await page.click('input');
  // The letters are typed one by one while the list may still be loading in a hidden page. The
  // check after the rows have appeared shows that none of them went astray.
  const letters = 'a hidden page takes none of these';
  for (const letter of letters) await page.type(letter);
  await expect
    .poll(() => frame.run(ROWS), patient)
    .toEqual(['Bob | Have you seen this? | 1', 'Notes to self | Conversation']);
  expect(await page.run("document.querySelector('input').value")).toBe(letters);
  await expect.poll(async () => (await app.tabs()).length, patient).toBe(1); // the hidden page has done its work and closed

  // The list answers a second late, so "Call Bob" is typed into the panel before the chat is
  // ready. The text has to turn up in the chat's own field afterwards, and the input of the page
  // must stay as it was.
  app.service.behave('/chats/all', { delay: 1000 });
  await open(frame, 'Notes');
  await frame.until("document.activeElement.matches('.chat-panel')");
  await frame.type('Call Bob');
  const notes = await app.tab('chat.quibnet');
  await notes.until("document.querySelector('textarea')?.value === 'Call Bob'");
  expect(await page.run("document.querySelector('input').value")).toBe(letters);
  app.service.behave('/chats/all');
  // Eight presses for the eight characters of "Call Bob", which leaves the field empty again.
  for (let letter = 0; letter < 8; letter++) await notes.press('Backspace');
  await say(bob, id, 'It never moves.');
  // Only the notes have been opened so far, so Bob's first message is still unread and the new one
  // makes two. Opening his conversation below removes the number.
  await expect.poll(() => frame.run<string[]>(ROWS), patient).toContain('Bob | It never moves. | 2');
  await open(frame, 'Bob');
  await expect.poll(() => frame.run<string[]>(ROWS), patient).toContain('Bob | It never moves.');
  const chat = await app.tab('chat.quibnet');
  await chat.hasKeyboard();
  await chat.type('I have');
  await chat.press('Enter');
  // Asks for the conversation as Bob sees it, which proves that the message went through the
  // service and does not merely show in Ada's panel.
  await expect.poll(async () => (await bob<Fields[]>('lines', { id })).at(-1)?.text, patient).toBe('I have');

  await open(frame, 'Bob'); // a second click closes it
  await frame.until("!document.querySelector('.panel')");
  await frame.click('.chat-row .hit[aria-label^=Notes]', { button: 'right' });
  await frame.click('text=Pin');
  // Bob's conversation has the newer messages, so the notes are first only because they are
  // pinned.
  await expect
    .poll(() => frame.run<string[]>(ROWS), patient)
    .toEqual(['Notes to self | Conversation', 'Bob | You: I have']);
  const remove = async (name: string) => {
    await frame.click(`.chat-row .hit[aria-label^="${name}"]`, { button: 'right' });
    await frame.click('text=Remove…');
    await frame.click('[data-id=chat-remove] .primary');
  };
  // The notes cannot be removed: the dialog stays open with the reason until Escape closes it. The
  // same steps for Bob succeed, leaving one row for Ada and the line "Ada left." for Bob.
  await remove('Notes');
  await frame.until(
    "document.querySelector('[data-id=chat-remove] [role=alert]')?.innerText === 'You can’t delete your notes to yourself.'",
  );
  await frame.press('Escape');
  await frame.until("!document.querySelector('[role=dialog]')");
  await remove('Bob');
  await expect.poll(() => frame.run<string[]>(ROWS), patient).toHaveLength(1);
  expect((await bob<Fields[]>('lines', { id })).at(-1)?.text).toBe('Ada left.');
});

test("text typed right after leaving the chat goes to the other tab's page", async () => {
  const { app, frame } = await start('https://alpha.test/form?title=One');
  await using _ = app;
  const one = await app.tab('One');
  await openTab(frame, 'alpha.test/form?title=Two');
  const two = await app.tab('Two');
  await two.hasKeyboard();
  // There are two ways to leave. In the first round the panel is closed, so the focus returns to
  // tab Two and the shortcut is pressed there; in the second round it is pressed in the chat
  // itself. The typing follows the shortcut without a wait, since the letters right after the
  // switch are the ones at risk.
  for (const closes of [true, false]) {
    // One is in the background at this point. Its field is emptied and focused now, so the text
    // has a place to go as soon as the tab is shown, and the second round does not find the text
    // of the first.
    await one.run("document.forms[0].city.value = ''; document.forms[0].city.focus()");
    await open(frame, 'Notes');
    const chat = await app.tab('chat.quibnet');
    await chat.until("document.hasFocus() && document.querySelector('textarea')");
    if (closes) {
      await frame.run('document.querySelector(\'[aria-label="Close Chat companion"]\').click()');
      await two.until('document.hasFocus()');
    }
    const left = closes ? two : chat;
    await left.press('Control+Shift+Tab');
    await left.type('paperharbour');
    await expect.poll(() => one.run('document.forms[0].city.value')).toBe('paperharbour');
    await one.hasKeyboard();
    // Returns to tab Two, so that the next round begins where this one did.
    await one.press('Control+Tab');
    await two.hasKeyboard();
  }
});

test('sharing a page creates a draft with its own screenshot, and closing the panel discards it', async () => {
  const { app, bob, id, frame } = await start('https://alpha.test/page?title=One');
  await using _ = app;
  const page = await app.tab('title=One');
  await page.hasKeyboard();
  const dialog = "document.querySelector('[data-id=share-page]')";
  await pickInPalette(frame, 'discuss this page', page);
  await frame.click('text=Include page screenshot');
  await frame.until(`${dialog}.querySelector('img')`);
  await frame.click('text=Choose conversation');
  const chat = await app.tab('chat.quibnet');
  await chat.click('main .chat'); // picks the recipient
  await chat.until("document.querySelector('.draft img')");
  // The only line is the one Bob sent in start(): a draft is not in the conversation until Ada
  // presses Enter.
  expect(await bob<Fields[]>('lines', { id })).toHaveLength(1);
  await chat.hasKeyboard();
  await chat.type('Look');
  await chat.press('Enter');
  await expect
    .poll(async () => (await bob<Fields[]>('lines', { id })).at(-1), patient)
    .toMatchObject({ text: 'Look', share: { title: 'One' }, hasPicture: true });

  // The page navigates while the dialog for sharing it is open.
  await page.click('body');
  await pickInPalette(frame, 'discuss this page', page);
  // pushState changes the address without loading anything. That is enough for the dialog to show
  // an alert where the picture would have been, as the page is no longer the one it was opened
  // for.
  await page.run("history.pushState(0, '', '/page?title=Two')");
  await frame.click('text=Include page screenshot');
  await frame.until(`${dialog}.querySelector('[role=alert]')`);
  // With the service hanging, the chat cannot load, so the share is still waiting to be handed
  // over when the panel is closed. After the service is back, opening the notes must show neither
  // a draft nor a choice of recipient: closing has discarded the share.
  app.service.behave('/', { fault: 'hang' });
  await frame.run('document.querySelector(\'[aria-label="Close Chat companion"]\').click()');
  await frame.click('text=Choose conversation');
  await frame.until("document.querySelector('.chat-guest controlledframe')");
  await frame.click('[aria-label="Close Chat companion"]');
  app.service.behave('/');
  await open(frame, 'Notes');
  const later = await app.tab('chat.quibnet');
  await later.until("document.querySelector('textarea')");
  expect(await later.run("document.querySelector('.draft, .place')")).toBe(null);
  await later.run("location.hash = '#quib-browser-share?id=1&title=Tides&url=https://alpha.test/'; 0"); // as if from a phone
  await later.until("document.querySelector('.place .page')?.innerText.includes('Tides')");

  const link = 'https://beta.test/page?title=Linked';
  await say(bob, id, link);
  await open(frame, 'Bob');
  // A link clicked in the chat opens as a tab, and that tab gets the keyboard.
  await later.click(`#lines a[href="${link}"]`);
  await (await app.tab(link)).hasKeyboard();
});

test('without the service, the chat list stays and can be reloaded, and while collapsed it still counts unread messages', async () => {
  const { app, bob, id, frame } = await start('https://alpha.test/page');
  await using _ = app;
  await expect.poll(() => frame.run<string[]>(ROWS), patient).toHaveLength(2);
  app.service.behave('/chats/remove', { fault: 'hang' });
  await frame.click('.chat-row .hit[aria-label^=Bob]', { button: 'right' });
  await frame.click('text=Remove…');
  await frame.click('[data-id=chat-remove] .primary');
  // The request never gets an answer, so the alert appears only when the app gives up on it. The
  // wait of 25 seconds has to be longer than that.
  await frame.until("document.querySelector('[data-id=chat-remove] [role=alert]')", 25_000);
  await frame.press('Escape');
  await frame.until("!document.querySelector('[role=dialog]')");
  app.service.behave('/chats/remove');

  // The service is out of reach before the app stops and still is when it starts again, so the two
  // rows found below can only have been kept from the run before.
  app.service.behave('/', { fault: 'reset' });
  await app.stop();
  await app.start();
  const again = await app.window();
  await again.find('[aria-label="Retry loading conversations"]');
  expect(await again.run<string[]>(ROWS)).toHaveLength(2);
  app.service.behave('/');
  await say(bob, id, 'Still here');
  await again.click('[aria-label="Retry loading conversations"]');
  // Two are unread: the message from start() and "Still here", since Ada has opened neither.
  await expect.poll(() => again.run<string[]>(ROWS), patient).toContain('Bob | Still here | 2');
  await again.until("!document.querySelector('.chat-note')");

  await again.click('.chats [aria-expanded]');
  await again.until("document.querySelector('.chats [aria-expanded]').ariaExpanded === 'false'");
  await app.stop();
  // Sent while the app is stopped, so the badge on the collapsed list has to get its number from
  // the service at the next start. It is the third message that Ada has not read.
  await say(bob, id, 'Good night');
  await app.start();
  const last = await app.window();
  await expect.poll(() => last.run("document.querySelector('.chat-glyph .badge')?.innerText"), patient).toBe('3');
});

test('a slow or failing connection loses no typed text and marks unsent messages', async () => {
  const { app, bob, id, frame } = await start('https://alpha.test/page');
  await using _ = app;
  await open(frame, 'Bob');
  const chat = await app.tab('chat.quibnet');
  await chat.until("document.querySelector('textarea')");
  await chat.hasKeyboard();
  const heard = async () => (await bob<Fields[]>('lines', { id })).map(({ text }) => text);
  const field = "document.querySelector('.write textarea').value";
  app.service.behave('/chats/say', { delay: 1000 });
  // Each newline sends what stands before it, and "and now" has none, so it must stay in the
  // field. As "say" takes a second, the typing goes on while the first message is still on its
  // way; the order must hold all the same.
  await chat.type('First\nSecond\nand now');
  await expect.poll(heard, patient).toEqual(['Have you seen this?', 'First', 'Second']);
  await chat.until("!document.querySelector('.unsent')");
  expect(await chat.run(field)).toBe('and now');

  // Now the answer to "say" cannot be read. The newline completes "and now this", which must be
  // kept as unsent in the chat and as "Not sent" in the sidebar, until it is sent again.
  app.service.behave('/chats/say', { fault: 'rubbish' });
  await chat.type(' this\n');
  await chat.until("document.querySelector('.unsent')?.innerText === 'and now this'");
  await expect.poll(() => frame.run<string[]>(ROWS), patient).toContain('Bob | Not sent: and now this');
  app.service.behave('/chats/say');
  await chat.click('text=Send again');
  await chat.until("!document.querySelector('.unsent')");
  expect((await heard()).at(-1)).toBe('and now this');

  // Only the list answers with rubbish; "say" works, so Bob's message does reach the service. The
  // chat reports the trouble and, once the path is restored, must catch up without a click.
  app.service.behave('/chats/all', { fault: 'rubbish' });
  await say(bob, id, 'Still there?');
  await chat.until("document.querySelector('.trouble').innerText.includes('unexpected response')");
  app.service.behave('/chats/all');
  await chat.until("document.querySelector('#lines').innerText.includes('Still there?')");

  // Switching back and forth faster than the service answers stays within the chat.
  app.service.behave('/chats/lines', { delay: 1000 });
  // With lines a second late, the click on Bob comes while the notes are still loading. Bob's row
  // has to end up as the pressed one.
  await open(frame, 'Notes');
  await open(frame, 'Bob');
  await frame.until("document.querySelector('.chat-row .hit[aria-label^=Bob]').ariaPressed === 'true'");
});

test('users who have never sent a message get notifications, and clicking one opens the conversation', async () => {
  const { app, bob, id, frame } = await start('https://alpha.test/page');
  await using _ = app;
  await expect.poll(() => frame.run<string[]>(ROWS), patient).toContain('Bob | Have you seen this? | 1');
  // Bob writes only after the registration has been logged, since a message sent earlier could
  // miss the push channel.
  await expect.poll(() => app.output, patient).toContain('[push] registered');
  await say(bob, id, 'Hello?');
  await frame.until("document.querySelector('.toast')?.innerText.includes('Hello?')");
  await frame.hover('.toast'); // a toast under the pointer stays
  await say(bob, id, 'Lunch?');
  await frame.until("document.querySelector('.toast-layer')?.innerText.includes('Lunch?')");
  // Toasts that are on their way out are not counted. The layer shows "Lunch?", yet there is one
  // toast, so the second message of a conversation adds none.
  expect(await frame.run("document.querySelectorAll('.toast:not(.exit)').length")).toBe(1);
  await expect.poll(() => frame.run<string[]>(ROWS), patient).toContain('Bob | Lunch? | 3');
  // The list is slow when the toast is clicked, so the conversation has to open without relying on
  // a quick answer from it.
  app.service.behave('/chats/all', { delay: 700 });
  await frame.click('text=Open');
  const chat = await app.tab('chat.quibnet');
  await chat.until("document.querySelector('main h1')?.innerText === 'Bob' && document.querySelector('textarea')");

  // An error from the service itself must lead to a notice with a Retry button in place of the
  // chat, and the button must bring the chat back once the service works.
  app.service.behave('/', { status: 500, body: 'Internal error' });
  await frame.click('.chat-row .hit[aria-label^=Bob]', { count: 2 }); // a double-click opens it too
  await frame.until("document.querySelector('.chat-away')?.innerText.includes('Retry')");
  app.service.behave('/');
  await frame.click('.chat-away button');
  await frame.until("!document.querySelector('.chat-away')");
});

test('other sites learn only the theme, even inside the chat or in its place', async () => {
  const { app, frame } = await start('https://alpha.test/page?title=Stranger');
  await using _ = app;
  const stranger = await app.tab('title=Stranger');
  // The names a page can see on its bridge object. A strange site must get exactly these two, and
  // the context it receives holds nothing but the theme and the fact of being embedded.
  const known = 'Object.keys(quibBrowser).join()';
  expect(await stranger.run(known)).toBe('onContext,onShare');
  expect(await stranger.run('new Promise((resolve) => quibBrowser.onContext(resolve))')).toEqual({
    embedded: true,
    theme: 'light',
  });
  await expect.poll(() => frame.run<string[]>(ROWS), patient).toHaveLength(2);

  await open(frame, 'Bob');
  const chat = await app.tab('chat.quibnet');
  await chat.until("document.querySelector('textarea')");
  // The inner frame has the chat's own origin, so the outer page may read its window and list the
  // names there. A frame gets the short list even on the site that is trusted with more.
  const framed = `new Promise((resolve) => {
    const inner = document.createElement('iframe');
    inner.onload = () => resolve(Object.keys(inner.contentWindow.quibBrowser).join());
    inner.src = '/new-chat';
    document.body.append(inner);
  })`;
  expect(await chat.run(framed)).toBe('onContext,onShare');
  await chat.run("location.href = 'https://beta.test/page?title=Elsewhere'; 0");
  const elsewhere = await app.tab('title=Elsewhere');
  expect(await elsewhere.run(known)).toBe('onContext,onShare');
  // The panel now shows another site. A message meant for the chat, sent from the window to that
  // same guest, must be turned down, for which the call returns false.
  const tell = `vantle.invoke('chat-tell', { webContentsId: Number(document.querySelector('.chat-guest controlledframe').dataset.webContentsId), channel: 'quib-browser:chat-select', payload: 'x' })`;
  expect(await frame.run(tell)).toBe(false);
  await frame.click('text=Back');
  await (await app.tab('chat.quibnet')).until("document.querySelector('textarea, .chat')");
});
