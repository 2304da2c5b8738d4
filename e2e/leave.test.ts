/*
 * Puts something at stake in a page, such as typed text, a recording or a call, then tries to
 * leave, close or hibernate the page and checks whether the browser asks first. In the tests,
 * `frame` is the browser's own window, where the question appears, and `page` is the site inside a
 * tab. A question is awaited with asksToLeave. Its absence can't be awaited, so those cases wait
 * for what leaving causes, such as an emptied field or a closed window. The order of steps
 * matters: a wait after each navigation keeps later input out of the old document.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocketServer } from 'ws';
import { startApp } from './harness/app.ts';
import { openTab, Page, until } from './harness/page.ts';
import type { Fields } from './harness/protocol.ts';
import { startWith, testApp } from './harness/session.ts';
import { shareApp } from './harness/shared.ts';

/**
 * For tests that need no arguments, environment or saved tabs of their own. They pass the address
 * to open.
 */
const sharedApp = shareApp();

/**
 * Besides the wording, this checks that the answer "no" has the focus. Callers rely on it: a plain
 * Enter afterwards means to stay.
 */
const asksToLeave = async (frame: Page, way = 'Leave') => {
  await frame.until(
    `document.querySelector('.page-dialog')?.innerText.startsWith('${way} this page?') && document.activeElement.value === 'no'`,
  );
  await frame.hasKeyboard(); // a page that comes to the front for its prompt takes the focus for a moment
};

test('every way to leave a page with a beforeunload handler asks before typed text is lost', async () => {
  const app = await sharedApp('https://alpha.test/page?title=Before');
  const frame = await app.window();
  const before = await app.tab('Before');
  await before.run("location.href = '/leave'");
  const page = await app.tab('/leave');
  const asked = (way?: string) => asksToLeave(frame, way);
  const answered = () => frame.until("!document.querySelector('.page-dialog')");
  const typed = () => page.run("document.querySelector('input').value");
  // Declines the question and reads the field again. A reloaded document would have an empty
  // field, so "work" proves that the page was left alone.
  const stay = async (way?: string) => {
    await asked(way);
    await frame.press('Enter');
    await answered();
    expect(await typed()).toBe('work');
  };

  await page.press('Control+r'); // nothing done yet, so no prompt
  // Right after the key, the old document is still there and complete. Only the navigation type
  // tells the new one apart, and text typed too early would vanish with the old one.
  await page.until(
    "performance.getEntriesByType('navigation')[0].type === 'reload' && document.readyState === 'complete'",
  );
  await page.click('input');
  await page.type('work');

  await page.press('Control+r');
  await asked('Reload');
  await page.run("history.replaceState(null, '', '#now')"); // as maps and players do all the time
  await frame.until("document.body.innerText.includes('#now')");
  // The window has shown the new address by now, so finding the question again means that a change
  // of address within the document did not dismiss it.
  await stay('Reload');
  await page.press('Alt+ArrowLeft');
  await stay();
  await page.press('Control+l');
  await frame.until("document.activeElement.matches('input')");
  await frame.type('alpha.test/page?title=Elsewhere\n');
  await stay();
  await page.run("setTimeout(alert, 0, 'Your session ends soon'); 0"); // while nobody is looking
  await frame.until("document.querySelector('.page-dialog')");
  // The page's script stands still inside alert() at this point, and the address is typed
  // regardless. The question about the text must still come, in place of the message.
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('input')");
  await frame.type('alpha.test/page?title=Elsewhere\n');
  await stay();
  for (const step of [
    "location.href = '/page'",
    "Object.assign(document.createElement('a'), { href: 'https://beta.test/page' }).click()",
    'location.reload()',
  ]) {
    // The timer lets the evaluation return before the navigation starts. Otherwise the call would
    // still be open while the page waits for the user's answer.
    await page.run(`void setTimeout(() => { ${step}; })`);
    await stay(step.includes('reload') ? 'Reload' : 'Leave');
  }
  await page.run("history.pushState(null, '', '/leave?step=2')");
  await page.press('Alt+ArrowLeft'); // within the document
  await page.until("location.search === ''");
  // Going back over an entry made with pushState keeps the document, so the text is still there
  // and nothing had to be asked.
  expect(await typed()).toBe('work');

  await frame.press('Control+t');
  await app.tab('quibnet.test/home');
  await frame.click('text=/leave of alpha.test', { button: 'middle' });
  await stay(); // its tab came to the front with the prompt
  await page.press('Control+w');
  await asked();
  // In this protocol, the modifier 2 is Ctrl, and autoRepeat marks a key that was never released.
  // Neither this repeat nor the F5 after it may count as an answer, whereas a fresh Control+w
  // further down does.
  await frame.send('Input.dispatchKeyEvent', {
    type: 'rawKeyDown',
    autoRepeat: true,
    modifiers: 2,
    key: 'w',
    code: 'KeyW',
    windowsVirtualKeyCode: 87,
  }); // still held
  await frame.press('F5');
  // Gives a wrong reaction to either key time to show before the question is looked for again.
  await new Promise((resolve) => setTimeout(resolve, 100));
  await asked();
  expect(await typed()).toBe('work');
  await frame.press('Control+w'); // insisting counts as an answer
  // Two tabs were open, this page and the home page, so one remaining frame means that the tab
  // really closed.
  await frame.until("document.querySelectorAll('.guest-frame').length === 1");
  await frame.run("[...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Undo').click()");

  const again = await app.tab('/leave');
  await again.click('input');
  await again.press('Control+w');
  await asked();
  await again.run(
    "onbeforeunload = () => { localStorage.ends = `${localStorage.ends ?? ''}once`; }; location.href = '/hang'",
  ); // the page navigated anyway, so the prompt is moot
  await answered();
  const hanging = await app.tab('/hang');
  // The handler adds a word on each run, so a second run would leave "onceonce". The storage
  // belongs to the site and outlives the navigation from /leave to /hang.
  expect(await hanging.run('localStorage.ends')).toBe('once');
  await hanging.click('h1');
  // An endless loop keeps the page from ever answering whether it may be closed. The click before
  // it makes the page one that the user has touched, and the tab must go all the same.
  await hanging.run('void setTimeout(() => { for (;;); })');
  await frame.click('text=/hang of alpha.test', { button: 'middle' });
  await expect.poll(() => app.tabs(), { timeout: 20_000 }).toEqual([expect.stringContaining('quibnet.test/home')]);
});

test('an editor from another site inside a page is asked too before typed text is lost', async () => {
  const app = await sharedApp('https://alpha.test/page?title=Course');
  const frame = await app.window();
  const page = await app.tab('Course');
  // The promise settles when the inner page has loaded, so the click below can't land in an empty
  // frame. It passes on 0 because the load event itself could not be returned as a plain value.
  await page.run(`new Promise((loaded) => {
    document.body.innerHTML = '<iframe src="https://beta.test/leave" style="width: 90vw; height: 300px"></iframe>';
    document.querySelector('iframe').onload = () => loaded(0);
  })`);
  await page.click('iframe');
  // The click only brings the focus into the frame, wherever it lands. Tab then moves on to the
  // field.
  await page.press('Tab');
  await page.type('work');
  await page.press('Control+r');
  await asksToLeave(frame, 'Reload');
  await frame.press('Enter');
  await page.run("history.pushState(null, '', '?title=Course&part=2'); 0");
  await page.press('Alt+ArrowLeft'); // within the document
  // The entry added by pushState belongs to the outer page. Going back over it leaves the inner
  // page loaded, so no question may hold it up.
  await page.until("!location.search.includes('part')");
  await page.press('Control+w');
  await asksToLeave(frame);
  await frame.press('Escape');
  await frame.until("!document.querySelector('.page-dialog')");

  // The same for a recording, even if the site itself doesn't object.
  const { targetInfos } = await app.protocol.send('Target.getTargets', { filter: [{}] });
  // The inner page comes from another site and has a target of its own. Its globals, such as the
  // handler and the recorder, are out of reach for scripts run in the outer page.
  const target = targetInfos.find(({ type, url }: Fields) => type === 'iframe' && url === 'https://beta.test/leave');
  const inner = await Page.attach(app.protocol, target.targetId);
  // Removing the handler first makes sure that the next question is not due to it. The recorder is
  // kept in a global, since the later call that stops it is a separate evaluation.
  await inner.run(`{
    onbeforeunload = null;
    const canvas = document.createElement('canvas');
    canvas.getContext('2d').fillRect(0, 0, 9, 9);
    globalThis.recorder = new MediaRecorder(canvas.captureStream());
    recorder.start();
  }`);
  await page.press('Control+w');
  await asksToLeave(frame);
  await frame.press('Escape');
  await frame.until("!document.querySelector('.page-dialog')");
  // Once stopped, the recording is complete but still not stored anywhere, so closing the tab must
  // go on asking. The promise waits for the stop event, so the check does not run against an
  // active recorder.
  await inner.run('new Promise((resolve) => { recorder.onstop = () => resolve(0); recorder.stop(); })');
  await page.press('Control+w');
  await asksToLeave(frame);
});

test('hibernating, signing out, and closing a popup also ask before typed text is lost', async () => {
  await using app = await startApp({ start: false });
  const frame = await startWith(
    app,
    [
      { url: 'https://alpha.test/app', app: 'a1' },
      { url: 'https://alpha.test/popup', title: 'Popups' },
    ],
    {
      apps: [testApp('t1')],
      activeAppId: 'a1',
    },
  );
  // Replaces the whole page with one field, which leaves handlers on the window in place. Used
  // alone, it makes a page that has text but no objection of its own.
  const write = async (page: Page, text: string) => {
    await page.run("document.body.innerHTML = '<input>'; 0");
    await page.click('input');
    await page.type(text);
  };
  const work = async (page: Page) => {
    await page.run('onbeforeunload = (event) => event.preventDefault(); 0');
    await write(page, 'work');
  };
  // Compares with toContain because both texts in this test, "work" and "work for a whole
  // evening", begin with the same word.
  const stay = async (page: Page) => {
    await asksToLeave(frame);
    await frame.press('Enter');
    await frame.until("!document.querySelector('.page-dialog')");
    expect(await page.run("document.querySelector('input').value")).toContain('work');
  };
  const page = await app.tab('/app');
  await work(page);

  // Like a click on a notification. The app's page stays, and the other one gets a tab of its own.
  void frame.run("vantle.invoke('sessions-open-here', { url: 'https://alpha.test/app?again' })");
  await (await app.tab('/app?again')).until("document.readyState === 'complete'");
  expect(await page.run('location.search')).toBe('');
  await frame.press('Control+Shift+H');
  await stay(page);
  await frame.click('text=alpha.test/app?again');
  // The other tab was clicked first, so the app is hibernated from its menu while it is not the
  // page in use.
  await frame.click('[data-drag-id=a1]', { button: 'right' });
  await frame.click('text=Hibernate');
  await stay(page);

  await frame.until("!document.querySelector('[data-overlay-backdrop]:not([data-closed])')"); // the menu has closed
  await frame.click('text=Popups');
  const opener = await app.tab('/popup');
  await opener.click('#small');
  const popup = await app.tab('/child');
  await write(popup, 'work for a whole evening'); // asks even if the page does not object: unlike a tab, a popup can't be reopened
  // Three ways to close the popup are tried on the same text: Escape inside it, its button, and
  // Control+w in the window. The first two are declined, and only the last is answered with
  // "Leave", after which the popup must go.
  await popup.press('Escape');
  await stay(popup);
  await frame.click('.popup-frame > button');
  await stay(popup);
  await frame.press('Control+w');
  await asksToLeave(frame);
  await frame.click('text=Leave');
  await frame.until("!document.querySelector('.popup-frame')");

  await frame.click('[data-id=sidebar-account]');
  await frame.click('text=Sign out of Ada');
  // The app's page has kept its text through everything above, so signing out is asked about too.
  // The window must still be there once the user has declined.
  await stay(page);
  expect(await app.windows()).toHaveLength(1);
}, 120_000);

test('a window with unsaved text stays open and unchanged until the user agrees to close it', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/leave'] });
  const frame = await app.window();
  const page = await app.tab('/leave');
  await page.click('input');
  await page.type('work');
  // A second window keeps the browser running when the first one finally closes, so the list of
  // windows can still be read at the end.
  await frame.press('Control+N');
  await app.window(1);
  const asked = () => asksToLeave(frame);
  // Reads the saved state from disk each time. The fallback covers the time before the file is
  // first written, so that polling sees an empty list rather than an error.
  const places = (): { view?: { sidebar?: object } }[] =>
    JSON.parse(app.read('chrome-window-state.json') ?? '{"windows":[]}').windows;
  // Both windows must be saved with their sidebar before the state is copied below. An earlier
  // copy would differ from the final one merely because saving had not finished.
  await expect.poll(() => places().filter(({ view }) => view?.sidebar).length, { timeout: 20_000 }).toBe(2);
  const before = places();
  const ways = [
    () => frame.click('[aria-label="Close"]'),
    () => page.press('Control+Shift+W'),
    () => frame.send('Page.close'),
  ]; // the last one is how the desktop does it
  for (const close of ways) {
    await close();
    await asked();
    await close(); // the key is held, or the button clicked twice
    // A second attempt to close must not count as consent. The pause gives it time to take effect,
    // and the count of windows below would then be one.
    await frame.run('new Promise((resolve) => setTimeout(resolve, 1000))');
    await frame.press('Enter');
    await frame.until("!document.querySelector('.page-dialog')");
    expect(await app.windows()).toHaveLength(2);
    expect(await page.run("document.querySelector('input').value")).toBe('work');
  }
  // Asking must leave no trace: the saved places are as before, and the next check finds no window
  // listed as closed, although each of the three ways was tried twice.
  expect(places()).toEqual(before);
  expect(await frame.run("vantle.invoke('recently-closed-windows-list')")).toEqual([]);
  await page.press('Control+Shift+W');
  await asked();
  await frame.click('text=Leave');
  await expect.poll(() => app.windows(), { timeout: 20_000 }).not.toContain(frame.targetId);
});

/**
 * Connects two peers within one page, so no server is needed: each hands its candidates straight
 * to the other. The data channel gives the offer something to negotiate. Without an argument,
 * setLocalDescription creates the offer for the first peer and the answer for the second, which is
 * why the order of the four calls matters. Both are stored on the window so that they stay
 * reachable, and the result comes only when the connection stands.
 */
const CALL = `(async () => {
  const [here, there] = [new RTCPeerConnection(), new RTCPeerConnection()];
  here.onicecandidate = ({ candidate }) => there.addIceCandidate(candidate);
  there.onicecandidate = ({ candidate }) => here.addIceCandidate(candidate);
  here.createDataChannel('words');
  await here.setLocalDescription();
  await there.setRemoteDescription(here.localDescription);
  await there.setLocalDescription();
  await here.setRemoteDescription(there.localDescription);
  window.call = [here, there];
  return new Promise((resolve) => { here.onconnectionstatechange = () => here.connectionState === 'connected' && resolve(true); });
})()`;

test('tabs with unsaved text, a beat made without a field, a game, or an active call are never hibernated', async () => {
  // Seven tabs against a limit of two put pressure on all of them, so those that stay awake do so
  // for a reason of their own.
  await using app = await startApp({ start: false, env: { QUIB_MAX_LIVE_TABS: '2' } });
  const titles = ['Letter', 'Call', 'Beat', 'Game', 'Three', 'Four', 'Five'];
  const frame = await startWith(
    app,
    titles.map((title) => ({ url: `https://alpha.test/page?title=${title}`, title })),
  );
  const letter = await app.tab('title=Letter');
  // An editable paragraph is not a form field and has no value, so its text has to be noticed in
  // another way.
  await letter.run("document.body.innerHTML = '<p contenteditable>Dear </p>'; 0");
  await letter.click('p');
  await letter.type('Ada');
  await frame.click('text=Call');
  const call = await app.tab('title=Call');
  await call.run(CALL);
  await call.run('window.mark = 1'); // lost if the page reloads
  await new Promise((resolve) => setTimeout(resolve, 1500)); // the browser checks every second
  await frame.click('text=Beat');
  const beat = await app.tab('title=Beat');
  // Each button disables itself when clicked, so the page changes visibly with each step although
  // it has no field to type into.
  await beat.run(`document.body.innerHTML = '<button onclick="this.disabled = true">Step</button>'.repeat(8); 0`);
  for (let step = 1; step <= 4; step++) await beat.click(`button:nth-child(${step})`);
  await beat.press('k');
  await frame.click('text=Game');
  const game = await app.tab('title=Game');
  // The page handles the keys itself, as preventDefault shows, and leaves nothing in the document
  // that would tell of it. The counter makes it possible to wait until all five presses have
  // arrived.
  await game.run('window.presses = 0; onkeydown = (event) => (event.preventDefault(), presses++); 0');
  await game.click('h1'); // which gives it the keyboard
  for (const way of ['Left', 'Up', 'Left', 'Up', 'Left']) await game.press(`Arrow${way}`);
  await game.until('presses === 5');
  // Compares the titles of the awake tabs in the order of the sidebar. Inserted into a string, the
  // array is joined with commas, just like the list in the page, so ['Letter', 'Call'] becomes
  // "Letter,Call".
  const awake = (tabs: string[]) =>
    frame.until(
      `[...document.querySelectorAll('.tab:not(.asleep-tab) .row-title')].map((row) => row.innerText).join() === '${tabs}'`,
    );

  for (const title of titles.slice(4)) {
    await frame.click(`text=${title}`);
    await app.tab(`title=${title}`);
  }
  // "Three" and "Four" were opened and left with nothing at stake, so they sleep. "Five" is in
  // use. Together with the four protected tabs, that makes five awake, well above the limit of
  // two.
  await awake(['Letter', 'Call', 'Beat', 'Game', 'Five']);
  await frame.press('Control+Shift+H');
  await frame.click('text=Ungrouped', { button: 'right' });
  await frame.click('text=Hibernate all tabs');
  // The ids follow the order of the titles, so t2 is "Call" and t1 is "Letter". Asked by hand, the
  // call is refused with a notice, while the letter brings up the question.
  await frame.click('[data-drag-id=t2]', { button: 'right' });
  await frame.click('text=Hibernate tab');
  await frame.until("document.querySelector('.toast-layer')?.innerText.includes('The tab stays awake')");
  await frame.click('[data-drag-id=t1]', { button: 'right' });
  await frame.click('text=Hibernate tab');
  await asksToLeave(frame);
  await frame.press('Enter');
  // Only "Five" has gone to sleep in addition, since hibernating by hand spares it no longer.
  await awake(['Letter', 'Call', 'Beat', 'Game']);
  expect(await letter.run("document.querySelector('p').innerText")).toContain('Ada');
  expect(await call.run('window.mark')).toBe(1);
});

test('maps, drawings, and diagrams stay awake longer than pages that were only read', async () => {
  // Nine tabs against a limit of eight: exactly one has to sleep, so the test shows which one the
  // browser gives up first.
  await using app = await startApp({ start: false, env: { QUIB_MAX_LIVE_TABS: '8' } });
  const titles = ['Map', 'Named', 'Sketch', 'Diagram', 'News', 'Two', 'Three', 'Four', 'Five'];
  const frame = await startWith(
    app,
    titles.map((title) => ({ url: `https://alpha.test/page?title=${title}`, title })),
  );
  const open = async (title: string, script = '0') => {
    await frame.click(`text=${title}`);
    const page = await app.tab(`title=${title}`);
    await page.run(script);
    return page;
  };
  const map = await app.tab('title=Map');
  // A click adds a flag to the heading. The page has changed through the user's doing, without any
  // typing.
  await map.run("const map = document.querySelector('h1'); map.onclick = () => map.append('⚑'); 0");
  await map.click('h1');
  // prompt() blocks the script, so a timer opens it after the click has been dealt with. The
  // answer is typed into the browser's own dialog, so the page itself never sees the keys.
  const ask = "onclick = () => setTimeout(() => document.body.append(prompt('Name of the place?'))); 0";
  const named = await open('Named', ask);
  await named.click('h1');
  await frame.until("document.activeElement.matches('.page-dialog .field')");
  await frame.type('Linden\n');
  await named.until("document.body.innerText.includes('Linden')");
  const sketch = await open('Sketch', "document.body.innerHTML = '<canvas>'; 0");
  await sketch.click('canvas');
  // With selection turned off, a drag across the page can't be a way to mark text, unlike the one
  // in "News" below.
  const diagram = await open('Diagram', "document.body.style.userSelect = 'none'; 0");
  await diagram.drag('h1', { x: 200, y: 200 });
  const news = await open('News');
  // This click changes nothing and the drag merely selects, so the page counts as read, however
  // much the mouse was used.
  await news.click('h1');
  await news.drag('h1', { x: 600, y: 300 }); // selects text
  for (const title of titles.slice(5)) await open(title);
  const asleep = "[...document.querySelectorAll('.asleep-tab .row-title')].map((row) => row.innerText).join()";
  // "Map" was left the longest ago, and by age alone it would be the one to sleep. That "News"
  // sleeps instead shows that use counts for more than age.
  await frame.until(`${asleep} === 'News'`);
});

test('framesets in use and responses to forms are never hibernated, since loading them again would show another page', async () => {
  await using app = await startApp({ start: false, env: { QUIB_MAX_LIVE_TABS: '1' } });
  const places = { Frameset: 'frameset', Ways: 'ways', Three: 'page?title=Three', Four: 'page?title=Four' };
  const frame = await startWith(
    app,
    Object.entries(places).map(([title, path]) => ({ url: `https://alpha.test/${path}`, title })),
  );
  const frameset = await app.tab('/frameset');
  // A frameset can be complete before the inner page has what the test needs, so both are awaited.
  await frameset.until("frames.one?.document.getElementById('within') && document.readyState === 'complete'");
  await frameset.click('[name=two]');
  // This takes one frame to another page while the address of the tab stays the same. Loading that
  // address again would bring back the first content of the frame.
  await frameset.run("frames.one.document.getElementById('within').click()");
  await frame.click('text=Ways');
  // The answer to this form exists only as a response to a POST. Loading its address again would
  // send a GET without the field.
  await (await app.tab('/ways')).click('#send');
  await (await app.tab('/echo')).until("document.getElementById('sent')");
  for (const title of ['Three', 'Four']) {
    await frame.click(`text=${title}`);
    await app.tab(`title=${title}`);
  }
  // With a limit of one and "Four" in use, all three others are due to sleep, but only "Three" can
  // be restored from its address.
  await frame.until("document.querySelectorAll('.asleep-tab').length === 1"); // "Three"
  await frame.click('text=Frameset');
  expect(await frameset.run('frames.one.document.title')).toBe('Within');
  await frame.click('text=/echo of alpha.test');
  // The page shows the method and the data it was requested with, so this text would differ after
  // a plain reload.
  expect(await (await app.tab('/echo')).run("document.getElementById('sent').textContent")).toBe('POST a=1');
});

test('a reopened tab still has its typed text, even if another window closed it', async () => {
  await using app = await startApp({ start: false });
  const frame = await startWith(
    app,
    ['One', 'Form', 'Three'].map((title) => ({ url: `https://alpha.test/page?title=${title}`, title })),
  );
  await frame.click('text=Form');
  const form = await app.tab('title=Form');
  await form.run("document.body.innerHTML = '<textarea></textarea>'; 0");
  await form.click('textarea');
  await form.type('Two lines');
  const isInFront = "document.querySelector('.tab:has([aria-current])')?.dataset.dragId === 't2'";
  // Reads the text through the connection made before the tab was closed, and checks that the tab
  // is back in its old place between its neighbours. Waiting for the notice to go keeps the next
  // undo from clicking this one.
  const isBack = async () => {
    await frame.until(isInFront);
    expect(await form.run("document.querySelector('textarea').value")).toBe('Two lines');
    expect(await frame.run("[...document.querySelectorAll('.tab')].map((row) => row.dataset.dragId).join()")).toMatch(
      /^t1,t2,t3/,
    );
    await frame.until("!document.querySelector('.toast')");
  };
  await frame.press('Control+w');
  await frame.until(`!(${isInFront})`); // otherwise it would count as back before it was closed
  await frame.press('Control+Shift+T');
  await isBack();
  const undo = async (window: Page) => {
    await window.until("document.querySelector('.toast:not(.enter)')");
    await window.click('text=Undo');
  };
  await frame.press('Control+w');
  await undo(frame);
  await isBack();

  await frame.press('Control+N');
  const other = await app.window(1);
  // The other window closes the tab both times, but the undo comes first from this window and then
  // from the other.
  for (const window of [frame, other]) {
    await other.click('[data-drag-id=t2]', { button: 'middle' });
    await other.hover('.toast'); // a toast under the pointer stays
    await frame.until("document.querySelector('.toast')?.innerText.includes('Closed in another window')");
    await undo(window);
    // After an undo in the other window, the tab need not come to the front here. That round is
    // checked after the click below.
    if (window === frame) await isBack();
  }
  await frame.click('[data-drag-id=t2]');
  await isBack();

  // The same for a page that has something else to lose, but not for one that has nothing.
  await frame.click('text=Three');
  const busy = await app.tab('title=Three');
  // This page has no text. Its objection, together with the click that makes the browser heed it,
  // is all there is to lose.
  await busy.run('onbeforeunload = (event) => event.preventDefault(); 0');
  await busy.click('h1');
  await frame.click('text=Form');
  for (const id of ['t1', 't3']) await other.click(`[data-drag-id=${id}]`, { button: 'middle' });
  // Two tabs were closed, but the notice names only the one that objected.
  await frame.until("document.querySelector('.toast')?.innerText.includes('Three: nothing is lost yet')");
  await undo(frame);
  await frame.until("document.querySelector('.tab:has([aria-current])')?.dataset.dragId === 't3'");
  // A freshly loaded page would have no handler, so this is still the same document.
  expect(await busy.run('onbeforeunload !== null')).toBe(true);
  await frame.until("!document.querySelector('.toast')");
});

test('navigating or closing a window asks about an unsent letter, but not about a single word', async () => {
  const app = await sharedApp('https://alpha.test/page');
  // The test ends by closing its window, so it works in a second one and leaves the first open.
  await (await app.window()).press('Control+N');
  const frame = await app.window(1);
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type('alpha.test/form\n');
  const page = await app.tab('/form');
  await page.click('textarea');
  await page.type('Dear tax office');
  for (const [key, way] of Object.entries({ 'Control+r': 'Reload', 'Control+Shift+W': 'Leave' })) {
    await frame.press(key);
    await asksToLeave(frame, way);
    // The focus starts on "no". The first Tab moves to "yes" and the second wraps around to "no",
    // so the Enter that follows declines.
    for (const answer of ['yes', 'no']) {
      await frame.press('Tab'); // stays within the question
      await frame.until(`document.activeElement.value === '${answer}'`);
    }
    await frame.press('Enter');
    await frame.until("!document.querySelector('.page-dialog')");
  }
  // One word is left of the three, which is too little to ask about. The reload then goes through
  // and empties the field, and so does the close after it.
  await page.run("document.querySelector('textarea').value = 'Dear'; 0");
  await frame.press('Control+r');
  await page.until("document.querySelector('textarea').value === ''");
  await frame.press('Control+Shift+W');
  await expect.poll(() => app.windows(), { timeout: 20_000 }).toHaveLength(1);
});

test('typed text is not lost without a question while the next page is pending', async () => {
  const app = await sharedApp('https://alpha.test/form');
  const frame = await app.window();
  const page = await app.tab('/form');
  await page.click('textarea');
  await page.type('Dear tax office');
  await page.run("void setTimeout(() => { location.href = '/never'; })");
  // The mark for loading shows that the navigation has begun. The old document stays in place
  // until an answer arrives, so its text can still be lost by a reload.
  await frame.find('.tab .loading-pip');
  await frame.press('Control+r');
  await asksToLeave(frame, 'Reload');
  await frame.click('.page-dialog [value=yes]');
  await page.until("document.querySelector('textarea').value === ''");
});

test('text that the page saved itself causes no prompt, unless its server rejected it', async () => {
  const app = await sharedApp('https://alpha.test/editor');
  const frame = await app.window();
  const page = await app.tab('/editor');
  // Types, waits for the page's own verdict, and then makes two successful requests that do not
  // contain the text. Were these taken for a save, the last case, where the server refuses the
  // text, would go without a question.
  const write = async (said: string) => {
    await page.click('#text');
    await page.type('Dear tax office');
    await page.until(`said.textContent === '${said}'`);
    // The page asks for news and tells others that someone is typing, which saves nothing.
    await page.run(`new Promise((told) => {
      new PerformanceObserver(() => told(0)).observe({ type: 'resource' });
      fetch('/status?code=200').then((news) => news.text());
    })`);
    await page.run(`fetch('/status?code=200', { method: 'POST', body: '{"isTyping":true}' }).then(() => 0)`);
    await frame.press('Control+r');
  };
  await write('Saved');
  await page.until("text.textContent === ''");

  await page.run("location.href = '/editor?method=PATCH'");
  // The old document is complete as well but has no query, so both conditions together identify
  // the new one.
  await page.until("location.search && document.readyState === 'complete'");
  await write('Saved');
  await page.until("text.textContent === ''");

  // A page may open a popup only after the user has done something in it, hence the click.
  await page.click('#text');
  await page.run("open('/editor?popup'); 0");
  const popup = await app.tab('?popup');
  await popup.click('#text');
  await popup.type('Dear tax office');
  await popup.until("said.textContent === 'Saved'");
  // A popup with unsaved text would ask even without an objection from its page. Here the text was
  // saved, so the button closes it at once.
  await frame.click('.popup-frame > button');
  await frame.until("!document.querySelector('.popup-frame')");

  // The server now answers with an error. The text was sent just as before, but only a successful
  // answer counts as saved.
  await page.run("location.href = '/editor?code=500'");
  await page.until("location.search && document.readyState === 'complete'");
  await write('Not saved');
  await asksToLeave(frame, 'Reload');
});

test('text that a page keeps in its form causes no prompt once the form was submitted and saved', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  // The text stays in the field after saving, so an empty field can't serve as a sign. The same
  // function sends the text for a submission and for a direct call, so the two differ only in the
  // submit event.
  await page.run(`document.body.innerHTML = '<form><textarea></textarea><button>Save</button></form><p id=said></p>';
    globalThis.send = async () => {
      said.textContent = '';
      await fetch('/status?code=200', { method: 'POST', body: JSON.stringify([document.querySelector('textarea').value]) });
      said.textContent = 'Sent';
    };
    document.querySelector('form').onsubmit = (event) => { event.preventDefault(); send(); }; 0`);
  // The page clears its message as soon as the form is submitted, so "Sent" can't be left over
  // from an earlier round.
  const save = async () => {
    await page.click('button');
    await page.until("said.textContent === 'Sent'");
  };
  await page.click('textarea');
  await page.type('Honey from the hills');
  await save();
  await page.click('textarea');
  await page.type(', since 1998');
  await page.run('send().then(() => 0)'); // a preview, for example
  await frame.press('Control+r');
  // The longer text has reached the server, but no submission went with it, so it is not taken as
  // saved. Submitting the form below settles it.
  await asksToLeave(frame, 'Reload');
  await frame.click('.page-dialog [value=no]');
  await save();
  await frame.press('Control+r');
  await page.until("!document.querySelector('textarea')");
});

// Each case gives a script that runs in the page and whether the question must follow. In the
// first, submit() skips the submit handler and really posts the text into the frame. In the
// second, the text goes out before the submission, and what follows the submission is only "1". In
// the third, the text follows the submission, but the field is then marked as invalid.
test.each([
  [
    'a script has saved in a frame',
    "form.submit(); await new Promise((resolve) => { document.querySelector('iframe').onload = resolve; })",
    false,
  ],
  [
    'was only sent for a preview, before its page found a mistake',
    'await send(text.value); await new Promise((resolve) => setTimeout(resolve, 100)); form.requestSubmit(); await send(1)',
    true,
  ],
  [
    'the server took only to say what is wrong',
    "form.requestSubmit(); await send(text.value); text.ariaInvalid = 'true'",
    true,
  ],
])('a form that %s causes a prompt only if its text would be lost', async (_how, save, isAsked) => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  // The form posts into the inner frame, so a real submission leaves the page and its text where
  // they are. The handler stops the other kind, which then has to send the text by script.
  await page.run(`document.body.innerHTML = '<form id=form method=post action=/echo target=sink><textarea id=text name=text></textarea></form>' +
      '<iframe name=sink></iframe>';
    form.onsubmit = (event) => event.preventDefault();
    globalThis.send = (body) => fetch('/status?code=200', { method: 'POST', body }); 0`);
  await page.click('textarea');
  await page.type('Honey from the hills');
  await frame.press('Control+r');
  await asksToLeave(frame, 'Reload'); // by then, the page is watched
  await frame.click('.page-dialog [value=no]');
  await frame.until("!document.querySelector('.page-dialog')");
  await page.run(`(async () => { ${save}; })()`);
  await frame.press('Control+r');
  if (isAsked) await asksToLeave(frame, 'Reload');
  else await page.until("!document.querySelector('textarea')");
});

test('text in a field without a form causes no prompt once the page has stored it', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  await page.run("document.body.innerHTML = '<textarea id=text></textarea>'; 0");
  await page.click('textarea');
  await page.type('Honey from the hills');
  // The body is a piece of code for the page, not a value. That is why the fixed text below
  // carries quotes of its own, while `text.value` is read in the page.
  const send = (method: string, body: string) =>
    page.run(`fetch('/status?code=200', { method: '${method}', body: ${body} }).then(() => 0)`);
  await frame.press('Control+r');
  await asksToLeave(frame, 'Reload'); // by then, the page is watched
  await frame.click('.page-dialog [value=no]');
  await frame.until("!document.querySelector('.page-dialog')");
  await send('POST', 'text.value'); // a translation, for example
  // Neither request so far is a save: the first sends the text but only by POST, the second uses
  // PATCH but lacks the text. The third has both and ends the questions.
  await send('PATCH', '\'{"lastSeen":"/page"}\'');
  await frame.press('Control+r');
  await asksToLeave(frame, 'Reload');
  await frame.click('.page-dialog [value=no]');
  await frame.until("!document.querySelector('.page-dialog')");
  await send('PATCH', 'JSON.stringify([text.value])');
  await frame.press('Control+r');
  await page.until("!document.querySelector('textarea')");
});

test('text that the page saves after the user has signed in again above it causes no prompt', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  // The inner form appears over a text that is already being written. What is typed into it must
  // not be mixed up with that text.
  await page.run(`document.body.innerHTML = '<div id=text contenteditable>-</div><iframe></iframe>';
    document.querySelector('iframe').srcdoc = '<form><input id=name><input id=word type=password></form>'; 0`);
  // Builds an expression instead of a value, so it can serve both as a condition to wait for and
  // as the start of a call. The optional access covers the moment before the inner document
  // exists.
  const field = (id: string) => `document.querySelector('iframe').contentDocument?.querySelector('#${id}')`;
  await page.click('#text');
  await page.type('Dear tax office, the form is on its way');
  await page.until(field('word'));
  await page.run(`${field('name')}.focus()`);
  await page.type('adalovelace');
  await page.press('Tab');
  await page.type('secret');
  await page.run("document.querySelector('iframe').remove()");
  // The request contains only the letter. If the name and password typed in between were taken for
  // part of it, the text sent would not match and a question would come.
  await page.run("fetch('/status?code=200', { method: 'POST', body: text.textContent }).then(() => 0)");
  await frame.press('Control+r');
  await page.until("!document.querySelector('#text')");
});

test('a recording is not lost without a question, unless the page has saved it', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  await page.click('h1');
  // The random strokes keep the picture changing, so the recorder has frames to store. Its result
  // arrives only after the stop and is put into a global, where the later upload finds it.
  await page.run(`{
    const canvas = document.createElement('canvas');
    const pen = canvas.getContext('2d');
    setInterval(() => pen.fillRect(Math.random() * 99, 0, 9, 99), 20);
    globalThis.recorder = new MediaRecorder(canvas.captureStream());
    recorder.ondataavailable = ({ data }) => { globalThis.take = data; };
    recorder.start();
  }`);
  const stay = async (key: string, way: string) => {
    await page.press(key);
    await asksToLeave(frame, way);
    await frame.press('Enter');
    await frame.until("!document.querySelector('.page-dialog')");
  };
  await stay('Control+w', 'Leave');
  await page.run('recorder.stop()');
  // Stopping delivers the data with a delay. Without this wait, the next steps might run while
  // there is no recording to lose or to send.
  await page.until('globalThis.take?.size > 0');
  // A successful request that does not carry the recording must not settle anything. Only the one
  // with the recording itself as its body does.
  await page.run(`fetch('/status?code=200', { method: 'POST', body: '{"isHere":true}' }).then(() => 0)`);
  await stay('F5', 'Reload');
  await page.run("fetch('/status?code=200', { method: 'POST', body: take }).then(() => 0)");
  await page.press('F5');
  await page.until('!globalThis.recorder');
});

test('a closed page that can still be reopened cannot open windows or show prompts', async () => {
  const app = await sharedApp('https://alpha.test/page?title=Other');
  const frame = await app.window();
  await app.tab('title=Other');
  await openTab(frame, 'alpha.test/page?title=Clingy');
  const page = await app.tab('title=Clingy');
  // On being hidden, the page tries a new window, a request for the location and a mail link, at
  // once and again after a tenth of a second. The counter grows every 50 ms for as long as its
  // timers run.
  await page.run(`document.body.innerHTML = '<textarea></textarea>';
    globalThis.beats = 0;
    setInterval(() => beats++, 50);
    const cling = () => {
      open('/page?title=Again');
      navigator.geolocation.getCurrentPosition(() => {});
      location.href = 'mailto:ada@alpha.test';
    };
    document.onvisibilitychange = () => {
      if (document.visibilityState !== 'hidden') return;
      cling();
      setTimeout(cling, 100);
    }; 0`);
  await page.click('textarea');
  await page.hasKeyboard();
  await page.type('Ada');
  await page.press('Control+w');
  await frame.until("document.querySelector('.toast')?.innerText.includes('Tab closed')");
  const beats = () => page.run<number>('beats');
  // The pause runs in the browser's window, because timers in the page may have stopped. A running
  // page would count about ten beats in these 500 ms, so an equal count means that it stands
  // still.
  const standsStill = async () => {
    const before = await beats();
    await frame.run('new Promise((resolve) => setTimeout(resolve, 500))');
    return before === (await beats());
  };
  await until(standsStill, 'a page that stands still');
  const before = await beats();
  expect([await app.questions(), (await app.tabs()).filter((url) => url.includes('Again'))]).toEqual([0, []]);
  expect(await frame.run("!!document.querySelector('[role=dialog], .page-dialog')")).toBe(false);
  await frame.press('Control+Shift+T');
  // The count goes on from where it stopped, so the page was resumed. The text in the next check
  // rules out a fresh copy.
  await page.until(`document.visibilityState === 'visible' && beats > ${before}`);
  expect(await page.run("document.querySelector('textarea').value")).toBe('Ada');
});

test('a page that has just loaded receives pending keys before it is asked to close', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  for (const [key, way] of Object.entries({ 'Control+w': 'Leave', F5: 'Reload' })) {
    await openTab(frame, `alpha.test/leave?title=${key[0]}`);
    const page = await app.tab(`title=${key[0]}`);
    await page.run("document.querySelector('input').focus()");
    const pressed: Promise<void>[] = [];
    for (const one of [...'Oslo', key]) {
      // The presses are started without waiting for one another, so the closing key can arrive
      // while letters are still under way.
      pressed.push(page.press(one));
      await delay(20); // no hand is faster: within a tenth of a millisecond, their order could not be determined
    }
    await Promise.all(pressed);
    await asksToLeave(frame, way);
    // All four letters are there, so none was dropped or held back by the key that came after
    // them.
    expect(await page.run("document.querySelector('input').value")).toBe('Oslo');
    await delay(1000); // an Enter that follows at once belongs to the text
    await frame.press('Enter');
    await frame.until("!document.querySelector('.page-dialog')");
  }
});

// In none of these editors does a field keep the typed code: one empties it after each letter, one
// stops the letters from reaching it, and one has an EditContext on a plain element. The text must
// be noticed from the typing itself.
test.each([
  [
    'keeps its field empty',
    '<div style="overflow: hidden; height: 0"><textarea id="ear"></textarea></div>',
    'ear.oninput = () => { ear.value = ""; }',
  ],
  [
    'inserts the letters itself',
    '<textarea id="ear" style="opacity: 0"></textarea>',
    'ear.onkeydown = (event) => { if (event.key.length === 1) event.preventDefault(); }',
  ],
  ['needs no field', '<div id="ear" tabindex="0"></div>', 'ear.editContext = new EditContext()'],
])(
  'code in an editor that %s is not lost without a question, unless the page has saved it',
  async (_how, ear, start) => {
    const app = await sharedApp('https://alpha.test/page');
    const frame = await app.window();
    const page = await app.tab('/page');
    await page.run(`document.body.innerHTML = '${ear}'; ${start}; ear.focus()`);
    await page.hasKeyboard();
    await page.type('const answer = 42;');
    for (const [key, way] of Object.entries({ 'Control+w': 'Leave', F5: 'Reload' })) {
      await frame.press(key);
      await asksToLeave(frame, way);
      await frame.press('Enter');
      await frame.until("!document.querySelector('.page-dialog')");
    }
    // The request contains exactly what was typed, which is what lets the browser recognize it as
    // saved.
    await page.run("fetch('/status?code=200', { method: 'POST', body: 'const answer = 42;' }).then(() => 0)");
    await frame.press('F5');
    // The test had replaced the page's content, so this element returns only with a reload.
    await page.until("document.querySelector('#next')");
  },
);

test('text that a page sends letter by letter over a WebSocket is saved, but a note that someone is typing saves nothing', async () => {
  // Sends one message for each letter. With a query in the address, it sends as many messages, but
  // they only say that someone is typing.
  const editor = `<div id="text" contenteditable style="height: 9em"></div><script>
    const socket = new WebSocket(location.href.replace('http', 'ws'));
    let answers = 0;
    socket.onmessage = () => { answers++; };
    text.oninput = ({ data }) => socket.send(JSON.stringify(location.search ? { isTyping: true } : { added: data }));
  </script>`;
  const server = createServer((_, response) => response.setHeader('content-type', 'text/html').end(editor));
  // Each message gets one answer, so the page can tell when the server has received them all.
  new WebSocketServer({ server }).on('connection', (socket) => socket.on('message', () => socket.send('{}')));
  await new Promise<void>((listens) => server.listen(0, '127.0.0.1', listens));
  onTestFinished(() => void server.close().closeAllConnections());
  const site = `http://localhost:${(server.address() as AddressInfo).port}`;
  const app = await sharedApp(`${site}/`);
  const frame = await app.window();
  const page = await app.tab(site);
  const written = 'Dear tax office';
  const write = async () => {
    await page.until('socket.readyState === 1');
    await page.click('#text');
    await page.type(written.slice(0, 5));
    await page.run('new Promise((resolve) => setTimeout(resolve, 2000))'); // how long a busy browser may take to start watching the text
    await page.type(written.slice(5));
    // The text has 15 characters and each makes one message, so the 15th answer means that nothing
    // is still under way when the reload is requested. A reloaded page starts counting at zero
    // again.
    await page.until(`answers === ${written.length}`);
    await frame.press('Control+r');
  };
  await write();
  await page.until("text.textContent === ''");
  await page.run("location.search = '?only-notes'; 0");
  await page.until("location.search && document.readyState === 'complete'");
  await write();
  // As many messages were sent and answered as before, but without the letters, so the text still
  // counts as unsaved.
  await asksToLeave(frame, 'Reload');
});

test('text from an earlier step of a form is not lost without a question', async () => {
  const app = await sharedApp('https://alpha.test/steps');
  const frame = await app.window();
  const page = await app.tab('/steps');
  await page.click('textarea');
  await page.type('Penicillin, latex');
  await page.click('#next');
  // The field of the first step has left the page by now, so nothing on screen shows the text that
  // a reload would lose.
  await page.press('F5');
  await asksToLeave(frame, 'Reload');
  await frame.press('Enter');
  await frame.until("!document.querySelector('.page-dialog')");
  // Once the page has replaced the step with its thanks, the earlier text is no longer missed and
  // the reload goes through.
  await page.run("step.textContent = 'Thank you'; 0");
  await page.press('F5');
  await page.until("document.querySelector('textarea')");
  await page.click('textarea');
  await page.type('Penicillin, latex');
  await page.click('#next');
  await page.run("localStorage.answers = JSON.stringify({ allergies: 'Penicillin, latex' }); 0"); // the page saves each step
  await page.press('F5');
  // removeItem returns undefined, so the second half is true and clears the storage in passing,
  // but only once the first step is back.
  await page.until(
    "document.querySelector('label').textContent === 'Allergies' && !localStorage.removeItem('answers')",
  );
});

test.each([
  ['removes', 'field.replaceWith(field.value)'],
  ['moves away', "field.before(field.value); field.value = ''; field.style = 'position: absolute; top: -9999px'"],
])(
  'text in a spreadsheet that %s its fields is not lost without a question, unless the page has saved it',
  async (_, end) => {
    const app = await sharedApp('https://alpha.test/page');
    const frame = await app.window();
    const page = await app.tab('/page');
    // A click puts a new field behind the paragraph. When its text is confirmed, the change
    // handler runs the case's own way of getting rid of the field.
    const build = `document.body.innerHTML = '<p>Ada</p>'; document.querySelector('p').onclick = ({ target }) => {
      const field = document.createElement('input');
      field.onchange = () => { ${end}; };
      target.after(field);
      field.focus();
    }; 0`;
    await page.run(build);
    await page.click('p');
    await page.type('Canceled by the user');
    // Without its change handler, the field disappears and its text is taken over nowhere, as if
    // the user had canceled. The reload that follows needs no question.
    await page.run("Object.assign(document.querySelector('input'), { onchange: null }).remove()");
    await page.press('F5');
    await page.until("!document.querySelector('p')?.onclick && document.readyState === 'complete'");
    await page.run(build);
    await page.click('p');
    await page.type('Good at fractions');
    await page.until("document.querySelector('input').value.endsWith('fractions')");
    // Enter confirms the text. The page now shows it outside of any field in use, and no request
    // has stored it.
    await page.press('Enter');
    await page.press('F5');
    await asksToLeave(frame, 'Reload');
    await frame.press('Enter');
    await frame.until("!document.querySelector('.page-dialog')");
    await page.run("fetch('/page', { method: 'POST', body: 'Good at fractions' }).then(({ status }) => status)");
    await page.click('p');
    // The earlier text has been sent, and this single word is too little to ask about, so the
    // reload must go through.
    await page.type('New\n');
    await page.press('F5');
    await page.until("!document.querySelector('p')?.onclick");
  },
);

test.each([
  ['into cells', '<p>Cells</p>', "document.querySelector('p').after(text)"],
  ['into a field', '<textarea></textarea>', 'event.target.value = text'],
])('text that a page pastes %s itself is not lost without a question, unless it has saved it', async (_, body, put) => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  await frame.run("vantle.invoke('clipboard-write', 'Good at fractions\\t12')");
  // The page handles the paste itself and prevents the default, so the browser inserts nothing. It
  // takes only the part before the tab, "Good at fractions", and drops the "12". What it shows is
  // thus not the whole clipboard.
  const paste = async (save = '') => {
    await page.run(`document.body.innerHTML = '${body}'; document.onpaste = (event) => {
      const [text] = event.clipboardData.getData('text/plain').split('\\t');
      ${put};
      ${save};
      event.preventDefault();
    }; 0`);
    await page.click('body > *');
    await page.hasKeyboard();
    // The key itself means nothing. The command that comes with it makes the engine paste, which
    // fires the page's paste event.
    await page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Unidentified', commands: ['paste'] });
    await page.press('F5');
  };
  await paste();
  await asksToLeave(frame, 'Reload');
  await frame.click('.page-dialog [value=yes]');
  await page.until("document.querySelector('#next') && document.readyState === 'complete'");
  await paste('localStorage.text = text');
  // Clears the stored text as a side effect, but only after the reload has brought the original
  // page back.
  await page.until("document.querySelector('#next') && !localStorage.removeItem('text')");
});

test('text in a dialog that the user canceled is not missed, even if the page only hides the dialog', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  // Closing the dialog merely hides it, so its field still holds the text. After the click on
  // "Cancel", nobody expects it to be kept.
  const cancel = async () => {
    await page.run(`document.body.innerHTML = '<ul><li>Milk</ul><dialog open><input><button>Cancel</button></dialog>';
      document.querySelector('button').onclick = () => document.querySelector('dialog').close(); 0`);
    await page.click('input');
    await page.type('Two loaves of bread');
    await page.click('button');
  };
  await cancel();
  await page.press('F5');
  await page.until("document.querySelector('#next')");
  await cancel();
  await page.run("document.querySelector('li').textContent = 'Two loaves of bread'"); // it was taken over
  await page.press('F5');
  // The same steps as before, except that the text now also stands in the list. It was accepted
  // rather than canceled, so losing it calls for a question.
  await asksToLeave(frame, 'Reload');
});

test('a beforeunload handler in an iframe works as well', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  await page.run("document.body.insertAdjacentHTML('beforeend', '<iframe src=\"/leave\"></iframe>'); 0");
  // The call of focus() returns undefined, so the first half focuses the field in passing and does
  // not hold up the wait. The handler in the second half shows that the inner page is ready.
  await page.until("frames[0].document.querySelector('input')?.focus() === undefined && frames[0].onbeforeunload");
  await page.click('iframe');
  await page.press('Control+r');
  await asksToLeave(frame, 'Reload');
});

test('a form in a frameset is not lost without a question', async () => {
  const app = await sharedApp('https://alpha.test/frameset');
  const frame = await app.window();
  const page = await app.tab('/frameset');
  await page.until("frames.two?.document.querySelector('#next') && document.readyState === 'complete'");
  // The field fills its whole frame, so the click on the frame below is sure to hit it.
  await page.run(
    'frames.two.document.body.innerHTML = \'<textarea style="position: fixed; inset: 0; width: 100%"></textarea>\'; 0',
  );
  await page.click('[name=two]');
  await page.type('Dear tax office');
  for (const [key, way] of Object.entries({ F5: 'Reload', 'Control+Shift+W': 'Leave' })) {
    await page.press(key);
    await asksToLeave(frame, way);
    await frame.press('Enter');
    await frame.until("!document.querySelector('.page-dialog')");
  }
  // Typed without another click: after two declined questions, the keyboard must be back in the
  // field, behind the text that was there.
  await page.type(', again');
  await page.until("frames.two.document.querySelector('textarea').value === 'Dear tax office, again'");
});
