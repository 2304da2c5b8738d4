/*
 * Checks which page or field receives the keys when focus moves between the window and the pages
 * in it. In these tests, the frame is the window's own document, and each page lives in a
 * controlled frame inside it; keys can be sent to either one. Many tests make one side busy, send
 * keys without waiting, and then compare the exact text that arrived, so lost, misplaced and
 * reordered letters show. Some also send a page's internal messages by hand or give events a time
 * of their own. Most tests take an app from the shared helper, while those that need a particular
 * start have their own.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import { openTab, type Page, type Point, until } from './harness/page.ts';
import type { Fields } from './harness/protocol.ts';
import { startWith } from './harness/session.ts';
import { shareApp } from './harness/shared.ts';
import { letterKey, PASSED_LOCATION } from '../src/shared/page-key.ts';

const sharedApp = shareApp();

test('no keys are lost during navigation, a dialog opened from a menu has focus, and pages can print', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  await openTab(frame, 'alpha.test/page?title=First');
  await openTab(frame, 'alpha.test/endless'); // the other new tab has no page yet
  const endless = await app.tab('endless'); // it shows its text but never finishes loading
  await endless.hasKeyboard();
  await openTab(frame, 'mail.alpha.test/page?title=Last', endless);
  const last = await app.tab('Last');
  await last.hasKeyboard();

  await frame.click('.tab [aria-label^="First"]', { button: 'right' });
  await frame.click('[data-id=context-menu] [data-id="group:new"]');
  // Typing goes to whatever has the focus, so the name may be typed only once the field of the
  // dialog has it.
  await frame.until("document.activeElement.matches('[data-id=group-dialog] input')");
  await frame.type('Trip');
  await frame.click('[data-id=group-dialog] .swatch[aria-pressed=false]');
  await frame.press('Enter');
  await frame.until("document.querySelector('.tab-list').innerText.includes('Trip')");

  await last.click('h1');
  // Builds a page with frames from another site, from a sibling host and from a sandboxed text,
  // and a picture far below the visible part that would load lazily. Just before printing, the
  // title records which frames are visible and whether the picture has loaded. For a frame whose
  // document cannot be read, the host name stands in.
  await last.run(`document.body.insertAdjacentHTML('beforeend', '<iframe src="https://beta.test/page"></iframe>' +
      '<iframe src="https://docs.alpha.test/page"></iframe><iframe sandbox srcdoc="Dear Ada"></iframe>' +
      '<img loading="lazy" src="/icon.svg" style="display: block; margin-top: 90000px">');
    addEventListener('beforeprint', () => {
      const seen = [...document.querySelectorAll('iframe')].filter((inner) => inner.checkVisibility({ visibilityProperty: true }));
      document.title = 'Printing ' + seen.map((inner) => inner.contentDocument?.body.innerText ?? new URL(inner.src).host) +
        (document.images[0].complete ? ' and a picture' : '');
    });
    Promise.all([...document.querySelectorAll('iframe')].map((inner) => new Promise((loaded) => inner.onload = () => loaded(0))))`);
  await last.press('Control+p');
  // The engine would wait forever for embedded content from another site, and for a sandboxed letter. That gets a copy.
  await until(
    async () => (await frame.text()).includes('Printing docs.alpha.test,Dear Ada and a picture'),
    'the print dialog',
  );
  // The dialog belongs to the existing window, so printing must not have opened another one.
  expect(await app.windows()).toHaveLength(1);
});

test('of a page with frames, only the one with a selection is printed', async () => {
  const app = await sharedApp('https://alpha.test/page?title=Books');
  const frame = await app.window();
  const page = await app.tab('Books');
  // Page and frame each add their own word to the title before they are printed. The selection is
  // in the frame, so only its handler may run, and " all" must not come before " the bill".
  await page.run(`new Promise((loaded) => {
    document.body.innerHTML = '<iframe srcdoc="A bill"></iframe>';
    document.querySelector('iframe').onload = loaded;
  }).then(() => {
    const bill = frames[0];
    document.title = 'Printed:';
    onbeforeprint = () => { document.title += ' all'; };
    bill.onbeforeprint = () => { document.title += ' the bill'; };
    bill.focus();
    bill.getSelection().selectAllChildren(bill.document.body);
  })`);
  await page.press('Control+p');
  await until(async () => (await frame.text()).includes('Printed: the bill'), 'the print dialog');
});

test('a page that was about to be focused when a dialog opened is focused after the answer', async () => {
  const app = await sharedApp('https://alpha.test/form');
  const frame = await app.window();
  const page = await app.tab('/form');
  await page.hasKeyboard();
  // The call is not awaited, because it opens a question that is answered only in the next step.
  await frame.run("document.activeElement.blur(); void vantle.invoke('import-bookmarks', {})"); // as after using the palette
  await (await app.question()).press('Escape');
  await page.hasKeyboard();
});

test('the menu of a page opens by keys too, and a page that is reloaded from it has the keyboard again', async () => {
  const app = await sharedApp('https://alpha.test/form');
  const frame = await app.window();
  const page = await app.tab('/form');
  await page.hasKeyboard();
  await page.press('Shift+F10');
  await frame.until("document.activeElement.matches('[data-id=context-menu] *')");
  await frame.press('Escape');
  await page.hasKeyboard();
  for (let left = 5; left > 0; left--) {
    // Each loaded document has its own time origin, so a different value proves the reload.
    // Waiting for the field alone could succeed in the old document.
    const loaded = await page.run('performance.timeOrigin');
    await page.click('input', { button: 'right' });
    await frame.click('[data-id=context-menu] [data-id=reload]');
    await page.until(`performance.timeOrigin !== ${loaded}`);
    await page.hasKeyboard();
  }
});

/** Two notes side by side, with some text typed into the first. */
async function twoNotes(app: App): Promise<[frame: Page, one: Page, two: Page]> {
  const frame = await app.window();
  await openTab(frame, 'beta.test/note?title=Two');
  const [one, two] = [await app.tab('One'), await app.tab('Two')];
  await two.hasKeyboard();
  // Opens the list of tabs for the other half. Enter is pressed only when the first entry is the
  // wanted tab, since the list is still being filtered while the name is typed.
  await frame.press('Control+d');
  await frame.until("document.activeElement.matches('.split-picker input')");
  await frame.type('One');
  await frame.until("document.querySelector('.split-picker-list button').innerText.includes('One')");
  await frame.press('Enter');
  await one.hasKeyboard();
  await one.type('Dear Ada ');
  return [frame, one, two];
}
/**
 * Finds the left half of a split window through a point a third of the way across. The corner of
 * that half is added to a position within the page to get one in the window: 300 plus 40 gives
 * 340.
 */
const OTHER_HALF =
  '(({ x, y }) => ({ x, y }))(document.elementFromPoint(innerWidth / 3, innerHeight / 2).getBoundingClientRect())';
const noteIn = (page: Page) => page.run<string>("document.querySelector('textarea').value");

test('text typed right after clicking the other split pane goes there, even if the window is busy', async () => {
  const [frame, one, two] = await twoNotes(await sharedApp('https://alpha.test/note?title=One'));
  const half = await frame.run<Point>(OTHER_HALF);
  const field = await two.find('textarea');
  const place = await frame.hover({ x: half.x + field.x, y: half.y + field.y });
  const mouse = (type: string) =>
    frame.send('Input.dispatchMouseEvent', { type, ...place, button: 'left', clickCount: 1 });
  // Clicks wait for the frame, since the engine asks it what is there. Keys do not.
  void frame.run('for (const end = Date.now() + 1000; Date.now() < end; );');
  await delay(100); // it has begun
  const pressed = Promise.all([mouse('mousePressed'), mouse('mouseReleased')]);
  await delay(20); // no hand is faster: within a tenth of a millisecond, their order could not be determined
  // The letters are sent to the page that had the keyboard before the click, as the window is too
  // busy to have moved it. They still have to end up in the note that was clicked.
  await one.type('Oslo');
  await pressed;
  await expect.poll(() => noteIn(two)).toBe('Oslo');
  expect(await noteIn(one)).toBe('Dear Ada ');
});

test('what is typed after a click goes where the click did, even if the window is busy or the computer has stood still', async () => {
  const app = await sharedApp('https://alpha.test/note');
  const frame = await app.window();
  const page = await app.tab('/note');
  await page.hasKeyboard();
  await page.run("document.body.insertAdjacentHTML('afterbegin', '<input id=from><input id=to>')");
  // Positions found in the page count from this corner, while mouse events sent to the window
  // count from the window's own.
  const corner = await frame.run<Point>("document.querySelector('.guest-frame').getBoundingClientRect().toJSON()");
  const to = await page.find('#to');
  /** The engine asks the busy window who gets the click. Keys don't wait for the answer. */
  const clickAndType = async (place: Point, keys: string[], stoodStill = 0) => {
    // The timer lets this call return before the window becomes busy, so the click is sent while
    // it is blocked.
    await frame.run('void setTimeout(() => { for (const end = Date.now() + 700; Date.now() < end; ); })');
    // In milliseconds, while the protocol takes seconds. After a standstill of 2000, the click is
    // stamped two seconds ago and each key 40 ms after the one before, so the last of 14 keys is
    // 560 ms after the click. Without a standstill, the keys get no time of their own.
    let at = Date.now() - stoodStill;
    const button = { ...place, button: 'left', clickCount: 1, timestamp: at / 1000 };
    const pressed = ['mousePressed', 'mouseReleased'].map((type) =>
      frame.send('Input.dispatchMouseEvent', { type, ...button }),
    );
    if (!stoodStill) await delay(20);
    for (const key of keys) await frame.press(key, stoodStill ? (at += 40) : undefined);
    await Promise.all(pressed);
  };
  const texts = () => page.run("[...document.querySelectorAll('input, textarea')].map(({ value }) => value)");

  // The rounds build on each other. In the first, Backspace turns "Oslp" into "Osl" before the
  // "o", and Tab moves on to the text area for "Ada", Enter and "Bob". The second adds "Lima" to
  // the field that was clicked.
  for (const [stoodStill, keys, outcome] of [
    [
      2000,
      ['O', 's', 'l', 'p', 'Backspace', 'o', 'Tab', 'A', 'd', 'a', 'Enter', 'B', 'o', 'b'],
      ['', 'Oslo', 'Ada\nBob'],
    ],
    [0, [...'Lima'], ['', 'OsloLima', 'Ada\nBob']],
  ] as const) {
    // The wrong field has the focus at first, so letters that do not wait for the click would be
    // seen there.
    await page.run("document.querySelector('#from').focus()");
    await frame.hover('[data-id=address]'); // from there, the engine asks about every click
    await clickAndType({ x: corner.x + to.x, y: corner.y + to.y }, [...keys], stoodStill);
    await expect.poll(texts).toEqual(outcome);
  }
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  // This click only closes the address field. The focus within the page stays where it was, so
  // "OsloLima" becomes "OsloLimaRome".
  await clickAndType({ x: corner.x + 20, y: corner.y + 20 }, [...'Rome']); // closes the address field
  await expect.poll(texts).toEqual(['', 'OsloLimaRome', 'Ada\nBob']);

  // Unlike the address field, the find bar stays open when the page is clicked. The letters go to
  // the clicked field, and the bar keeps its own text.
  await frame.press('Control+f');
  await frame.until("document.activeElement.matches('.find-bar input')");
  await frame.type('Ada');
  const from = await page.find('#from');
  await clickAndType({ x: corner.x + from.x, y: corner.y + from.y }, [...'Pau']);
  await expect.poll(texts).toEqual(['Pau', 'OsloLimaRome', 'Ada\nBob']);
  expect(await frame.run("document.querySelector('.find-bar input').value")).toBe('Ada');
});

test('a link to another site opens from the other split pane also after a click on the text around it', async () => {
  const app = await sharedApp('https://alpha.test/note?title=One');
  const [frame, one, two] = await twoNotes(app);
  const half = await frame.run<Point>(OTHER_HALF);
  await two.run(
    `document.body.innerHTML = '<p>Flights:</p><a target="_blank" href="https://alpha.test/page?title=Flights">Lisbon</a>'; 0`,
  );
  const click = async (selector: string) => {
    // Through the window, as with a real mouse: the engine then takes a moment to move the keyboard.
    const { x, y } = await two.find(selector);
    const place = await frame.hover({ x: half.x + x, y: half.y + y });
    await Promise.all(
      ['mousePressed', 'mouseReleased'].map((type) =>
        frame.send('Input.dispatchMouseEvent', { type, ...place, button: 'left', clickCount: 1 }),
      ),
    );
  };
  await click('p');
  await two.hasKeyboard();
  // Takes the keyboard away again, so that the click on the link has to move it and open the link
  // at once.
  await one.click('textarea');
  await one.hasKeyboard();
  await click('a');
  await app.tab('title=Flights');
});

test('a page that asks something or cannot be opened takes the keyboard from the other pane only at a click, and a new tab still takes an address', async () => {
  const app = await sharedApp('https://alpha.test/note?title=One');
  const [frame, one, two] = await twoNotes(app);
  await one.hasKeyboard();
  // Asked from a timer, since the prompt blocks the page and this call would not return before the
  // answer.
  await two.run("setTimeout(() => (document.title = prompt('Name?'))); 0");
  await frame.until("document.querySelector('.page-dialog')");
  await frame.type('and Bob'); // goes to whatever has the focus in the window
  await expect.poll(() => noteIn(one)).toBe('Dear Ada and Bob');
  await frame.click('.page-dialog .field');
  await frame.until("document.activeElement.matches('.page-dialog .field')");
  await frame.type('Carl\n');
  await two.until("document.title === 'Carl'");
  await two.hasKeyboard();
  await one.click('textarea');
  await one.hasKeyboard();
  await two.run("location.href = 'https://closed.test/'; 0");
  await frame.until("document.querySelector('.trouble.failed')");
  // The failed page is in the other half, so the focus has to stay with the page that the user was
  // in.
  expect(await frame.run('document.activeElement.tagName')).toBe('CONTROLLEDFRAME');
  await frame.click('.trouble.failed h1'); // from now on, Back and the address field are for this half
  await frame.until("document.querySelector('[data-id=address]').textContent.includes('closed.test')");
  // The page below the card would lose letters that follow a shortcut.
  for (const key of ['Control', 'x']) await frame.press(key);
  expect(await frame.run('document.activeElement.tagName')).not.toBe('CONTROLLEDFRAME');
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  // The focus returns to the card that covers the failed page, as this half was in use when the
  // address field opened.
  await frame.press('Escape');
  await frame.until("document.activeElement.matches('.trouble .primary')");

  // Makes the start page fail, so the new tab shows a card instead of a page with a field. An
  // address typed there still has to open.
  app.service.behave('/home', { fault: 'reset' });
  await frame.press('Control+t');
  await frame.until(
    "[...document.querySelectorAll('.trouble.failed')].some((card) => card.innerText.includes('/home'))",
  );
  await frame.type('alpha.test/page?title=Typed\n');
  app.service.behave('/home');
  await app.tab('title=Typed');
});

test('dragging text to the other split pane moves focus there and leaves the original text in place', async () => {
  const app = await sharedApp('https://alpha.test/note?title=One');
  const [frame, one, two] = await twoNotes(app);
  await one.press('Control+a');
  // System drag and drop stops at the edge of a page under test, so we pass its data on ourselves.
  await one.send('Input.setInterceptDrags', { enabled: true });
  // The listener is in place before the drag begins, because the protocol reports the data only
  // once.
  const carried = new Promise<Fields>((resolve) =>
    app.protocol.listen((method, { data }) => {
      if (method === 'Input.dragIntercepted') resolve(data);
    }),
  );
  const letter = await one.run<Point>(
    '(({ x, y }) => ({ x: x + 20, y: y + 12 }))(document.querySelector("textarea").getBoundingClientRect())',
  );
  let data: Fields = {};
  await one.drag(letter, { x: letter.x + 40, y: letter.y }, { during: async () => void (data = await carried) });
  await two.run("document.body.append(document.createElement('input')); document.querySelector('input').focus()"); // used before
  const field = await two.find('textarea');
  // Repeats on the second page what the system would send there: the drag enters, moves over the
  // field and is dropped.
  for (const type of ['dragEnter', 'dragOver', 'drop'])
    await two.send('Input.dispatchDragEvent', { type, ...field, data });
  await two.hasKeyboard();
  await frame.press('End');
  await frame.type('and Bob'); // goes to whatever has the focus in the window
  await expect.poll(() => noteIn(two)).toBe('Dear Ada and Bob');
  // The text was copied and not moved, so the first note still has it.
  expect(await noteIn(one)).toBe('Dear Ada ');
});

test('a page whose process was taken over gets no keys from the other split pane and does nothing there', async () => {
  await using app = await startApp({ start: false });
  const notes = ['One', 'Two'].map((title) => ({ url: `https://alpha.test/note?title=${title}`, hibernated: false }));
  // The first tab is on the right and the second on the left, which is the half that the clicks
  // below are aimed at.
  const frame = await startWith(app, notes, { split: { left: 't2', right: 't1', ratio: 0.5 } });
  const [one, two] = [await app.tab('One'), await app.tab('Two')];
  await one.hasKeyboard();
  const key = { key: letterKey('!'), time: Date.now() };
  // Sent in the name of the page without the keyboard, while the other one has it. If any of these
  // were obeyed, focus would move, an exclamation mark would be typed, a tab would close or the
  // page would fill the screen.
  await two.forge('quib:focus', true);
  await two.forge('quib:input', 'mouseDown', { button: 0 }, Date.now());
  await two.forge('quib:dropped', Date.now());
  await two.forge('quib:typed', key);
  await two.forge('quib:strayed', key);
  await two.forge('quib:mouse-nav', 3);
  await two.forge('quib:shortcut', 'close-tab', Date.now());
  await two.forge('quib:fullscreen', true);
  // A page may change its title without having the focus. This message is sent last, so once the
  // title is seen, the ones before it have had their turn.
  await two.forge('quib:title', 'Heard');
  await frame.until("document.querySelector('.tab [aria-label^=Heard]')");
  await frame.type('Oslo'); // goes to whatever has the focus in the window
  const half = await frame.run<Point>(OTHER_HALF);
  const field = await two.find('textarea');
  await frame.click({ x: half.x + field.x, y: half.y + field.y });
  await two.hasKeyboard();
  // After a real click, the same page gets the keyboard and the letters as usual.
  await frame.type('Bergen');
  await expect.poll(() => noteIn(two)).toBe('Bergen');
  expect(await noteIn(one)).toBe('Oslo');
  expect(await frame.run("document.querySelector('.guest-frame').getBoundingClientRect().top")).toBeGreaterThan(0); // not in full screen
});

test('text typed right after clicking a tab goes to its page, or to the popup over it', async () => {
  const app = await sharedApp('https://alpha.test/note?title=One');
  const frame = await app.window();
  const one = await app.tab('One');
  await openTab(frame, 'alpha.test/note?title=Two');
  const two = await app.tab('Two');
  await two.hasKeyboard();
  const text = (page: Page) => page.run<string>("document.querySelector('textarea').value");
  // Clicking a tab may leave the cursor anywhere in the earlier text, so only the letters are
  // compared, not their order. If the note held "Oslo", it must now hold each of these letters
  // once more.
  const check = async (title: string, page: Page) => {
    const before = await text(page);
    await frame.click(`.hit[aria-label^="${title}"]`);
    await frame.type('Oslo'); // goes to whatever has the focus in the window, as on a real one
    await expect.poll(async () => [...(await text(page))].sort().join('')).toBe([...before, ...'Oslo'].sort().join(''));
  };
  // Repeated titles cover a click on the tab that is already shown, where no page is switched but
  // the focus still moves to the sidebar and back.
  for (const title of ['One', 'One', 'Two', 'One', 'Two', 'Two']) await check(title, title === 'One' ? one : two);
  await two.run("open('/note?title=Popup', '', 'width=400,height=300'); 0");
  const popup = await app.tab('Popup');
  await popup.hasKeyboard();
  // The clicked tab is "Two", but its popup lies over it and has to receive the text.
  for (const title of ['Two', 'Two']) await check(title, popup);
});

test('a barcode scanned while the frame has the keyboard reaches the page whole and before its Enter', async () => {
  const app = await sharedApp('https://alpha.test/note');
  const frame = await app.window();
  const page = await app.tab('/note');
  let text = '';
  for (const code of ['4006381333931', '9780306406157', '5901234123457']) {
    await page.hasKeyboard();
    // Leaves the keyboard with the window itself, so each key has to be passed on to the page.
    await frame.run('document.activeElement.blur()');
    await frame.until('document.hasFocus()');
    await Promise.all([...code, 'Enter'].map((key) => frame.press(key))); // a scanner doesn't wait between keys
    // Enter adds a line break to the note, so each code has to be complete before it. The text of
    // earlier rounds stays and is compared again.
    text += `${code}\n`;
    await expect.poll(() => page.run("document.querySelector('textarea').value")).toBe(text);
  }
});

test('Shift does not hold back the letters before it while the frame has the keyboard', async () => {
  const app = await sharedApp('https://alpha.test/note');
  const frame = await app.window();
  const page = await app.tab('/note');
  await page.hasKeyboard();
  await frame.run('document.activeElement.blur()');
  await frame.until('document.hasFocus()');
  // Shift writes nothing itself but comes between the letters. All keys are sent at once, and the
  // text has to be "ada@home" without a gap or a change of order.
  await Promise.all([...'ada', 'Shift', ...'@home'].map((key) => frame.press(key)));
  await page.until("document.querySelector('textarea').value === 'ada@home'");
});

test('a barcode scanned right after the browser has started goes to the page that was open before', async () => {
  await using app = await startApp({ start: false });
  const frame = await startWith(app, [{ url: 'https://alpha.test/slow?ms=3000&field' }]);
  // The page takes about three seconds to answer, so the digits are pressed before there is a
  // field for them and have to be kept until then.
  await Promise.all([...'4006381333931'].map((key) => frame.press(key)));
  await (await app.tab('/slow')).until("document.querySelector('textarea').value === '4006381333931'");
});

test("text typed after clicking a tab goes to its page, even if a panel's search was focused", async () => {
  const app = await sharedApp('https://alpha.test/note?title=One');
  const frame = await app.window();
  const one = await app.tab('One');
  await openTab(frame, 'alpha.test/page?title=Two');
  await (await app.tab('Two')).hasKeyboard();
  await frame.press('Control+k');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type('history');
  await frame.click('text=History'); // opened with a key, the panel would take the focus back for a moment
  await frame.until("document.activeElement.matches('.panel-search input')");
  await frame.type('ferry');
  await frame.click('.hit[aria-label^="One"]');
  await frame.type('Oslo');
  // Both fields are checked, since letters sent to the wrong one would be missing in the note and
  // added to "ferry".
  await one.until("document.querySelector('textarea').value === 'Oslo'");
  expect(await frame.run("document.querySelector('.panel-search input').value")).toBe('ferry');
});

test('text typed right after closing, reopening, or waking a tab goes to its page', async () => {
  await using app = await startApp({ start: false });
  const frame = await startWith(
    app,
    ['form?title=One', 'note?title=Asleep', 'form?title=Two'].map((path) => ({ url: `https://alpha.test/${path}` })),
  );
  const one = await app.tab('One');
  await one.hasKeyboard();
  // Switches from "One" to "Asleep", and the letters follow before that page has been woken.
  await frame.press('Control+Tab');
  await frame.type('Oslo');
  const woken = await app.tab('Asleep');
  await woken.until("document.querySelector('textarea').value === 'Oslo'");
  await woken.hasKeyboard();
  // Chosen while the tab is hidden. When closing the other tab shows this one again, its text has
  // to go into this very field.
  await one.run('document.forms[0].city.focus()');
  await frame.press('Control+w');
  await frame.type('Bergen');
  await one.until("document.forms[0].city.value === 'Bergen'");
  await one.hasKeyboard();
  // Brings back the closed tab with the text it had, so "Oslo" becomes "OsloLima".
  await frame.press('Control+Shift+t');
  await frame.type('Lima');
  await woken.until("document.querySelector('textarea').value === 'OsloLima'");
  await woken.hasKeyboard();
  // The letters are sent to the old page, while the new window is still opening. They belong in
  // the address field of that window, and the note stays unchanged.
  await woken.press('Control+Shift+n');
  await woken.type('lamps');
  await (await app.window(1)).until("document.querySelector('.cmdk input')?.value === 'lamps'");
  expect(await woken.run("document.querySelector('textarea').value")).toBe('OsloLima');
});

test('text typed after switching tabs twice goes to the second tab, even if the window is slow', async () => {
  await using app = await startApp({ start: false });
  const frame = await startWith(
    app,
    ['note?title=One', 'never', 'note?title=Two', 'note?title=Awake', 'note?title=Three'].map((path) => ({
      url: `https://alpha.test/${path}`,
    })),
  );
  await (await app.tab('One')).hasKeyboard();
  const text = (page: Page) => page.run<string>("document.querySelector('textarea').value");
  // Delivers the events in another order than their times say: the first switch at 0, the letters
  // from 100 on, and only then the second switch, stamped 50. The letters were thus pressed after
  // both switches and belong to the second tab. The time of an event is read-only, so it is
  // redefined on each one.
  const step = (word: string) =>
    frame.run(`{
      const press = (after, key) => {
        const event = new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...key });
        Object.defineProperty(event, 'timeStamp', { value: start + after });
        document.body.dispatchEvent(event);
      };
      const start = performance.now();
      const next = { key: 'Tab', code: 'Tab', ctrlKey: true };
      press(0, next);
      [...'${word}'].forEach((key, index) => press(100 + index * 50, { key, code: 'Key' + key.toUpperCase() }));
      press(50, next);
    }`);
  await step('Oslo');
  const two = await app.tab('Two');
  await expect.poll(() => text(two)).toBe('Oslo');
  await two.hasKeyboard();
  // Visits the fourth tab once so that its page is loaded. The next step passes over it and must
  // not leave letters there, although it could take them; the first step passed over a page at
  // /never.
  await frame.press('Control+Tab');
  const awake = await app.tab('Awake');
  await awake.hasKeyboard();
  await frame.press('Control+Shift+Tab');
  await two.hasKeyboard();
  await step('Lima');
  const three = await app.tab('Three');
  await expect.poll(() => text(three)).toBe('Lima');
  expect(await text(awake)).toBe('');
});

test("text typed right after an address fills the new page's fields, even if the old page is busy", async () => {
  const app = await sharedApp('https://alpha.test/form?title=Start');
  const frame = await app.window();
  const start = await app.tab('Start');
  await start.hasKeyboard();
  // One round with a page that gives up the focus at once, and one where its blur handler blocks
  // it for a second and a half.
  for (const [name, milliseconds] of Object.entries({ One: 0, Two: 1500 })) {
    await start.run(`{
      const { city } = document.forms[0];
      city.focus();
      city.onblur = () => { for (const end = Date.now() + ${milliseconds}; Date.now() < end; ); };
    }`);
    await frame.press('Control+t');
    await frame.type(`alpha.test/login?title=${name}`);
    // Sent without pauses: Enter opens the address, "Ada" goes to the first field of the new page,
    // and Tab moves to the second for "secret". The last element of the form has no value, hence
    // the comma at the end.
    await Promise.all(['Enter', ...'Ada', 'Tab', ...'secret'].map((key) => frame.press(key)));
    const page = await app.tab(name);
    await page.until("[...document.forms[0]].map(({ value }) => value).join() === 'Ada,secret,'");
    await frame.press('Control+w');
    await start.hasKeyboard();
  }
});

test('text typed after an address goes to the new page, even if leaving the old one takes time, but not if it was typed over a question', async () => {
  const app = await sharedApp('https://alpha.test/leave');
  const frame = await app.window();
  const before = await app.tab('/leave');
  await before.hasKeyboard();
  // Browsers let a page ask before it is left only if the user has done something in it, so it is
  // clicked and typed in first.
  await before.click('input');
  await before.type('work');
  const enter = async (title: string) => {
    await frame.press('Control+l');
    await frame.until("document.activeElement.matches('.cmdk input')");
    await frame.type(`alpha.test/note?title=${title}`);
  };
  await enter('One');
  // Not awaited, since the loop does not end by itself. Stopping the script rejects this call,
  // which is expected and ignored.
  const hangs = before.run('for (;;);').catch(() => {});
  await frame.type('\nOslo');
  await before.send('Runtime.terminateExecution');
  await hangs;
  // The name was typed before this question appeared, so it is still meant for the new page and
  // has to arrive after the answer.
  await frame.click('text=Leave');
  const page = await app.tab('One');
  const text = "document.querySelector('textarea').value";
  await page.until(`${text} === 'Oslo'`);

  await page.hasKeyboard();
  // Changes the note, so that leaving it raises a question too.
  await page.type(', the city by the fjord');
  await enter('Two');
  await frame.press('Enter');
  await frame.until("document.activeElement.closest('.page-dialog')");
  // Typed while the question has the focus. These letters were not meant for the new page, so the
  // note there must hold "Rome" alone.
  await frame.type('Bergen');
  await frame.click('text=Leave');
  const two = await app.tab('Two');
  await two.hasKeyboard();
  await two.type('Rome');
  expect(await two.run(text)).toBe('Rome');

  // Empties the note and makes it slow to give up the focus. This time no question is answered;
  // the letters just have to outlast the wait.
  await two.run(`document.querySelector('textarea').value = '';
    document.querySelector('textarea').onblur = () => { for (const end = Date.now() + 1500; Date.now() < end; ); };`);
  await enter('Three');
  await frame.type('\nLima');
  await (await app.tab('Three')).until(`${text} === 'Lima'`);
});

test('an address typed right after Ctrl+N opens in a new tab of the new window, even if the frame had focus', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/form?title=One'] });
  const frame = await app.window();
  await (await app.tab('One')).hasKeyboard();
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  // All at once: on a slow machine the new window would get the focus before the last letter, and only keys from a real keyboard would
  // follow it.
  await Promise.all(['Control+n', ...'alpha.test/form?title=Two', 'Enter'].map((key) => frame.press(key)));
  await app.tab('Two');
  // The first window must stay on its own tab; the address belongs to the second window, although
  // every key was sent to the first.
  expect(await frame.run("document.querySelector('.tab:has([aria-current])').innerText")).toContain('One');
  await (await app.window(1)).until("['One', 'Two'].every((title) => document.body.innerText.includes(title))");
});

test('Enter waits for every letter of an address typed on a busy start page', async () => {
  const app = await sharedApp('https://quibnet.test/home');
  const frame = await app.window();
  const home = await app.tab('quibnet.test/home');
  await home.hasKeyboard();
  // The first two letters move the user from the start page to the address field, while the page
  // becomes busy after 20 ms and holds back what follows.
  await Promise.all([
    ...'be'.split('').map((letter) => home.press(letter)),
    home.run('setTimeout(() => { for (const end = performance.now() + 700; performance.now() < end; ); }, 20)'),
  ]);
  const rest = [...'ta.test/note'].map((letter) => home.press(letter));
  await frame.until("document.activeElement.matches('.cmdk input')");
  // Sent to the window while the rest of the address is still waiting in the busy page. Opening at
  // once would use an unfinished address instead of "beta.test/note".
  await frame.press('Enter');
  await Promise.all(rest);
  await app.tab('beta.test/note');
});

test('words from an input method stay in the start page, where they are put together', async () => {
  const app = await sharedApp('https://quibnet.test/home');
  const home = await app.tab('quibnet.test/home');
  await home.hasKeyboard();
  // An input method that handles a key makes the browser report "Process" with code 229, and the
  // finished letter arrives separately as text. Moving to the address field on such a key would
  // tear the word apart.
  for (const letter of ['ư', 'ớ', 'c']) {
    await home.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Process', windowsVirtualKeyCode: 229 });
    await home.send('Input.insertText', { text: letter });
  }
  expect(await home.run('document.activeElement.value')).toBe('ước');
  await home.press('Enter');
  await home.until("new URLSearchParams(location.search).get('q') === 'ước'");
});

test('words from an input method begin an address while the start page of a new tab is loading', async () => {
  const app = await sharedApp('https://alpha.test/note');
  const frame = await app.window();
  const page = await app.tab('/note');
  await page.hasKeyboard();
  // The start page gives no answer for now, so there is no page that could take the keyboard, and
  // an element of the window listens instead.
  app.service.behave('/home', { fault: 'hang' });
  await frame.press('Control+t');
  await frame.until("document.hasFocus() && document.activeElement.matches('.ear')");
  await frame.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Process', windowsVirtualKeyCode: 229 });
  // The word has begun but is not finished when the start page is allowed to load. The finished
  // text still has to reach the address field, and none of it the old page.
  await frame.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 });
  app.service.behave('/home');
  await frame.send('Input.insertText', { text: '你好' });
  await frame.until("document.querySelector('.cmdk input')?.value === '你好'");
  expect(await page.run("document.querySelector('textarea').value")).toBe('');
  await frame.press('Escape');
  await frame.press('Control+w');
  await page.hasKeyboard();
  // From now on, the keyboard stays in the frame: the engine would lose a word that begins just as it moves to the start page.
  await frame.press('Control+t');
  const home = await app.tab('quibnet.test/home');
  await home.until("document.readyState === 'complete'");
  // Leaves time for a late move of the focus, which would show only after the page has loaded.
  await home.run('new Promise((resolve) => setTimeout(resolve, 1000))');
  expect(await frame.run("document.hasFocus() && document.activeElement.matches('.ear')")).toBe(true);
  // Tab is the way to hand the keyboard over to the start page on purpose.
  await frame.press('Tab');
  await home.until('document.hasFocus()');
  // The app remembers that an input method is in use, and the tests after this one would start
  // with the same behaviour.
  await frame.run("localStorage.removeItem('quib-input-method')");
});

test('a letter pressed just before Ctrl+L still goes to the page', async () => {
  const app = await sharedApp('https://alpha.test/note');
  const frame = await app.window();
  const page = await app.tab('/note');
  await page.hasKeyboard();
  // Both keys come in a single task, so the letter cannot have been passed on before the shortcut
  // is handled. It still belongs to the page, and only the "b" that follows to the address field.
  await frame.run(`for (const press of [{ key: 'a', code: 'KeyA' }, { key: 'l', code: 'KeyL', ctrlKey: true }])
    dispatchEvent(new KeyboardEvent('keydown', press))`);
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type('b');
  await frame.until("document.activeElement.value === 'b'");
  await frame.press('Escape');
  await page.until("document.querySelector('textarea').value === 'a'");
});

test('typing right after Escape or Ctrl+T loses no letters and triggers no shortcuts in the old page', async () => {
  const app = await sharedApp('https://alpha.test/form?title=One');
  const frame = await app.window();
  const page = await app.tab('One');
  await frame.until("document.querySelector('.tab')");
  await page.hasKeyboard();
  // Listens in the capturing phase and collects the name of every key that the page gets, to show
  // later that none of the letters strayed there.
  await page.run(
    "document.forms[0].city.focus(); heard = ''; addEventListener('keydown', ({ key }) => { heard += key; }, true); 0",
  );
  const type = async (text: string) => {
    for (const letter of text) {
      await frame.type(letter);
      await new Promise((resolve) => setTimeout(resolve, 40)); // as fast as people type
    }
  };
  for (let round = 1; round <= 3; round++) {
    await frame.press('Control+l');
    await frame.until("document.activeElement.matches('.cmdk input')");
    await frame.press('Escape');
    await type('Reykjavik ');
    // The space at the end of the word counts too. After the second round, the field has to hold
    // the word twice, each time with its space.
    await expect.poll(() => page.run('document.forms[0].city.value')).toBe('Reykjavik '.repeat(round));
  }
  await page.run("document.forms[0].city.value = ''; 0");
  await frame.click('[aria-label^="quibnet."]');
  await frame.until("document.activeElement.closest('[role=menu]')");
  await frame.press('Escape');
  await frame.type('Oslo'); // the menu may still have the focus
  await expect.poll(() => page.run('document.forms[0].city.value')).toBe('Oslo');
  await page.run("heard = ''; 0");
  await frame.press('Control+t');
  await type('hello there');
  const home = await app.tab('quibnet.test/home');
  // Letters may arrive in the address field or, while the focus is moving, in the field of the
  // start page. Joined together they have to be the whole text.
  const typed = async () =>
    (await frame.run<string>("document.querySelector('.cmdk input')?.value ?? ''")) +
    (await home.run<string>("document.querySelector('input').value"));
  await expect.poll(typed).toBe('hello there');
  expect(await page.run('heard')).not.toMatch(/[a-z]/);
});

test('delayed letters are inserted in the order they were pressed, including capitals and in rich text', async () => {
  const app = await sharedApp('https://alpha.test/form');
  const page = await app.tab('/form');
  await page.hasKeyboard();
  // Maps the markup of a field to the property that its text is read from, as editable paragraphs
  // have no value.
  const fields = { textarea: 'value', 'input type=password': 'value', 'p contenteditable': 'innerText' };
  for (const [tag, read] of Object.entries(fields)) {
    await page.run(`document.body.innerHTML = '<${tag} id=here>'; 0`);
    await page.click('#here');
    await page.until('document.activeElement === here');
    const now = Date.now() / 1000;
    // Listed in the order of arrival, with the order of pressing as the second value, in steps of
    // 50 ms. The "a" arrives fourth but was pressed first, so the text has to be "ab C". Only
    // Shift has no text, and the comparison below treats a non-breaking space in rich text as a
    // normal one.
    for (const [key, place] of [
      ['b', 1],
      [' ', 2],
      ['Shift', 3],
      ['a', 0],
      ['C', 4],
    ] as const)
      await page.send('Input.dispatchKeyEvent', {
        type: key === 'Shift' ? 'rawKeyDown' : 'keyDown',
        key,
        ...(key !== 'Shift' && { text: key }),
        ...(place === 0 && { location: PASSED_LOCATION }), // the frame heard it first
        timestamp: now + place / 20,
      });
    expect(await page.run(`here.${read}.replace('\\u00a0', ' ')`), tag).toBe('ab C');
  }
  // Both letters "n" carry the same time and both "o" a later one. Sorting by time alone would
  // give "nnoo", but the order of arrival has to win here.
  const start = Date.now() / 1000;
  await page.run("document.body.innerHTML = '<input autofocus id=here>'; here.focus()");
  // Some input methods give a key the time of its first press.
  for (const key of 'noon')
    await page.send('Input.dispatchKeyEvent', {
      type: 'keyDown',
      key,
      text: key,
      timestamp: start + (key === 'n' ? 0 : 0.05),
    });
  expect(await page.run('here.value')).toBe('noon');
});

test('paste, select all, and copy right after opening a field act on that field, not on the page', async () => {
  const app = await sharedApp('https://alpha.test/form?title=One');
  const frame = await app.window();
  const page = await app.tab('One');
  await frame.until("document.querySelector('.tab')");
  await page.hasKeyboard();
  // The page notes every event that would mean a key or an edit reached it. Only keydown events
  // have a key, so the exceptions leave paste, copy, select and input events in the list.
  await page.run(`{
    const { city } = document.forms[0];
    city.value = 'Reykjavik';
    city.focus();
    heard = [];
    const own = ['Escape', 'f', 'd']; // a page may receive these itself
    for (const type of ['keydown', 'paste', 'copy', 'select', 'input'])
      addEventListener(type, ({ key }) => { if (!own.includes(key)) heard.push(type); }, true);
  }`);
  const press = async (...keys: string[]) => {
    for (const key of keys) await frame.press(key); // without a pause, while the engine is still moving the focus
  };
  const valueOf = (field: string) => `document.querySelector('${field}')?.value ?? ''`;
  const field = valueOf('.cmdk input');
  await frame.run("vantle.invoke('clipboard-write', 'Oslo')");
  // Each row has the keys, where to look and what to find. Pasting "Oslo" and typing on gives
  // "Oslo?a"; selecting the whole address replaces it with "b"; in the split picker, the "a" is
  // replaced by the pasted word. Copying right away takes the address, which is selected when its
  // field opens.
  for (const [keys, place, outcome] of [
    ['Control+l Control+v ? a', field, 'Oslo?a'],
    ['Control+l Control+a b', field, 'b'],
    ['Control+f Control+v ?', valueOf('.find-bar input'), 'Oslo?'],
    ['Control+d a Control+a Control+v', valueOf('.split-picker input'), 'Oslo'],
    ['Control+l Control+c', 'navigator.clipboard.readText()', 'https://alpha.test/form?title=One'],
  ] as const) {
    await press(...keys.split(' '));
    await expect.poll(() => frame.run(place)).toBe(outcome);
    await frame.press('Escape');
    await page.hasKeyboard();
  }
  // The last row has left the address of the page in the clipboard, so the word is put there
  // again.
  await frame.run("vantle.invoke('clipboard-write', 'Oslo')");
  await press('Control+t', 'Control+v', '!');
  const home = await app.tab('quibnet.test/home');
  const typed = async () =>
    (await frame.run<string>(field)) + (await home.run<string>("document.querySelector('input').value"));
  await expect.poll(typed).toBe('Oslo!');
  expect(await page.run('heard')).toEqual([]);
});

test('text typed right after opening History or a new tab goes there', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page'] });
  const frame = await app.window();
  const page = await app.tab('/page');
  await page.hasKeyboard();
  const value = (field: string) => frame.run(`document.querySelector('${field}')?.value`);
  // Types into the address field of a new tab and closes the field again, so the next step starts
  // with the tab itself.
  const openTabFor = async (typed: string) => {
    await frame.press('Control+t');
    await frame.type(typed);
    await frame.until(`document.querySelector('.cmdk input')?.value === '${typed}'`);
    await frame.press('Escape');
    await frame.until("!document.querySelector('.cmdk')");
  };
  await frame.press('Control+k');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type('history');
  await frame.until("document.querySelector('.cmdk-row')?.innerText.includes('History')");
  await frame.press('ArrowDown');
  await frame.press('Enter');
  await frame.type('ferry'); // its code may still be loading
  await frame.until("document.querySelector('.panel-search input')?.value === 'ferry'");
  await openTabFor('lamps');
  // The panel was open all along, but the letters typed for the new tab must not have been added
  // to its search.
  expect(await value('.panel-search input')).toBe('ferry');
  await openTab(frame, 'alpha.test/form');
  const form = await app.tab('/form');
  await form.hasKeyboard();
  await frame.press('Control+f');
  await frame.until("document.activeElement.matches('.find-bar input')");
  await form.click('input'); // once the user clicks elsewhere, the focus stays there
  // Long enough for a late attempt of the find bar to take the focus back, which must not happen.
  await form.run('new Promise((resolve) => setTimeout(resolve, 700))');
  expect(await form.run('document.hasFocus()')).toBe(true);
  await frame.press('Control+f');
  await frame.type('milk'); // right away, while the page still has the focus
  await frame.until("document.querySelector('.find-bar input')?.value === 'milk'");
  // Not one letter of the word may have slipped into the page on the way to the find bar.
  expect(await form.run("document.querySelector('input').value")).not.toMatch(/[milk]/);
  await openTabFor('lamps');
  await frame.until("!document.querySelector('.find-bar')"); // it belongs to the page that it searches
  // Going back to the page brings its find bar back together with the text.
  await frame.press('Control+Shift+Tab');
  await frame.until("document.querySelector('.find-bar input')?.value === 'milk'");
});

test('who is at a button of the sidebar and opens, changes or closes a tab, or presses Escape, goes on typing in the page', async () => {
  const app = await sharedApp('https://alpha.test/form');
  const frame = await app.window();
  await (await app.tab('/form')).hasKeyboard();
  const atButton = () => frame.run("document.querySelector('.dock-tile button').focus()");
  await atButton();
  await frame.press('Control+t');
  await frame.type('alpha.test/note\n');
  const note = await app.tab('/note');
  await note.hasKeyboard();
  // The three keys leave the button in different ways: staying on the page, switching to another
  // tab and closing the current one. After each, the focus has to be in a page and not on the
  // button.
  for (const key of ['Escape', 'Control+Tab', 'Control+w']) {
    await atButton();
    await frame.until("document.hasFocus() && document.activeElement.matches('.dock-tile button')");
    await frame.press(key);
    await frame.until("document.activeElement.localName === 'controlledframe'");
  }
});

test('tab shortcuts close the address field, and text typed right after goes to the tab they show', async () => {
  const app = await sharedApp('https://alpha.test/note?title=One');
  const frame = await app.window();
  const one = await app.tab('One');
  await one.hasKeyboard();
  await openTab(frame, 'alpha.test/note?title=Two');
  const two = await app.tab('Two');
  await two.hasKeyboard();
  // Leaves "lamps" in the address field, so the typed text would be added to it if the shortcut
  // did not close the field first.
  const pressInField = async (keys: string, typed: string) => {
    await frame.press('Control+l');
    await frame.until("document.activeElement.matches('.cmdk input')");
    await frame.type('lamps');
    await frame.press(keys);
    await frame.type(typed);
  };
  const note = "document.querySelector('textarea').value";
  // Starts on "Two". The first shortcut goes back to "One", the second forward to "Two", and the
  // third closes that, which shows "One" again with its "Oslo". So the third text makes it
  // "OsloRome".
  for (const [keys, page, before, typed] of [
    ['Control+Shift+Tab', one, '', 'Oslo'],
    ['Control+Tab', two, '', 'Lima'],
    ['Control+w', one, 'Oslo', 'Rome'],
  ] as const) {
    await pressInField(keys, typed);
    await page.until(`${note} === '${before}${typed}'`);
    expect(await frame.run("!document.querySelector('.cmdk')"), keys).toBe(true);
    await page.hasKeyboard();
  }
  await pressInField('Control+f', 'milk');
  await frame.until("document.querySelector('.find-bar input')?.value === 'milk'");
  // Pressed in the address field itself, the shortcut selects what is there, so "trains" replaces
  // "lamps" instead of following it.
  await pressInField('Control+l', 'trains');
  await frame.until("document.querySelector('.cmdk input')?.value === 'trains'");
  await frame.press('F5');
  // An empty note shows that the page was really reloaded, since it held text before.
  await one.until(`${note} === ''`);
  expect(await frame.run("!document.querySelector('.cmdk')")).toBe(true);
});

test('text typed after Ctrl+F and Escape goes to the page, even if the find bar never appeared', async () => {
  const app = await sharedApp('https://alpha.test/note');
  const frame = await app.window();
  const page = await app.tab('/note');
  await page.hasKeyboard();
  for (const all of ['Lima', 'LimaLima']) {
    // The window is blocked for 1.5 seconds, while the ten keys take about 400 ms. It thus learns
    // of the shortcut, the search text, Escape and the name all at once, and only the name may
    // reach the page.
    const sent: Promise<unknown>[] = [frame.run('for (const end = Date.now() + 1500; Date.now() < end; );')];
    for (const key of ['Control+f', ...'milk', 'Escape', ...'Lima']) {
      sent.push(page.press(key));
      await new Promise((resolve) => setTimeout(resolve, 40)); // as fast as people type
    }
    await Promise.all(sent);
    await page.until(`document.querySelector('textarea').value === '${all}'`);
    await frame.until("!document.querySelector('.find-bar')");
    await page.hasKeyboard();
  }
  // A page that has just loaded takes the keyboard unless a field already has it.
  const fieldInNextTask = await frame.run(`{
    const { port1, port2 } = new MessageChannel();
    port2.postMessage(0);
    dispatchEvent(new KeyboardEvent('keydown', { key: 'f', code: 'KeyF', ctrlKey: true }));
    new Promise((resolve) => (port1.onmessage = () => resolve(document.activeElement.placeholder)));
  }`);
  expect(fieldInNextTask).toBe('Find in page');
});

test('an Escape that arrives after a later Ctrl+L leaves the address field open', async () => {
  const app = await sharedApp('https://alpha.test/note');
  const frame = await app.window();
  const page = await app.tab('/note');
  await page.hasKeyboard();
  // Noted before the address field opens. The message sent below carries this time, so it must not
  // close a field that was opened later.
  const escaped = Date.now();
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await page.forge('quib:shortcut', 'stop', escaped); // a busy page tells late what it has heard
  // Sent after the outdated Escape, so when this letter is in the field, the Escape has been
  // handled and has left it open.
  await page.forge('quib:typed', { key: letterKey('a'), time: Date.now() });
  await frame.until("document.querySelector('.cmdk input')?.value === 'a'");
});

test('a tab opened just as the previous page gains focus receives what is typed', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  await (await app.tab('/page')).hasKeyboard();
  // Focusing the page and opening a tab happen in the same task, so the shortcut comes before the
  // page has been told that it has the keyboard. The new tab must win.
  await frame.run(`{
    const page = document.querySelector('controlledframe');
    page.blur();
    page.focus();
    dispatchEvent(new KeyboardEvent('keydown', { key: 't', code: 'KeyT', ctrlKey: true }));
  }`);
  const home = await app.tab('quibnet.test/home');
  await home.until("document.hasFocus() && document.activeElement.matches('input')");
  await frame.type('hello');
  await frame.until("document.querySelector('.cmdk input')?.value === 'hello'"); // the start page's field passes it on
});

test('an editor can override browser shortcuts, and the others keep working', async () => {
  const app = await sharedApp('https://alpha.test/note?title=Editor');
  const frame = await app.window();
  const page = await app.tab('Editor');
  await page.hasKeyboard();
  // The editor stops every key on its way up but prevents the default of "[" alone. Only that one
  // counts as its own, so Ctrl+F still has to open the find bar.
  await page.run(`document.querySelector('textarea').addEventListener('keydown', (event) => {
    event.stopPropagation();
    if (event.key !== '[') return;
    event.preventDefault();
    document.title = 'Shifted';
  }); 0`);
  await page.press('Control+[');
  await page.until("document.title === 'Shifted'");
  await page.press('Control+f');
  await frame.until("document.activeElement.matches('.find-bar input')");
  await frame.press('Escape');
  await page.hasKeyboard();
  expect(await page.run('document.title')).toBe('Shifted');
  await page.press('F5'); // the engine would reload the whole window
  // The original title returns with the reload, as the editor had changed it only in the running
  // page.
  await page.until("document.title === 'Editor'");
});

test('an editor in an iframe keeps focus after the address field closes and after switching tabs', async () => {
  const app = await sharedApp('https://alpha.test/frames');
  const frame = await app.window();
  const page = await app.tab('/frames');
  await frame.until("document.querySelector('.tab')");
  // The iframe's own content has to be there first; replaced any earlier, the new field could be
  // overwritten by the loading document.
  await page.until("frames.own?.document.querySelector('#next')");
  // The position of the iframe in the page plus that of the field in the iframe, and a little
  // further to land inside the field.
  const place = await page.run<{ x: number; y: number }>(`(() => {
    const { document } = frames.own;
    document.body.innerHTML = '<input>';
    const [outer, inner] = [frames.own.frameElement, document.querySelector('input')].map((element) => element.getBoundingClientRect());
    return { x: outer.x + inner.x + 20, y: outer.y + inner.y + 8 };
  })()`);
  const typed = () => page.run("frames.own.document.querySelector('input').value");
  // Both parts are needed: an element can be the active one of its document while the keyboard is
  // elsewhere.
  const hasKeys = "frames.own.document.hasFocus() && frames.own.document.activeElement.matches('input')";
  await page.hasKeyboard(); // the window focuses a new page exactly once
  await page.click(place);
  await page.until(hasKeys);
  await frame.type('a');
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.press('Escape');
  await page.until(hasKeys);
  await frame.type('b');
  await expect.poll(typed).toBe('ab');
  await openTab(frame, 'alpha.test/page?title=Two');
  await (await app.tab('Two')).hasKeyboard();
  // Goes back to the previous tab. The field inside the iframe has to have the focus again, so the
  // "c" continues "ab".
  await frame.press('Control+Shift+[');
  await page.hasKeyboard();
  await page.until(hasKeys);
  await frame.type('c');
  await expect.poll(typed).toBe('abc');
});

test('keys reach the page after it removes the iframe that was typed in', async () => {
  const app = await sharedApp('https://alpha.test/frames');
  const frame = await app.window();
  const page = await app.tab('/frames');
  await page.hasKeyboard(); // the window focuses a new page exactly once
  await page.until("document.readyState === 'complete'");
  await page.run("globalThis.heard = ''; void addEventListener('keydown', ({ key }) => { heard += key; })");
  for (const name of ['own', 'other']) {
    await page.click(`[name=${name}]`);
    await page.until(`document.activeElement.name === '${name}'`);
    // Removing the focused iframe leaves the page without a focused element. The letters that were
    // heard before are cleared, so just the next two keys count.
    await page.run("heard = ''; document.activeElement.remove()");
    await page.hasKeyboard();
    await frame.press('Control+s');
    await frame.press('a');
    await page.until("heard === 'sa'");
  }
});

test('a field that gets the keyboard back is reported to the input method, and stays as it was', async () => {
  const app = await sharedApp('https://alpha.test/note');
  const frame = await app.window();
  const page = await app.tab('/note');
  await page.hasKeyboard();
  // Records the input mode each time an attribute of the field changes. It has to take another
  // value for a moment and then be "numeric" again, as the page had set it.
  await page.run(`{
    const field = document.querySelector('textarea');
    field.inputMode = 'numeric';
    field.focus();
    globalThis.seen = [];
    new MutationObserver(() => seen.push(field.inputMode)).observe(field, { attributes: true });
  }`);
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.press('Escape');
  // The engine reports a field only when it changes; without that, Japanese would be typed in Latin letters or get lost.
  await page.until("seen.length > 1 && seen[0] !== 'numeric' && seen.at(-1) === 'numeric'");
});

test('a page that rewrites its document still passes on its title and browser shortcuts', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  await page.until("document.readyState === 'complete' && document.hasFocus()");
  // A page that listens first and swallows every key. Whatever it hears is noted, so the empty
  // result below shows that the browser's shortcuts were taken before it.
  const greedy = `<script>heard = ''; addEventListener('keydown', (event) => { heard += event.key; event.stopImmediatePropagation(); event.preventDefault(); }, true)</script>`;
  // Three ways to start a document anew: opening it, writing to one that has finished loading,
  // which opens it implicitly, and calling the method of another window's prototype, which a
  // replacement on the page's own would miss.
  for (const [title, way] of [
    ['Opened', 'document.open()'],
    ['Written', '0'],
    [
      'Borrowed',
      "document.body.append(document.createElement('iframe')); frames[0].Document.prototype.open.call(document)",
    ],
  ]) {
    await page.run(
      `${way}; document.write(${JSON.stringify(`<title>${title}</title><p>Paid</p>${greedy}`)}); document.close(); 0`,
    );
    await frame.until(`document.querySelector('.tab').innerText.includes('${title}')`);
    await page.hasKeyboard();
    await page.press('Control+l');
    // Sent to the page right after the shortcut, but meant for the address field.
    await page.press('b');
    await frame.until("document.activeElement.matches('.cmdk input')");
    await frame.until("document.activeElement.value === 'b'");
    expect(await page.run('heard'), title).toBe('');
    await frame.press('Escape');
    await frame.until("!document.querySelector('.cmdk')");
  }

  // A document that was opened and stays empty has no element to receive keys, and accepts later writes.
  await page.run('document.open(); 0');
  // The shortcut is repeated until it works, since it may take a moment before the emptied
  // document can pass on keys.
  await until(async () => {
    await page.press('Control+l');
    return frame.run("document.querySelector('.cmdk') !== null");
  }, 'the address field');
  const body = "document.write('<p>Later</p><iframe></iframe>'); document.close(); document.body.innerText.trim()";
  expect(await page.run(body)).toBe('Later');
  // The same from inside: a script in the iframe writes to the document around it. That document
  // was closed before, so this replaces its content.
  const script = "parent.document.write('<p>From within</p>')";
  await page.run(
    `frames[0].document.body.append(Object.assign(frames[0].document.createElement('script'), { text: ${JSON.stringify(script)} })); 0`,
  );
  expect(await page.run('document.body.innerText')).toBe('From within');
});

test('an address opens even if Ctrl+T follows Enter while the old page is busy', async () => {
  const app = await sharedApp('https://alpha.test/form?title=Start');
  const frame = await app.window();
  const page = await app.tab('Start');
  await page.hasKeyboard();
  // Keeps the old page busy for 1.5 seconds as soon as it loses the focus, so both new tabs are
  // opened in the meantime.
  await page.run(`{
    const { city } = document.forms[0];
    city.focus();
    city.onblur = () => { for (const end = Date.now() + 1500; Date.now() < end; ); };
  }`);
  await frame.press('Control+t');
  await frame.type('alpha.test/page?title=Oslo\n');
  // Comes right after Enter, before the address could open. The first tab still has to get its
  // page, and "hello" belongs to the second one.
  await frame.press('Control+t');
  await frame.type('hello');
  await frame.until("document.querySelector('.tab-list').innerText.includes('Oslo')");
  await frame.until("document.querySelector('.cmdk input')?.value === 'hello'");
});
