/*
 * Drives the running app from outside and checks the questions it puts between a site and a
 * capability, or between the user and a page with an untrusted certificate. Here `frame` is the
 * app's own window, where questions appear and are answered, while `page` is a site's document,
 * where requests are made and outcomes are read, often through `document.title`. The two change
 * independently, so steps are joined by polling. Fixed pauses serve where something must not
 * happen, or where a prompt should have been visible for a while before it is answered. Some tests
 * start an app of their own and the others get one from `sharedApp`.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { installed } from '../src/platform/desktop/testing/private-bus.ts';
import { LATE_KEY } from '../src/shared/guest-wire.ts';
import { letterKey } from '../src/shared/page-key.ts';
import { CALM, startApp } from './harness/app.ts';
import { startDesktop } from './harness/notifications.ts';
import { openTab, Page, until } from './harness/page.ts';
import { answer } from './harness/prompts.ts';
import { shareApp } from './harness/shared.ts';

const sharedApp = shareApp();

/**
 * For `expect.poll`, whose default of one second is short for opening and closing whole windows.
 */
const SOON = { timeout: 20_000 };
/**
 * Virtual key codes for the forged key requests. A key added to the loop that uses them needs an
 * entry here, or its code would be `undefined`.
 */
const CODES: Record<string, number> = { Tab: 9, Enter: 13 };
// Follows three outcomes in turn: Block is stored and settles the next request silently, a reset
// makes the site ask again, and Escape refuses one request without storing anything.
test('a site asks for the location once, and the answer is remembered until it is reset', async () => {
  await using app = await startApp();
  const frame = await app.window();
  app.launch(['https://alpha.test/page?title=Asks']);
  const page = await app.tab('Asks');
  // Returns without waiting for the outcome, because the prompt can be answered only afterwards.
  // Code 1 is the geolocation API's "permission denied", so a refusal shows up as the title
  // 'Refused 1'.
  const ask = () =>
    page.run(
      "void navigator.geolocation.getCurrentPosition(() => {}, ({ code }) => { document.title = 'Refused ' + code; })",
    );
  // A click where the button has only just appeared does not count: nobody has read the prompt yet.
  await frame.run(`new MutationObserver((_, watcher) => {
    const allow = document.querySelector('[data-id=permission-prompt] .primary');
    allow?.click();
    if (allow) watcher.disconnect();
  }).observe(document.body, { childList: true, subtree: true })`);
  // The observer has to be in place before this request, or it would miss the moment in which the
  // button is added.
  await ask();
  await frame.until("document.body.innerText.includes('alpha.test wants to know your location.')");
  // If the click by the observer had counted, a decision would be stored by now.
  expect(app.read('site-permissions.json')).toBeNull();
  await answer(frame, 'Block');
  await page.until("document.title === 'Refused 1'");
  // The key is the bare origin: the path and query of the page that asked are not part of the
  // decision.
  expect(JSON.parse(app.read('site-permissions.json')!)).toEqual({ 'https://alpha.test': { geolocation: 'block' } });

  // Replaces the title left by the first refusal, which would otherwise satisfy the wait below
  // before the new request is settled.
  await page.run("document.title = 'Again'");
  await ask();
  await page.until("document.title === 'Refused 1'"); // without a question
  await frame.run("vantle.invoke('site-permissions-reset', { origin: 'https://alpha.test' })");
  // No prompt interrupts a word, and Escape only means "not now".
  await frame.press('Control+l');
  // The letters must not be typed before the input has the focus, or the word would be incomplete
  // for a reason that has nothing to do with the prompt.
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type('mil');
  await page.run("document.title = 'Later'");
  await ask();
  // Gives a prompt 1.5 seconds to appear and take the focus. If it did, the 'k' would go astray
  // and the input would hold 'mil' instead of 'milk'.
  await frame.run('new Promise((resolve) => setTimeout(resolve, 1500))');
  await frame.type('k');
  expect(await frame.run("document.querySelector('.cmdk input').value")).toBe('milk');
  // This first Escape is for the command box. The prompt that was held back appears once the box
  // is out of the way, and the second Escape below is the one that dismisses it.
  await frame.press('Escape');
  await frame.until("document.querySelector('[data-id=permission-prompt]')");
  await frame.run('new Promise((resolve) => setTimeout(resolve, 700))');
  await frame.press('Escape');
  await page.until("document.title === 'Refused 1'");
  // A new prompt proves that Escape stored no decision, since a stored block would refuse this
  // request without asking.
  await ask();
  await frame.until("document.querySelector('[data-id=permission-prompt]')");
});

test('a page whose process was taken over cannot answer its own prompt', async () => {
  const app = await sharedApp('https://alpha.test/page?title=Asks');
  const frame = await app.window();
  const page = await app.tab('Asks');
  await page.hasKeyboard();
  await page.run("document.body.innerHTML = ''; void navigator.geolocation.getCurrentPosition(() => {})");
  await frame.until("document.querySelector('[data-id=permission-prompt]')");
  // Waits past the time in which a prompt has only just appeared. Otherwise the keys might be
  // ignored merely for being early, and the test would say nothing about where they come from.
  await frame.run('new Promise((resolve) => setTimeout(resolve, 700))');
  // If these requests passed for the user's keys, Tab would move the focus through the prompt and
  // Enter would press what it reached. Three rounds give more than one button a chance.
  for (const name of ['Tab', 'Enter', 'Tab', 'Enter', 'Tab', 'Enter'])
    for (const isReleased of [false, true]) {
      // The fields after the spread replace those from `letterKey`. Tab carries no text, while
      // Enter carries the carriage return that a real press would produce.
      const key = { ...letterKey(name), code: name, text: name === 'Enter' ? '\r' : undefined };
      await page.forgeRequest(
        LATE_KEY,
        { key: { ...key, windowsVirtualKeyCode: CODES[name] }, time: Date.now() },
        isReleased,
      );
    }
  // All six presses and their releases have been sent, and the question is still open.
  expect(await frame.run("!!document.querySelector('[data-id=permission-prompt]')")).toBe(true);
  // A real answer still works, and no open prompt is left behind in the shared app.
  await answer(frame, 'Block');
});

// One long story in which each part starts from the state the previous one left: the lock is asked
// for and allowed, lost to another window, taken again without a question, refused while a leave
// question is open, and at last blocked in the site's permissions.
test("pointer lock can be allowed with the keyboard, and blocked again in the site's permissions", async () => {
  const app = await sharedApp('https://alpha.test/page?title=Game');
  const frame = await app.window();
  const page = await app.tab('Game');
  const width = await frame.run('innerWidth');
  // Leaving full screen shows in two ways, the cleared element and the window's former width.
  // Waiting for both keeps the next step from acting on a layout that is still changing.
  const isBack = () => frame.until(`!document.fullscreenElement && innerWidth === ${width}`);
  // `moved` adds up untrusted events only, because movements reach the page from the app's window
  // as scripted events. That also keeps movements of a real mouse out of the sum, so the 7
  // dispatched in the window must arrive as exactly 7.
  await page.run(`document.body.innerHTML = '<button id="play" style="font-size: 60px">Play</button>';
    globalThis.moved = 0; document.addEventListener('mousemove', ({ movementX, isTrusted }) => { if (!isTrusted) moved += movementX; });
    play.onclick = () => {
      document.documentElement.requestFullscreen();
      play.requestPointerLock().catch(({ name }) => { document.title = name; });
    };
    globalThis.keys = []; for (const type of ['keydown', 'keyup']) addEventListener(type, ({ key, ctrlKey }) => keys.push(type + ctrlKey + key)); 0`);
  // Full screen and pointer lock both require a user action, so the handler is started by a click
  // and not by a script.
  await page.click('#play');
  await frame.until("document.body.innerText.includes('alpha.test wants to lock your pointer.')");
  await isBack(); // in full screen, the page would hide the question
  await frame.run('new Promise((resolve) => setTimeout(resolve, 700))');
  // Presses Tab until the focused element reads 'Allow', so the test depends neither on where the
  // focus starts nor on the order of the buttons.
  await until(async () => {
    await frame.press('Tab');
    return (await frame.run('document.activeElement.innerText')) === 'Allow';
  }, 'the focus on the answer');
  await frame.press('Enter');
  await page.until('document.pointerLockElement === play');
  await frame.run("document.body.dispatchEvent(new MouseEvent('mousemove', { movementX: 7, bubbles: true }))"); // as a real mouse would
  await page.until('moved === 7');
  await frame.press('Control+n');
  const other = await app.window(1);
  await other.press('Shift');
  await page.until('document.pointerLockElement === null'); // the mouse must not stay behind in the game
  await other.press('Control+Shift+w');
  // The second window must be gone before the story goes on, as the following steps expect to work
  // in the first one.
  await expect.poll(() => app.windows(), SOON).toHaveLength(1);

  await openTab(frame, 'beta.test/leave');
  const letter = await app.tab('/leave');
  await letter.click('input');
  // Browsers ask before leaving only if the user has interacted with the page, so the click and
  // the typing have to come before the reload.
  await letter.type('work');
  await letter.press('Control+r');
  await frame.until("document.querySelector('.page-dialog')?.checkVisibility()");
  // Goes back to the game while the leave question of the other tab is still unanswered.
  await frame.click('text=Game');
  await page.click('#play');
  // Evaluated twice: first it is awaited, then it is checked again after 700 ms, to show that the
  // game not only starts but keeps both the lock and the full screen.
  const plays = 'document.pointerLockElement === play && document.fullscreenElement !== null';
  await page.until(plays); // without a question
  await frame.run('new Promise((resolve) => setTimeout(resolve, 700))');
  expect(await page.run(plays)).toBe(true); // the question in the other tab doesn't end the game
  await frame.press('Control+x');
  // Each entry joins the event type, `ctrlKey` and the key, so Control+x gives 'keydowntruex' and
  // then 'keyuptruex'. The release has to reach the page too, or a game would believe that the key
  // is still held.
  await page.until("keys.join().includes('keydowntruex,keyuptruex')");
  await frame.press('Control+l');
  await frame.until("document.querySelector('.cmdk')");
  // Unlike Control+x, Control+l is kept by the app, and opening the command box takes the page out
  // of full screen.
  await isBack();
  await frame.press('Escape');
  // Drops whatever lock is left, so that the request made during the leave question starts from an
  // unlocked pointer.
  await page.run('document.exitPointerLock()');
  await page.until('document.pointerLockElement === null');

  await page.run('onbeforeunload = (event) => event.preventDefault(); 0');
  await page.press('Control+r');
  // The question of the other tab may still be in the document, only hidden. Looking for a visible
  // one among all of them avoids mistaking that one for this page's.
  await frame.until("[...document.querySelectorAll('.page-dialog')].some((box) => box.checkVisibility())");
  // Turns both outcomes into a string, so a refusal can be compared with `toBe` instead of failing
  // the test as an exception.
  const locks = () => page.run("play.requestPointerLock().then(() => 'locked', ({ name }) => name)");
  expect(await locks()).toBe('NotAllowedError'); // the user needs the mouse to leave
  // Has to keep the page where it is: `#play` and its handler were added by script, a reload would
  // discard them, and the steps below click the button again.
  await frame.click('.page-dialog .primary');

  await page.click('#play', { button: 'right' });
  // For a moment, Chromium 156 still gives clicks to a page that has left full screen.
  await until(async () => {
    await frame.click('text=Site permissions…');
    // With a limit of 2 seconds and the failure turned into `false`, a click that led nowhere
    // makes `until` start another round, which clicks the menu entry again.
    return frame.until(`!!document.querySelector('[aria-label="Pointer lock"]')`, 2000).catch(() => false);
  }, "the site's permissions");
  await frame.click('[aria-label="Pointer lock"] :nth-child(3)');
  // The file is polled because the click can return before the decision is written. The match is
  // on raw text, so it relies on JSON without spaces after the colons.
  await until(() => app.read('site-permissions.json')?.includes('"pointerLock":"block"'), 'the other decision');
  await frame.press('Escape');
  await page.click('#play');
  await page.until("document.title === 'NotAllowedError'");
});

// Control with r, w or n normally belongs to the browser. In full screen with the keyboard locked,
// the page must receive all three and the browser must act on none; afterwards Control+r has to
// reload again.
test('a full-screen game that asks for the keyboard gets the shortcuts of the browser', async () => {
  const app = await sharedApp('https://alpha.test/page?title=Duck');
  const page = await app.tab('Duck');
  // Keyboard lock takes effect only in full screen, so that is awaited first. The title changes
  // last, which makes 'Plays' the sign that both are in place.
  await page.run(`document.body.innerHTML = '<button id="play" style="font-size: 60px">Play</button>'; globalThis.keys = [];
    onkeydown = ({ key }) => keys.push(key);
    play.onclick = async () => {
      await document.documentElement.requestFullscreen();
      await navigator.keyboard.lock();
      document.title = 'Plays';
    }; 0`);
  await page.click('#play');
  await page.until("document.title === 'Plays'");
  for (const key of ['r', 'w', 'n']) await page.press(`Control+${key}`);
  await page.until("keys.join() === 'r,w,n'");
  // Control+n would have opened a second window, as it does in the pointer lock test.
  expect(await app.windows()).toHaveLength(1);
  await page.run('document.exitFullscreen()');
  await page.press('Control+r');
  // The reloaded document takes its title from the address again, so 'Duck' in place of 'Plays'
  // proves that the reload happened.
  await page.until("document.title === 'Duck'");
  // a page that fills the screen with the same key would undo what the browser does
  await page.run('globalThis.keys = []; onkeydown = ({ key }) => keys.push(key); 0');
  // F11 is pressed twice, to enter and to leave full screen. The x is a marker: keys arrive in
  // order, so an F11 that had reached the page would stand before it in the list.
  for (const key of ['F11', 'F11', 'x']) await page.press(key);
  await page.until("keys.join() === 'x'");
});

// The frame belongs to another site and so runs in a process of its own, which can crash while the
// page around it lives on.
test('a prompt closes with the embedded page that asks, whose crash leaves the page around it alone', async () => {
  const app = await sharedApp('https://alpha.test/page?title=Around');
  const frame = await app.window();
  const page = await app.tab('Around');
  // The `allow` attribute passes the MIDI permission on to the frame. Without it, a frame from
  // another origin would be refused by policy and no prompt would come up.
  await page.run(`document.body.append(Object.assign(document.createElement('iframe'), {
    src: 'https://beta.test/page?title=Within', allow: 'midi' })); 0`);
  // An embedded page is not a tab, so it is looked up among the protocol's targets. The empty
  // filter entry matches targets of every type, including those that the default filter leaves
  // out.
  const within = await until(async () => {
    const { targetInfos } = await app.protocol.send('Target.getTargets', { filter: [{}] });
    const found = targetInfos.find(({ url }: { url: string }) => url.includes('Within'));
    return found && Page.attach(app.protocol, found.targetId);
  }, 'the embedded page');
  await within.until("document.readyState === 'complete'");
  await within.run('void navigator.requestMIDIAccess().catch(() => {})');
  await frame.until("document.body.innerText.includes('beta.test wants to use MIDI devices.')");
  within.crash();
  await frame.until("!document.querySelector('[data-id=permission-prompt]')");
  // An answer from the outer page shows that its process is alive, and the missing `.trouble`
  // shows that the app does not treat the whole tab as failed.
  expect(await page.run('document.title')).toBe('Around');
  expect(await frame.run("document.querySelector('.trouble')")).toBeNull();
});

test('an untrusted certificate blocks the page until the user continues, in the window that shows it', async () => {
  await using app = await startApp();
  const frame = await app.window();
  await frame.press('Control+N');
  const other = await app.window(1);
  app.launch(['https://bad.test/page?title=Behind']);
  // Gives one boolean for each window, in the order `frame`, `other`; picking the owner below
  // depends on that order.
  const asked = async () =>
    (await Promise.all([frame, other].map((window) => window.text()))).map((text) =>
      text.includes('This connection is not private'),
    );
  // Which window receives the launched address is left open. What counts is that exactly one of
  // the two asks.
  await expect.poll(async () => (await asked()).filter(Boolean).length, SOON).toBe(1);
  const owner = (await asked())[0] ? frame : other;
  // The window without the question tries to accept the certificate by a direct call, which must
  // be turned down.
  expect(await (owner === frame ? other : frame).run("vantle.invoke('cert-respond', { id: 1, trust: true })")).toEqual({
    ok: false,
  });
  // The site has not been asked for the page yet: the decision comes before the request, not after
  // it.
  expect(app.sites.visitsOf('/page')).toEqual([]);
  expect(await owner.text()).toContain('it is self-signed, or issued by an authority this device does not know');
  await answer(owner, 'Continue');
  await owner.until("document.body.innerText.includes('Behind')");
  await owner.until("document.querySelector('.tab.active img')?.src.startsWith('data:image/svg')");
});

// The service's own origin is set to the host with the untrusted certificate. For that origin the
// app offers no way to continue and explains that the network may want a sign-in first.
test('nobody else can answer for the service, and a network that wants a sign-in can be opened', async () => {
  await using app = await startApp({
    args: ['--url=https://bad.test/page'],
    env: { QUIB_SERVICE_ORIGIN: 'https://bad.test' },
  });
  const frame = await app.window();
  await frame.until("document.querySelector('.trouble')?.innerText.includes('sign in to the network first')");
  expect(await frame.text()).not.toContain('This connection is not private');
  await frame.click('text=Sign in to the network');
  await frame.until("document.querySelector('.tab.active').innerText.includes('example.com')");
  expect(app.sites.visitsOf('/page')).toEqual([]);
});

test('a certificate warning for a background tab waits until the tab is shown', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Front'] });
  const frame = await app.window();
  const page = await app.tab('Front');
  // Continuing at the end must still open the page, although the decision cannot be saved to this
  // file.
  mkdirSync(join(app.userData, 'trusted-certificates.json')); // makes the file unwritable
  await page.run("document.getElementById('next').href = 'https://bad.test/page?title=Behind'; 0");
  // In the protocol's modifier bits, 2 stands for Control, and Control with a click opens the link
  // in a background tab.
  await page.click('#next', { modifiers: 2 });
  await frame.until("document.querySelectorAll('.tab').length === 2");
  // Nothing signals that a question was held back, so the test allows two seconds for a wrong one
  // to appear.
  await frame.run('new Promise((resolve) => setTimeout(resolve, 2000))');
  expect(await frame.text()).not.toContain('This connection is not private');
  await frame.click('.tab:not(.active)');
  await frame.until("document.body.innerText.includes('This connection is not private')");
  await frame.run(CALM);
  await frame.press('Control+l'); // the user would rather go elsewhere
  await frame.until("document.activeElement.matches('.cmdk input') && !document.querySelector('.dialog')");
  await frame.press('Escape');
  // Going elsewhere closed the question without answering it. The tab is left with a notice, and
  // its button brings the question back.
  await frame.click('.trouble button');
  await frame.until("document.body.innerText.includes('This connection is not private')");
  await answer(frame, 'Continue');
  await (await app.tab('Behind')).until("document.title === 'Behind'");
});

const hasBus = installed('dbus-daemon');

test.skipIf(!hasBus)(
  `an allowed site can show notifications, and clicking one opens its page${hasBus ? '' : ' (skipped: dbus-daemon not installed)'}`,
  async () => {
    // Resources are released in reverse order, so the app ends before the desktop that it sends
    // its notifications to.
    using desktop = await startDesktop();
    await using app = await startApp({ start: false, env: desktop.env });
    await app.start(['--url=https://alpha.test/page?title=Notes']);
    const frame = await app.window();
    const page = await app.tab('Notes');
    // Reads the same state from two APIs with different words for it: an undecided site is
    // 'default' in one and 'prompt' in the other.
    const permission =
      "(async () => [Notification.permission, (await navigator.permissions.query({ name: 'notifications' })).state])()";
    expect(await page.run(permission)).toEqual(['default', 'prompt']);
    await page.run('void Notification.requestPermission().then((answer) => { document.title = answer; })');
    await frame.until("document.body.innerText.includes('alpha.test wants to send you notifications.')");
    await answer(frame, 'Allow');
    await page.until("document.title === 'granted'");
    await page.press('Control+r');
    // The permission was already granted in the old document, so the navigation type is needed to
    // know that the new one is answering.
    await page.until(
      "performance.getEntriesByType('navigation')[0].type === 'reload' && Notification.permission === 'granted'",
    );
    expect(await page.run(permission)).toEqual(['granted', 'granted']);

    await page.run(
      "globalThis.heard = []; for (const tag of ['', 'chat', 'chat']) { const note = new Notification('Ada writes', { body: 'Hello', tag }); for (const what of ['show', 'click', 'close']) note['on' + what] = () => heard.push(what); } 0",
    );
    // Three notifications give three 'show' events, and the second 'chat' replaces the first,
    // which gives one 'close'. The replacement's 'show' may come before or after that 'close', so
    // both orders pass.
    await page.until("heard.join() === 'show,show,show,close' || heard.join() === 'show,show,close,show'"); // only the last one with the same tag stays
    expect(desktop.notes[0]).toMatchObject({ title: 'Ada writes', body: 'alpha.test\nHello' });
    await openTab(frame, 'beta.test/page?title=Other');
    await app.tab('Other');
    // The page must really be hidden first, or its visibility after the click on the notification
    // would prove nothing.
    await page.until("document.visibilityState === 'hidden'");
    desktop.click(desktop.notes[0]!);
    await page.until(
      "document.visibilityState === 'visible' && heard.includes('click') && navigator.userActivation.isActive",
    );
    // The permission belongs to alpha.test, so a notification from beta.test must end in its error
    // event.
    await (await app.tab('Other')).run(
      "new Notification('Nobody allowed this').onerror = () => { document.title = 'Refused'; }; 0",
    );
    await app.tab('Other').then((other) => other.until("document.title === 'Refused'"));

    // Webmail, for example, asks and notifies from frames of its own.
    await page.run(
      "document.body.append(Object.assign(document.createElement('iframe'), { name: 'own', src: '/page' })); 0",
    );
    // The frame's own `Notification` is used next, so its document has to be loaded first.
    await page.until("frames.own.document.querySelector('h1')");
    await page.run(
      "void frames.own.Notification.requestPermission().then((answer) => { new frames.own.Notification('Framed').onshow = () => { document.title = 'Shown, ' + answer; }; }); 0",
    );
    await page.until("document.title === 'Shown, granted'");
    // Three from the loop and the framed one make four; the refused one from beta.test never
    // reached the desktop.
    expect(desktop.notes).toHaveLength(4);

    // A loop of these would block the window and the desktop.
    await page.run(
      "globalThis.put = 0; for (let count = 0; count < 300; count++) new Notification('Again').onclose = () => put++; 0",
    );
    await page.until('put >= 200');
    // The four from before leave room for 100 of the 300 new ones. The page hears 'close' for at
    // least 200, so those that are not kept don't stay pending.
    expect(desktop.notes.length).toBeLessThanOrEqual(104);

    // It can only send more while it is open, so it does not sleep after a restart.
    await openTab(frame, 'beta.test/page?title=Front');
    await app.tab('Front');
    await app.stop();
    await app.start();
    await app.tab('Front');
    // Running a script in the tab shows that it was loaded again after the restart, although
    // another tab is in front.
    expect(await (await app.tab('Notes')).run('document.visibilityState')).toBe('hidden');
  },
);

test('clipboard and screen access need a prompt, which a page can trigger only after a user action', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  app.launch(['https://alpha.test/page?title=Looks']);
  const page = await app.tab('Looks');
  await page.click('h1');
  await page.send('Input.insertText', { text: 'x' });
  // Reports either outcome in the title, so the call can be left pending while the prompt is
  // answered in the window.
  const say = (call: string) =>
    `${call}.then((value) => { document.title = 'Got ' + value; }, ({ name }) => { document.title = name; })`;
  await page.run(`void ${say('navigator.clipboard.readText()')}`);
  await frame.until("document.body.innerText.includes('alpha.test wants to see what you have copied.')");
  await answer(frame, 'Block');
  await page.until("document.title === 'NotAllowedError'");

  // Neither a faked click nor a frame without the permission can trigger the prompt.
  const raise = (target: string) =>
    `document.title = ''; Object.defineProperty(${target}.UserActivation.prototype, 'isActive', { value: true }); void ${say(`${target}.navigator.mediaDevices.getDisplayMedia()`)}`;
  await page.run(
    `document.body.append(Object.assign(document.createElement('iframe'), { name: 'shut', allow: "display-capture 'none'", src: '/page' }))`,
  );
  await page.until("frames.shut.document.querySelector('h1')");
  // `raise` first makes `isActive` read as true inside the page, so the refusal has to rest on
  // something that the page's scripts cannot change.
  await page.run(raise('frames.shut'));
  await page.until("document.title === 'NotAllowedError'");
  // Chromium counts a click as a recent user action for about five seconds, which this wait
  // outlasts.
  await new Promise((resolve) => setTimeout(resolve, 5500)); // the click no longer counts
  // A plain evaluation does not count as a user action unless `userGesture` is set, so the faked
  // state is all that the page has to show.
  await page.send('Runtime.evaluate', { expression: raise('window') });
  await page.until("document.title === 'NotAllowedError'");
  expect(await frame.text()).not.toContain('Share your screen');
  await page.click('h1');
  // The same call succeeds in raising the question after a real click, so the refusals above were
  // due to the missing user action.
  await page.run(raise('window'));
  await frame.until("document.body.innerText.includes('Share your screen')");
  expect(
    await page.run(
      "['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker'].some((name) => name in window || name in frames.shut)",
    ),
  ).toBe(false);
});
