/*
 * Plays through everyday use of the app from outside: pages that ask or hang, finding text, PDFs,
 * media, and what survives a restart, a reload, or a sleeping tab. Apart from the first test,
 * which restarts its own app, each gets one from sharedApp() with the address to open. A test
 * mostly drives two things, the window around the pages, called `frame`, and a page in it, and for
 * PDFs also the viewer inside that page. Input goes to one and the result is often read in
 * another, so steps wait for a condition before the next input. An input sent too early would
 * reach the wrong one of them.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { HOST_WORLD } from '../src/shared/host-wire.ts';
import { type App, startApp } from './harness/app.ts';
import { fillAddress, noted, openTab, Page, type Point, until } from './harness/page.ts';
import { answer } from './harness/prompts.ts';
import type { Fields } from './harness/protocol.ts';
import { shareApp } from './harness/shared.ts';

const sharedApp = shareApp();

test('the web platform features that apps depend on work, and their data survives a restart', async () => {
  // Has an app of its own because it stops and starts it. `await using` ends that app even when an
  // expectation fails.
  await using app = await startApp({ args: ['--url=https://alpha.test/abilities'] });
  // What must be the same in both runs. The database is left out, because its number tells the
  // runs apart.
  const works = {
    worker: 'works',
    shared: 'works',
    wasm: true,
    webgl: true,
    files: true,
    caches: true,
    locks: 'held',
    channel: 'heard',
    calls: 'connected',
    cookie: 'kept=yes',
  };
  expect(await (await app.tab('/abilities')).run('results')).toMatchObject({ ...works, database: 1 });
  await app.stop();
  await app.start();
  // The page finds 2 only if what the first run stored is still there. Had the data been lost, it
  // would count from 1 again.
  expect(await (await app.tab('/abilities')).run('results')).toMatchObject({ ...works, database: 2 });
});

test('datalists and spelling suggestions work with keyboard and mouse', async () => {
  const app = await sharedApp('https://alpha.test/fields');
  const page = await app.tab('/fields');
  // The list hangs directly below the html element, beside the body, so a list that belongs to the
  // page's own content doesn't match.
  const isOpen = "document.querySelector('html > [role=listbox]')";
  await page.hasKeyboard();
  await page.click('#number');
  await page.click('#town');
  await page.until(isOpen);
  // Moving to another field must close the list, or it would cover the page and take later clicks.
  await page.click('#number');
  await page.until(`!${isOpen}`);
  await page.click('#town');
  await page.type('lo');
  await page.until(isOpen);
  await page.press('ArrowDown');
  await page.press('Enter');
  // Choosing with the keyboard must look to the page like typing: one input and one change event
  // with the full value, in this order, and the focus still in the field.
  expect(await page.run('[town.value, document.activeElement.id, heard.slice(-2)]')).toEqual([
    'London',
    'town',
    ['input town London', 'change town London'],
  ]);
  // An emptied field offers the whole list again. The script gives undefined until the list is
  // there, which keeps the wait going, and then a point 20 to the right and 18 below its corner,
  // which is on the first entry.
  await page.press('Control+a');
  await page.press('Backspace');
  const list = await page.until<{ x: number; y: number }>(
    "(() => { const box = document.querySelector('html > [role=listbox]')?.getBoundingClientRect(); return box && { x: box.x + 20, y: box.y + 18 }; })()",
  );
  await page.click(list);
  expect(await page.run("[town.value, document.querySelector('[role=listbox]')]")).toEqual(['Lisbon', null]);

  await page.run('document.body.innerHTML = \'<textarea style="font: 40px monospace">definately</textarea>\'; 0');
  const frame = await app.window();
  const text = "document.querySelector('textarea').value";
  // The click goes to the page, but the menu is drawn by the window, so the suggestion is clicked
  // in `frame`.
  await page.click('textarea', { button: 'right' });
  await frame.click('text=definitely');
  await page.until(`${text} === 'definitely'`);
  // An editor that keeps its text itself, and undoes changes that it hasn't made.
  await page.run(`document.body.insertAdjacentHTML('beforeend', '<div contenteditable style="display: inline-block; font: 40px monospace">Is definately so</div>');
    const editor = document.querySelector('div');
    let kept = editor.textContent;
    editor.onbeforeinput = (event) => {
      event.preventDefault();
      const [{ startOffset, endOffset }] = event.getTargetRanges();
      kept = kept.slice(0, startOffset) + event.dataTransfer.getData('text/plain') + kept.slice(endOffset);
      editor.textContent = kept;
    };
    editor.oninput = () => { editor.textContent = kept; }; 0`);
  // The word takes up characters 3 to 13 of "Is definately so", so the editor keeps "Is ", adds
  // the suggestion, and goes on with " so". It does this only in answer to beforeinput with a
  // target range. Text replaced behind its back would be put back by oninput.
  await page.click('div', { button: 'right' });
  await frame.click('text=definitely');
  await page.until("document.querySelector('div').textContent === 'Is definitely so'");
  // No dictionary is likely to have this word, so the menu offers to add it.
  await page.run(`${text} = 'quibnetish'; 0`);
  await page.click('textarea', { button: 'right' });
  await frame.click('text=Add to Dictionary');
  await frame.until("!document.querySelector('[data-id=context-menu]')");
  await page.click('textarea', { button: 'right' });
  // Paste shows that the menu is drawn. Without waiting for it, the missing entry below would
  // prove nothing.
  await frame.find('text=Paste');
  expect(await frame.run("document.body.innerText.includes('Add to Dictionary')")).toBe(false);
});

test('closing a page stuck in a loop or in endless dialogs does not block other tabs of its site', async () => {
  const app = await sharedApp('https://alpha.test/page?title=Other');
  const frame = await app.window();
  const other = await app.tab('Other');
  // The title shows the last key that arrived, so a lost key can be noticed from outside. The
  // closing 0 gives the script a plain value in place of the function.
  await other.run('onkeydown = ({ key }) => { document.title = key; }; 0');
  // Three ways of being stuck: dialogs in one endless task, dialogs that each come from a new
  // task, and a loop that shows no dialog at all.
  for (const [name, script] of [
    ['Asks', "for (;;) alert('Again')"],
    ['Later', "const ask = () => { alert('Again'); setTimeout(ask); }; ask()"],
    ['Busy', 'for (;;);'],
  ] as const) {
    app.launch([`https://alpha.test/page?title=${name}`]);
    const page = await app.tab(name);
    await page.click('h1');
    // The timer lets the script return before the page blocks. Run directly, the loop would keep
    // this call from ever being answered.
    await page.run(`void setTimeout(() => { ${script} })`);
    // It isn't enough that the dialog or the notice is there. While the focus is still in the
    // page's frame, the next shortcut would go to the page that no longer answers.
    await frame.until(
      "document.querySelector('.page-dialog, .trouble.unresponsive') && document.activeElement.tagName !== 'CONTROLLEDFRAME'",
    );
    await frame.press('Control+w');
    // Only the frame of the other page is left, so the stuck one is really gone and not just
    // hidden.
    await frame.until("document.querySelectorAll('.guest-frame').length === 1");
    await other.hasKeyboard();
    // The first letters A, L, and B differ, so a title left from the round before can't pass for
    // this one.
    await other.press(name[0]!);
    await other.until(`document.title === '${name[0]}'`);
  }
});

test("closing a window or popup with an open dialog does not block typing in its site's other pages", async () => {
  const app = await sharedApp('https://alpha.test/page?title=Other');
  const frame = await app.window();
  const other = await app.tab('Other');
  await other.run('onkeydown = ({ key }) => { document.title = key; }; 0');
  // Called with another key each time, since the title keeps the last one.
  const hears = async (key: string) => {
    await other.hasKeyboard();
    await other.press(key);
    await other.until(`document.title === '${key}'`);
  };
  await openTab(frame, 'alpha.test/page?title=Opener');
  const opener = await app.tab('Opener');
  // The popup is opened from a click because browsers block those that no user action asked for.
  // It has the same site as `other`, so a dialog that goes on blocking would be felt there.
  await opener.run("onclick = () => open('/page?title=Popup', '', 'width=300'); 0");
  await opener.click('h1');
  const popup = await app.tab('Popup');
  await popup.until("document.title === 'Popup'"); // and not the empty document before it
  await popup.run('setTimeout(alert); 0');
  await frame.until("document.querySelector('.popup-frame .page-dialog')");
  // The dialog is still unanswered at this moment, which is the case to test.
  await frame.click('.tab.active', { button: 'middle' });
  await hears('a');

  await frame.press('Control+n');
  const second = await app.window(1);
  await openTab(second, 'alpha.test/page?title=Asks');
  // The second window asks from the same site again, and is closed with its question open as well.
  await (await app.tab('Asks')).run('setTimeout(alert); 0');
  await second.until("document.querySelector('.page-dialog')");
  await second.press('Control+Shift+w');
  // The first window should have the keyboard again before the key is sent, so the second must be
  // gone.
  await expect.poll(() => app.windows()).toHaveLength(1);
  await hears('b');
});

test('a hidden page that has something to say or ask is marked, and holds no other page until it asks', async () => {
  const app = await sharedApp('https://alpha.test/page?title=Asks');
  const frame = await app.window();
  const page = await app.tab('Asks');
  await openTab(frame, 'beta.test/page?title=Other');
  // Until the other page is visible, the first may still be in front, and its messages would then
  // not come from a hidden page.
  await (await app.tab('Other')).until("document.visibilityState === 'visible'");
  // Messages hold neither the page nor others of its site, which share its process. They stay after a reload.
  await page.run("setTimeout(() => { alert('Pump 1 stopped'); alert('Pump 2 stopped'); location.reload(); }); 0");
  // The reload comes after two alerts in the same script, so reaching it shows that neither of
  // them waited for an answer.
  await page.until("performance.getEntriesByType('navigation')[0].type === 'reload'");
  // Unlike a message, confirm() has to return something, so the page is held from here until the
  // user answers.
  await page.run("setTimeout(() => { document.title = confirm('Start the pumps?'); }); 0");
  await frame.click('[aria-label^="Waiting for your answer"]');
  // The messages come first, in the order in which the page sent them, though it has been reloaded
  // since. The question comes last.
  for (const text of ['Pump 1 stopped', 'Pump 2 stopped', 'Start the pumps?']) {
    await frame.until(`document.querySelector('.page-dialog p')?.textContent === '${text}'`);
    await frame.click('.page-dialog .primary');
  }
  // Pressing the primary button makes confirm() return true, which the page writes into its title.
  await page.until("document.title === 'true'");
  await frame.until("!document.querySelector('.pip.asking')");
});

test('a page held up by a question in another tab of its site says so and leads there', async () => {
  const app = await sharedApp('https://alpha.test/note?title=Asks');
  const frame = await app.window();
  const page = await app.tab('Asks');
  // Both pages are of one site and share a process, so a question in the first also stops the
  // scripts of the second.
  await openTab(frame, 'alpha.test/note?title=Held');
  const held = await app.tab('Held');
  await held.hasKeyboard();
  // Text in a field is what closing the window could lose. It must have arrived before the
  // question, as the page can't take input afterwards.
  await held.type('Draft');
  await held.until("document.activeElement.value === 'Draft'");
  await page.run("setTimeout(() => { document.title = confirm('Start the pumps?'); }); 0");
  await frame.until("document.querySelector('.trouble.waiting')");
  // It can't say what it would lose, so the user is asked before the window closes.
  await frame.click('[aria-label=Close]');
  // Staying must leave everything as it was, with the notice and its button still there for the
  // next step.
  await frame.click('text=Stay');
  await frame.click('text=Show question');
  // The dialog can be in the document while its tab is hidden, so it is checked for being visible.
  await frame.until("document.querySelector('.page-dialog p')?.checkVisibility()");
  await frame.click('.page-dialog .primary');
  await page.until("document.title === 'true'");
  // Back in the held tab, the notice must disappear by itself now that the question is answered.
  await frame.click('.hit[aria-label^="Held"]');
  await frame.until("!document.querySelector('.trouble')");
});

test('a page stuck in a loop or in endless dialogs can be navigated away from', async () => {
  const app = await sharedApp('https://alpha.test/page?title=First');
  const frame = await app.window();
  // The page that gets stuck next. Each round ends on a new page, which the following round
  // blocks: First by dialogs from an interval, Second by dialogs in a loop, Third by a bare loop.
  let title = 'First';
  for (const [next, script] of [
    ['Second', "setInterval(() => alert('Again'), 10)"],
    ['Third', "for (;;) alert('Again')"],
    ['Fourth', 'for (;;);'],
  ] as const) {
    await (await app.tab(title)).run(`void setTimeout(() => { ${script} })`);
    await frame.until(
      "document.querySelector('.page-dialog, .trouble.unresponsive') && document.activeElement.tagName !== 'CONTROLLEDFRAME'",
    );
    // The keyboard must work in the window while the page hangs, as the address is typed there.
    await frame.press('Control+l');
    await frame.until("document.activeElement.matches('.cmdk input')");
    await frame.type(`alpha.test/page?title=${next}\n`);
    const page = await app.tab(next);
    await page.until(`document.title === '${next}'`);
    title = next;
  }
  const last = await app.tab(title);
  await last.run('onkeydown = ({ key }) => { document.title = key; }; 0');
  await last.hasKeyboard();
  await frame.press('a'); // which the window passes on to the page
  await last.until("document.title === 'a'");
  // Going back from Fourth leads to Third, whose loop was started from outside and isn't part of
  // the page, so it loads normally.
  await frame.press('Alt+ArrowLeft');
  await app.tab('Third');
});

test('find in page goes through the page and its frames in reading order and scrolls to each match', async () => {
  const app = await sharedApp('https://alpha.test/frames');
  const frame = await app.window();
  const page = await app.tab('/frames');
  // The frame loads separately, and a search before its text is there would miss a match.
  await page.until("frames.own.document.body?.innerText.includes('Next')");
  // Adds a match before the frame and one after it. The second has 900 lines on either side, so it
  // can't be in sight without scrolling.
  await page.run(
    `document.body.prepend('Next'); document.body.insertAdjacentHTML('beforeend', '<pre>' + 'line\\n'.repeat(900) + 'Next' + '\\nline'.repeat(900) + '</pre>'); 0`,
  );
  await page.press('Control+f');
  await frame.until("document.activeElement.matches('.find-bar input')");
  await frame.type('next');
  // Highlights belong to a document, so the frame's own are looked at first. Otherwise the match
  // is told by its text node: the body's first child is 'before', another is 'after', and no
  // highlight is 'nowhere'. The match must also be within the height of the window, a check that
  // 'nowhere' passes because it has no position.
  const isAt = (place: string) =>
    page.until(`(() => {
      const marked = (one) => [...(one.CSS.highlights.get('quib-find-current') ?? [])][0];
      if (marked(frames.own)) return '${place}' === 'frame';
      const { top } = marked(window)?.getBoundingClientRect() ?? {};
      const place = top === undefined ? 'nowhere' : marked(window).startContainer === document.body.firstChild ? 'before' : 'after';
      return place === '${place}' && !(top < 0 || top > innerHeight);
    })()`);
  // The fourth place is the first again, so the search goes round at the end.
  for (const place of ['before', 'frame', 'after', 'before']) {
    await isAt(place);
    await frame.press('Enter');
  }
  // Makes the searched text "nextx", which is nowhere on the page.
  await frame.press('x');
  await frame.until("document.querySelector('.find-bar').innerText.includes('Nothing found')");
  await frame.press('Escape');
  // Closing the bar must also take the mark off the page.
  await isAt('nowhere');
});

test('find in page scrolls to text in fields, and leaves the text, the selection, and passwords alone', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  await page.run(`document.body.innerHTML = '<input type=password value="a needle"><textarea rows=3></textarea><p><input size=9>';
    const [, area, line] = globalThis.fields = document.querySelectorAll('input, textarea');
    area.value = 'hay\\n'.repeat(99) + 'Needle' + '\\nhay'.repeat(99);
    line.value = 'hay '.repeat(99) + 'needle';
    globalThis.before = [area.selectionStart, line.selectionStart, area.value, line.value].join();
    0`);
  await page.press('Control+f');
  await frame.until("document.activeElement.matches('.find-bar input')");
  await frame.type('needle');
  // Indexes into the fields, where 0 is the password. It is passed over, so the search goes from
  // the text area to the input and round to the text area.
  for (const field of [1, 2, 1]) {
    // The mark must lie inside the field on all four sides. Text scrolled out of the field would
    // have a rectangle beyond its edges.
    await page.until(`(() => {
      const spot = [...(CSS.highlights.get('quib-find-current') ?? [])][0]?.getBoundingClientRect();
      const { left, right, top, bottom } = fields[${field}].getBoundingClientRect();
      return spot && spot.left >= left && spot.right <= right && spot.top >= top && spot.bottom <= bottom;
    })()`);
    await frame.press('Enter');
  }
  // Two matches in all, so the password isn't merely skipped but not marked either.
  expect(await page.run("CSS.highlights.get('quib-find').size")).toBe(2);
  const now = '[fields[1].selectionStart, fields[2].selectionStart, fields[1].value, fields[2].value].join()';
  expect(await page.run(`${now} === before`)).toBe(true);
  await frame.press('Escape');
});

test('after finding a word, screen readers read on from it, and Enter opens a link that was found', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  await page.run(`document.body.innerHTML = '<button>First</button><p>Some hay<p><a href="#found">A needle</a>, more hay';
    document.querySelector('button').focus(); 0`);
  // Waits after Escape until the mark is gone and the page has the focus, because the selection is
  // read and Enter is pressed right afterwards.
  const find = async (word: string) => {
    await page.press('Control+f');
    await frame.until("document.activeElement.matches('.find-bar input')");
    await frame.type(word);
    await page.until(`String([...(CSS.highlights.get('quib-find-current') ?? [])][0]) === '${word}'`);
    await frame.press('Escape');
    await page.until("!CSS.highlights.has('quib-find-current') && document.hasFocus()");
  };
  await find('more');
  // The text from the caret to the end of its node. In ", more hay" a caret at 2 gives "more hay",
  // so it must stand exactly before the found word.
  const caret = 'getSelection().isCollapsed && getSelection().anchorNode?.data.slice(getSelection().anchorOffset)';
  expect(await page.run(caret)).toBe('more hay');
  await find('needle');
  // Works only if the search left the focus on the link around the word. The button had it before.
  await page.press('Enter');
  await page.until("location.hash === '#found'");
});

test('find in page finds what people see, however the page has written it', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  await page.run(`document.body.innerHTML = '<p>The <b>old</b>\\n   harbor<p>Dampf&shy;schiff, 10&nbsp;km<p>Mu\u0308ller<p>Stra\u00dfe 5' +
    '<p>\u05e9\u05b8\u05c1\u05dc\u05d5\u05b9\u05dd<p>\u043c\u043e\u0439<p>5 + 5' +
    '<details><summary>More</summary><p>Folded<p hidden>Secret</details>'; 0`);
  await page.press('Control+f');
  await frame.until("document.activeElement.matches('.find-bar input')");
  // The first of all marks as the page wrote it, or an empty string when nothing is marked.
  const marked = "String([...(CSS.highlights.get('quib-find') ?? [])][0] ?? '')";
  // What is typed, and the text of the page that must be marked for it. Line breaks and no-break
  // spaces count as spaces, soft hyphens and Hebrew points are passed over, and ss finds ß. A
  // closed details element is searched, a hidden paragraph isn't, and "harbor damp" fails because
  // a match may not run from one paragraph into the next.
  const found = {
    'old harbor': 'old\n   harbor',
    dampfschiff: 'Dampf\u00adschiff',
    '10 km': '10\u00a0km',
    'm\u00fcller': 'Mu\u0308ller',
    'strasse 5': 'Stra\u00dfe 5',
    '\u05e9\u05dc\u05d5\u05dd': '\u05e9\u05b8\u05c1\u05dc\u05d5\u05b9\u05dd',
    '5 + 5': '5 + 5',
    folded: 'Folded',
    secret: '',
    '\u043c\u043e\u0438': '', // another word than the page's
    'harbor damp': '',
  };
  for (const [wanted, text] of Object.entries(found)) {
    // Selects the last text so that the new one replaces it. It is inserted in one piece, since
    // many of these characters have no key of their own.
    await frame.run("document.querySelector('.find-bar input').select()");
    await frame.send('Input.insertText', { text: wanted });
    await page.until(`${marked} === ${JSON.stringify(text)}`);
  }
  await frame.press('Escape');
});

test('find in page finds the text of a drawing', async () => {
  const app = await sharedApp('https://alpha.test/icon.svg');
  const frame = await app.window();
  const page = await app.tab('/icon.svg');
  // Only the last text has the word in one run, split by a tspan. The one in defs isn't drawn, and
  // "nee" and "dle" in separate text elements don't belong together.
  await page.run(`document.documentElement.insertAdjacentHTML('beforeend',
    '<defs><text>needle</text></defs><text y="4">nee</text><text y="8">dle</text><text y="12">A <tspan>nee</tspan>dle</text>'); 0`);
  await page.press('Control+f');
  await frame.until("document.activeElement.matches('.find-bar input')");
  await frame.type('needle');
  // The joined names are just 'tspan' when there is one match and it begins there. A second match
  // would add another name.
  await page.until(
    "[...(CSS.highlights.get('quib-find') ?? [])].map(({ startContainer }) => startContainer.parentNode.localName).join() === 'tspan'",
  );
  await frame.press('Escape');
});

test('a page is still scrolled after another site was opened by its address, and the user goes back', async () => {
  const app = await sharedApp('https://alpha.test/long');
  const frame = await app.window();
  const page = await app.tab('/long');
  await page.until("document.readyState === 'complete'");
  await page.run('scrollTo(0, 700)');
  // Comes between scrolling and leaving, so that the new position is the one to go back to.
  await noted(frame, page);
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await fillAddress(frame, 'beta.test/page?title=Away');
  await frame.press('Enter');
  await app.tab('title=Away');
  // The button is disabled until there is something to go back to, and the selector waits for
  // that.
  await frame.click('[aria-label=Back]:not(:disabled)');
  // Waits for the position, as the page can only be scrolled once it is long enough again.
  await (await app.tab('/long')).until('scrollY === 700');
});

test('a PDF shows its file name', async () => {
  // The name has a path in front and a line break inside. Both must be gone from what is shown,
  // which leaves "März.pdf".
  const app = await sharedApp(`https://alpha.test/report?name=${encodeURIComponent('../März\n.pdf')}`);
  const frame = await app.window();
  // The s flag lets the dot match line breaks, as the parts of the address field may be on
  // separate lines.
  await frame.until("/PDF.*März\\.pdf$/s.test(document.querySelector('[data-id=address]').innerText)");
  await frame.until("document.querySelector('.tab.active').innerText.startsWith('März.pdf')");
  await frame.find('[aria-label^=Download]');
});

/**
 * Attaches to a frame that is a target of its own, as those of the PDF viewer are. It takes the
 * first whose address contains the text, so it fits only while one such frame is open.
 */
async function frameAt(app: App, address: string): Promise<Page> {
  const { targetId } = await until(async () => {
    // An empty filter entry matches targets of any type, frames included.
    const { targetInfos } = await app.protocol.send('Target.getTargets', { filter: [{}] });
    return targetInfos.find(({ type, url }: Fields) => type === 'iframe' && url.includes(address));
  }, address);
  return Page.attach(app.protocol, targetId);
}

/**
 * The frame of the browser's own viewer, which is an extension. Its fields are read directly
 * because the page around it can't tell how far the file has loaded or which page is shown.
 */
async function pdfViewer(app: App): Promise<Page> {
  const viewer = await frameAt(app, 'chrome-extension:');
  await viewer.until(`document.querySelector('pdf-viewer')?.loadProgress_ === 100`);
  return viewer;
}

test('text is found in a PDF, which counts as unchanged', async () => {
  // The text is on all three pages, each time followed by the number of the page, so a search with
  // a number leads to one page only.
  const app = await sharedApp(`https://alpha.test/paper.pdf?pages=3&text=${encodeURIComponent('Große Prüfung')}`);
  const frame = await app.window();
  const page = await app.tab('/paper.pdf');
  const viewer = await pdfViewer(app);
  const showsPage = (number: number) => viewer.until(`document.querySelector('pdf-viewer').pageNo_ === ${number}`);
  await page.press('Control+f');
  await frame.until("document.activeElement.matches('.find-bar input')");
  // Capitals and a plain U must still find "Prüfung 2".
  await frame.type('PRUFUNG 2');
  await showsPage(2);
  // Two steps back leave "PRUFUNG", which is on each of the pages. From page 2, Enter leads to 3
  // and round to 1, and Shift+Enter back to 3 and 2.
  await frame.press('Backspace');
  await frame.press('Backspace');
  for (const [key, number] of [
    ['Enter', 3],
    ['Enter', 1],
    ['Shift+Enter', 3],
    ['Shift+Enter', 2],
  ] as const) {
    await frame.press(key);
    await showsPage(number);
  }
  await frame.type('en');
  await frame.until("document.querySelector('.find-bar').innerText.includes('Nothing found')");
  await frame.press('Escape');
  // Reloads without a question, so searching hasn't made the file count as edited.
  await page.press('F5');
  await page.until("performance.getEntriesByType('navigation')[0].type === 'reload'");
});

test('text is found in a PDF that a page shows in a frame, in reading order', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const page = await app.tab('/page');
  await page.run(
    `document.body.innerHTML = '<p>Tuna<iframe src="/paper.pdf?pages=2&text=Tuna" width=600 height=400></iframe><p>Tuna'; 0`,
  );
  const viewer = await pdfViewer(app);
  // A mark in the page is compared with one of its paragraphs. For a match inside the PDF, `place`
  // is null: no paragraph has that index, both sides become null, and the page must have no mark
  // of its own. The number of the PDF page then tells the matches apart.
  const isAt = async (place: number | null, pdfPage: number) => {
    const marked = "[...(CSS.highlights.get('quib-find-current') ?? [])][0]?.startContainer.parentNode";
    await page.until(`(${marked} ?? null) === (document.querySelectorAll('p')[${place}] ?? null)`);
    await viewer.until(`document.querySelector('pdf-viewer').pageNo_ === ${pdfPage}`);
  };
  await page.press('Control+f');
  await frame.until("document.activeElement.matches('.find-bar input')");
  await frame.type('tuna');
  await isAt(0, 1);
  // There are four matches: the paragraph before, two PDF pages, and the paragraph after. On the
  // last one the PDF stays at page 2, and the way back enters it from its end.
  for (const [key, place, pdfPage] of [
    ['Enter', null, 1],
    ['Enter', null, 2],
    ['Enter', 1, 2],
    ['Shift+Enter', null, 2],
    ['Shift+Enter', null, 1],
  ] as const) {
    await frame.press(key);
    await isAt(place, pdfPage);
  }
  // "tuna 2" is only on the second page of the PDF, so the match must not move.
  await frame.type(' 2');
  await isAt(null, 2);
  await frame.type('x');
  await frame.until("document.querySelector('.find-bar').innerText.includes('Nothing found')");
  await frame.press('Escape');
});

test('a PDF is enlarged with the pages', async () => {
  const app = await sharedApp('https://alpha.test/paper.pdf');
  const page = await app.tab('/paper.pdf');
  const viewer = await pdfViewer(app);
  const size = "document.querySelector('pdf-viewer').viewport?.getZoom()";
  const before = await viewer.run<number>(size);
  await page.press('Control+=');
  // Five percent keeps rounding from counting as a change. From a zoom of 1, it must go above 1.05
  // and afterwards come back below it.
  await viewer.until(`${size} > ${before * 1.05}`);
  await page.press('Control+0');
  await viewer.until(`${size} < ${before * 1.05}`);
});

test('links in a PDF open like those of a page, in the background with Ctrl or the middle button', async () => {
  const app = await sharedApp('https://alpha.test/paper.pdf');
  const frame = await app.window();
  const page = await app.tab('/paper.pdf');
  const viewer = await pdfViewer(app);
  // A PDF has no elements to select, so places are given as shares of the page's size. At 16% of
  // the height, 0.52 of the width is a web link and 0.73 a mail link.
  const click = async (width: number, options?: Parameters<Page['click']>[1]) =>
    page.click(await page.run<Point>(`({ x: innerWidth * ${width}, y: innerHeight * 0.16 })`), options);
  // Counts linked pages in tabs that aren't active, so a tab that came to the front wouldn't be
  // found.
  const opened =
    "[...document.querySelectorAll('.tab:not(.active)')].filter((tab) => tab.innerText.includes('Linked')).length";
  await until(async () => {
    await click(0.52, { modifiers: 2 }); // in vain until the file is in sight
    return frame.until(opened, 2000).catch(() => false);
  }, 'a tab for the link');
  // The repeated click may have opened more than one tab, so the next one is measured against this
  // count and not against 1.
  const count = await frame.run<number>(opened);
  await click(0.52, { button: 'middle' });
  await frame.until(`${opened} > ${count}`);
  await click(0.73);
  await frame.until("document.querySelector('.page-dialog')?.innerText.includes('Write to ada@alpha.test')");
  await answer(frame, 'Cancel');
  // Compared after the menu was used: neither the right click nor copying may open the link.
  const tabs = await app.tabs();
  await click(0.52, { button: 'right' });
  await frame.click('text=Copy Link Address');
  await frame.until("navigator.clipboard.readText().then((text) => text === 'https://beta.test/page?title=Linked')");
  expect(await app.tabs()).toEqual(tabs);
  await page.click(await page.run<Point>('({ x: innerWidth * 0.6, y: innerHeight * 0.4 })'));
  await page.type('Ada');
  // There is now text in the form. A link that opens in the background leaves the file where it
  // is, so this must neither ask nor lose the text.
  await click(0.52, { modifiers: 2 });
  // Asks the viewer for the file as it would be saved. Latin-1 turns each byte into one character,
  // so the bytes can be searched for the text, which a PDF writes in parentheses.
  await viewer.until(`document.querySelector('pdf-viewer').currentController.save('EDITED').then(({ dataToSave }) =>
    new TextDecoder('latin1').decode(dataToSave).includes('(Ada)'))`);
  // A plain click replaces the file in its own tab, and the text would go with it, so the user is
  // asked first.
  await click(0.52);
  await frame.until("document.body.innerText.includes('Leave this page?')");
  await frame.click('text=Leave');
  await page.until("location.href === 'https://beta.test/page?title=Linked'");
});

test('text typed into a PDF goes to the field that was clicked last, also after a click outside the page', async () => {
  const app = await sharedApp('https://alpha.test/paper.pdf');
  const frame = await app.window();
  const page = await app.tab('/paper.pdf');
  const viewer = await pdfViewer(app);
  const click = async (height: number) =>
    page.click(await page.run<Point>(`({ x: innerWidth * 0.6, y: innerHeight * ${height} })`));
  // The viewer itself reports whether a text field in the file has the focus. The page can't see
  // that.
  const inField = "document.querySelector('pdf-viewer').formFieldFocus_ === 'text'";
  await until(async () => {
    await click(0.4); // in vain until the file is in sight
    return viewer.until(inField, 1000).catch(() => false);
  }, 'the first field');
  await page.type('Ada');
  // Takes the keyboard from the file and waits until both sides agree. Typing earlier could still
  // reach the field directly, and the test would show nothing.
  const clickOutside = async () => {
    await frame.click({ x: 150, y: 650 });
    await viewer.until(`!(${inField})`);
    await frame.hasKeyboard();
  };
  await clickOutside();
  await click(0.75);
  await viewer.until(inField);
  await page.type('Os');
  const file = await frameAt(app, '/paper.pdf');
  // The viewer doesn't tell when a key has been handled, so the file's frame notes the last one
  // released.
  await file.run("addEventListener('keyup', ({ key }) => (globalThis.last = key), true); 0");
  await clickOutside();
  // Typed into the window, these letters must complete the "Os" in the second field, which was
  // clicked last.
  await frame.type('lo');
  // Waits for the final letter before the focus moves on, or it could end up in the popover.
  await file.until("globalThis.last === 'o'");
  await frame.click('[aria-label="Add to a tab group"]');
  await frame.until("document.querySelector('.popover')?.checkVisibility()");
  await viewer.until(`!(${inField})`);
  // Works out where the first field is in the window. For a frame at 200, 100 that is 1000 wide
  // and 600 high, the point is 800, 340.
  const firstField = await frame.run<Point>(`(() => {
    const { x, y, width, height } = document.querySelector('.guest-frame > controlledframe').getBoundingClientRect();
    return { x: x + width * 0.6, y: y + height * 0.4 };
  })()`);
  await frame.click(firstField); // closes the popover, too
  await page.hasKeyboard();
  await viewer.until(inField);
  // The click may put the caret on either side of the text, so the check below accepts "!Ada" as
  // well as "Ada!".
  await page.type('!');
  await page.press('Tab'); // only now does the field report its text
  await viewer.until(`document.querySelector('pdf-viewer').currentController.save('EDITED').then(({ dataToSave }) =>
    /\\((!Ada|Ada!)\\).*\\(Oslo\\)/s.test(new TextDecoder('latin1').decode(dataToSave)))`);
});

test('what the user writes into a PDF is in the downloaded file, and is not lost without a question', async () => {
  const app = await sharedApp('https://alpha.test/paper.pdf');
  const frame = await app.window();
  const page = await app.tab('/paper.pdf');
  const write = async () => {
    await page.click(await page.run<{ x: number; y: number }>('({ x: innerWidth * 0.6, y: innerHeight * 0.4 })'));
    await page.type('Ada');
  };
  const files = () => readdirSync(app.downloads).filter((name) => name.endsWith('.pdf'));
  // Without the closing parenthesis, since repeated tries can add to the text: "(AdaAda)" counts,
  // too.
  const isThere = () => files().some((name) => readFileSync(join(app.downloads, name), 'latin1').includes('(Ada'));
  await until(async () => {
    await write(); // in vain until the file is in sight, like the shortcut on a busy machine
    await page.press('Control+s');
    // Gives one try five seconds and then writes and saves again, as a click or shortcut that came
    // too early has no effect.
    return until(isThere, 'the text', 5000).catch(() => false);
  }, 'the file with the text');
  const writeMore = async () => {
    await write();
    await page.press('Tab'); // only now does the field report its text
  };
  // Counts the files before the shortcut, because earlier downloads stay in the folder and would
  // otherwise be taken for the new one.
  const save = async () => {
    const count = files().length;
    await page.press('Control+s');
    await until(() => files().length > count, 'another file');
  };
  // The file has been saved, so new text is needed before closing has something to ask about.
  await writeMore();
  await page.press('Control+w'); // "Undo" brings the tab back, but after a while without that text
  await frame.click('text=Stay');
  await page.hasKeyboard();
  await new Promise((resolve) => setTimeout(resolve, 5100)); // the last click no longer counts, but the user asks for the file
  await save();
  await writeMore();
  // Cancel must keep the text. Once it is saved, the same key reloads without a question.
  await page.press('F5');
  await frame.until("document.body.innerText.includes('Reload this page?')");
  await frame.click('text=Cancel');
  await save();
  await page.press('F5');
  await page.until("performance.getEntriesByType('navigation')[0].type === 'reload'");
});

test('a PDF is shown at the same place after its tab slept, and after a reload', async () => {
  const app = await sharedApp('https://alpha.test/paper.pdf?pages=40');
  const frame = await app.window();
  /** The frame in which the viewer shows the file. */
  const file = async () => {
    // Attaches anew on each call, as the frame is replaced when the tab wakes or reloads. The
    // height shows that the pages are laid out, without which scrolling to 5000 would stop short.
    const shown = await frameAt(app, '/paper.pdf');
    await shown.until('document.documentElement.scrollHeight > 20_000');
    return shown;
  };
  const scroll = async (shown: Page) => {
    const page = await app.tab('/paper.pdf');
    // quibFilePlace() is called in the isolated world named HOST_WORLD and not among the page's
    // own scripts. In Chromium, the id of a page's target is also that of its main frame, so it
    // serves as frameId.
    const world = { frameId: page.targetId, worldName: HOST_WORLD };
    const { executionContextId: contextId } = await page.send('Page.createIsolatedWorld', world);
    const expression = 'quibFilePlace() > 0';
    // Scrolls again in each round until the page reports a place, since one early scroll would be
    // undone.
    await until(async () => {
      await shown.run('scrollTo(0, 5000)'); // the viewer goes to the first page by itself once it has loaded the file
      return (await page.send('Runtime.evaluate', { contextId, expression })).result.value;
    }, 'the place');
    await noted(frame, page);
  };
  const shown = await file();
  const viewer = await pdfViewer(app);
  // The input sits two shadow roots below the viewer's own, and querySelector doesn't look into
  // them, so each is entered in turn.
  const number = `['viewer-toolbar', 'viewer-page-selector'].reduce(
    (inside, name) => inside.querySelector(name).shadowRoot, document.querySelector('pdf-viewer').shadowRoot).querySelector('input')`;
  const page = await app.tab('/paper.pdf');
  // Measured in the viewer but clicked through the page. This works because the viewer fills it,
  // so both count from the same corner.
  await page.click(
    await viewer.run<Point>(`(({ x, y }) => ({ x: x + 5, y: y + 5 }))(${number}.getBoundingClientRect())`),
  );
  await viewer.run(`${number}.select()`);
  await page.type('3\n'); // is nothing that the user would miss
  await shown.until('scrollY > 0');
  await scroll(shown);
  // Another tab has to be in front before the file's tab can be put to sleep.
  await openTab(frame, 'alpha.test/page?title=Other');
  await app.tab('title=Other');
  await frame.press('Control+Shift+H');
  // A sleeping tab has no page, so its address disappears from the list.
  await until(async () => !(await app.tabs()).some((url) => url.includes('/paper.pdf')), 'sleep');
  await frame.click('.tab:not(.active)');
  const woken = await file();
  await woken.until('scrollY === 5000');
  await scroll(woken);
  await frame.press('F5');
  // The old frame is at 5000 already. If file() found it again, the last check would pass without
  // any reload.
  await until(async () => (await woken.run('scrollY').catch(() => 'gone')) === 'gone', 'the end of the old viewer');
  await (await file()).until('scrollY === 5000');
});

test('a sound file goes on where it was after a reload', async () => {
  const app = await sharedApp('https://alpha.test/sound.wav?seconds=300');
  const frame = await app.window();
  const page = await app.tab('/sound.wav');
  // The sound may be playing, so any position from 200 on is right.
  const isLater = "document.querySelector('video')?.currentTime >= 200";
  await page.until("document.querySelector('video')?.readyState === 4");
  await page.run("document.querySelector('video').currentTime = 200");
  // currentTime shows the new position at once, while the jump itself is still going on.
  await page.until(`${isLater} && !document.querySelector('video').seeking`);
  await noted(frame, page);
  await page.press('F5');
  // Both in one condition, as the page before the reload is past 200 as well.
  await page.until(`performance.getEntriesByType('navigation')[0].type === 'reload' && ${isLater}`);
});

test('a talk in a page goes on where it was after its tab slept and after a step back, but not after a reload', async () => {
  const app = await sharedApp('https://alpha.test/talks');
  const frame = await app.window();
  // The second player of the page, so a position given to the first one by mistake is noticed.
  const talk = "document.querySelectorAll('audio')[1]";
  const isLater = `${talk}?.currentTime >= 200`;
  const page = await app.tab('/talks');
  await page.until(`${talk}?.readyState === 4`);
  await page.run(`${talk}.currentTime = 200`);
  await page.until(`${isLater} && !${talk}.seeking`);
  await noted(frame, page);
  await openTab(frame, 'alpha.test/page?title=Other');
  await app.tab('title=Other');
  await frame.press('Control+Shift+H');
  await until(async () => !(await app.tabs()).some((url) => url.includes('/talks')), 'sleep');
  await frame.click('.tab:not(.active)');
  // The tab has a new page after waking, so the old object can't be used any more.
  const woken = await app.tab('/talks');
  await woken.until(isLater);
  await noted(frame, woken);
  // Leaves the page within its tab, so going back is a step in the history and not a new visit.
  await woken.run("location.href = '/page?title=Next'");
  await woken.until("document.title === 'Next'");
  await frame.press('Alt+ArrowLeft');
  await woken.until(isLater);
  await woken.press('F5');
  // Waits until the player is ready again. A position read earlier would be 0 in any case, and the
  // check below would mean nothing.
  await woken.until(`performance.getEntriesByType('navigation')[0].type === 'reload' && ${talk}?.readyState === 4`);
  expect(await woken.run(isLater)).toBe(false);
});

test('a keyboard shortcut opens the developer tools, unless the page uses the key itself', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const page = await app.tab('/page');
  const tools = 'devtools://devtools/bundled/devtools_app.html';
  // Addresses are cut at the question mark, because the tools add parameters to theirs.
  const targets = async () =>
    (await app.protocol.send('Target.getTargets')).targetInfos.map(({ url }: { url: string }) => url.split('?')[0]);
  await page.click('h1');
  // The page takes F12 for itself and claims Alt+D through an access key.
  await page.run(`document.body.innerHTML = '<input accesskey="d">';
    onkeydown = (event) => { if (event.key === 'F12') event.preventDefault(); }; 0`);
  await page.click('input');
  await page.press('F12');
  await page.press('Alt+d'); // elsewhere, it opens the address field
  await page.type('Oslo');
  // The text arrived after both shortcuts, so neither took the keyboard away. It also gives the
  // tools time to show up if F12 had opened them.
  await page.until("document.querySelector('input').value === 'Oslo'");
  expect(await targets()).not.toContain(tools);
  // Without its handler the page no longer claims F12, so the same key must now open the tools.
  await page.run('onkeydown = null');
  await page.press('F12');
  await expect.poll(targets, { timeout: 20_000 }).toContain(tools);
});

test('cross-site frames have their cookies, so embedded sign-ins work', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const page = await app.tab('/page');
  await page.run(
    "addEventListener('message', ({ data }) => { document.title = data; }); document.body.insertAdjacentHTML('beforeend', '<iframe src=\"https://beta.test/in-frame\"></iframe>'); 0",
  );
  // The embedded frame is of another site and reports the cookies it sees. The title stays as it
  // was if it can't read its own.
  await page.until("document.title === 'seen=1'");
});
