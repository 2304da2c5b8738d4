/*
 * Checks that what is written in the notes, tasks, calendar and drawings pages is kept by the
 * service and survives trouble on the way. The service can be told to fail for a path and later to
 * behave again, which produces unsaved text and conflicting versions. A second copy of a page in
 * an iframe plays the other device; it has the same origin, so one script can reach into both. The
 * last test puts data into the browser's storage by hand and expects the pages to move it to the
 * service.
 */
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import type { Page } from './harness/page.ts';
import { shareApp } from './harness/shared.ts';

const sharedApp = shareApp();
/**
 * Text that the service does not have yet lies under keys that begin with "unsaved". With an empty
 * storage this is true as well.
 */
const SAVED = "Object.keys(localStorage).every((key) => !key.startsWith('unsaved'))";
const shows = (words: string) => `document.getElementById('text')?.value === '${words}'`;

const write = async (notes: Page, words: string) => {
  await notes.click('text=+ New note');
  await notes.hasKeyboard();
  await notes.type(words);
  await notes.until(shows(words));
};
/** Asks nothing, since no text is lost. */
const reload = async (notes: Page, words: string) => {
  // The mark disappears with the old document. Without it, the wait could succeed before the
  // reload, since the old page shows the same words.
  await notes.run('globalThis.isOld = true');
  await notes.press('Control+r');
  await notes.until(`!globalThis.isOld && ${shows(words)}`);
};

test('a note that was just begun survives a crash, and one written while the service is down survives a reload', async () => {
  await using app = await startApp({ args: ['--url=https://notes.quibnet.test/'] });
  let notes = await app.tab('notes.quibnet.test');
  await write(notes, 'Flight QX 417 to Oslo');
  await notes.until(SAVED);
  app.killAll();
  await app.stop();
  await app.start();
  notes = await app.tab('notes.quibnet.test');
  await notes.until(shows('Flight QX 417 to Oslo'));

  app.service.behave('/items', { status: 503 });
  await write(notes, 'Bring the tickets');
  await notes.until("document.querySelector('[role=status]').innerText.startsWith('Not saved yet.')");
  await reload(notes, 'Bring the tickets');
  // Without a second argument, the path answers normally again. The page then has to send the
  // waiting text without being asked.
  app.service.behave('/items');
  await notes.until(`${SAVED} && document.querySelector('[role=status]').innerText === ''`);
  await write(notes, 'Call the hotel');
  await notes.until(SAVED);
  await reload(notes, 'Call the hotel');
  await notes.click('#text');
  await notes.press('End');
  await notes.type('s');
  await notes.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to start watching the text
  // The last letter was typed into a note that had already been saved, so what comes back has to
  // be "hotels" and not the earlier "hotel".
  notes.crash();
  await (await app.window()).click('.trouble.crashed button');
  notes = await app.tab('notes.quibnet.test');
  await notes.until(shows('Call the hotels'));
  await notes.click('#text');
  await notes.run('new Promise((resolve) => setTimeout(resolve, 2000))'); // as long as the browser may take to give back the text
  await reload(notes, 'Call the hotels');

  // Signing out must also take the text out of the document, not just hide it. The word "hotel" is
  // in both versions of the last note.
  app.service.signOutAll();
  await notes.until("document.body.innerText.includes('Sign in to see what you keep here.')");
  expect(await notes.run('document.documentElement.innerHTML')).not.toContain('hotel');
});

const openTwice = async () => {
  const app = await sharedApp('https://notes.quibnet.test/');
  const notes = await app.tab('notes.quibnet.test');
  await notes.run(`new Promise((resolve) => {
    document.body.append(Object.assign(document.createElement('iframe'), { src: location.href, onload: resolve }));
  })`);
  return { app, notes };
};

test('someone who is writing in a note can continue there if it changes or is deleted elsewhere', async () => {
  const { notes } = await openTwice();
  // Setting a value by script fires no event, so oninput is called by hand. The change arrives
  // from the other copy while the cursor is at 3, and it has to stay there.
  await notes.run("text.setSelectionRange(3, 3); frames[0].text.value += ' More'; frames[0].text.oninput()");
  await notes.until("text.value.endsWith(' More')");
  expect(await notes.run('text.selectionStart')).toBe(3);
  await notes.run("text.value = 'Half a sen'; text.oninput()");
  await notes.until(`${SAVED} && frames[0].text.value === 'Half a sen'`);
  // The question is answered in advance, as a real dialog would block the page. The note then has
  // to be listed again, because the other copy is still being written in.
  await notes.run("frames[0].confirm = () => true; frames[0].document.getElementById('remove').click()");
  await notes.until("frames[0].text.value !== 'Half a sen'");
  await notes.until("frames[0].list.innerText.includes('Half a sen')");
  expect(await notes.run('text.value')).toBe('Half a sen');
});

test('two versions of a note that did not know of each other are both kept', async () => {
  const { app, notes } = await openTwice();
  // While saving fails, neither copy can learn of the other's edit. Once it works again, both
  // titles have to appear in both lists, and each field keeps its own text.
  app.service.behave('/items', { status: 503 });
  await notes.run("text.value = 'Milk'; text.oninput()");
  await notes.run("frames[0].text.value = 'Bread'; frames[0].text.oninput()");
  app.service.behave('/items');
  for (const page of ['window', 'frames[0]'])
    await notes.until(`['Milk', 'Bread'].every((title) => ${page}.list.innerText.includes(title))`);
  expect(await notes.run('[text.value, frames[0].text.value]')).toEqual(['Milk', 'Bread']);
});

test('an event saved on another device stays when the same day is being edited', async () => {
  const app = await sharedApp('https://calendar.quibnet.test/');
  const calendar = await app.tab('calendar.quibnet.test');
  await calendar.run(`new Promise((resolve) => {
    document.body.append(Object.assign(document.createElement('iframe'), { src: location.href, onload: resolve }));
  })`);
  const open = (page: string) => calendar.run(`${page}.document.querySelector('.today').click()`);
  const save = (page: string, words: string) =>
    calendar.run(`${page}.what.value = '${words}'; ${page}.document.querySelector('#entry .main').click()`);
  // Both copies open the day before either saves, so the second one to save started from a day
  // without "Kane".
  await open('window');
  await open('frames[0]');
  await save('frames[0]', 'Kane');
  await calendar.until("document.querySelector('.today').innerText.includes('Kane')");
  await save('window', 'Fair');
  await calendar.until("document.querySelector('.today').innerText.includes('Kane, Fair')");
});

/**
 * The Swedish format is year-month-day with leading zeros. Removing them turns a month and day of
 * -03-05 into -3-5, while -10 stays as it is.
 */
const today = new Date().toLocaleDateString('sv').replaceAll('-0', '-');
// Each row has the page, the key and value in the browser's storage, and an expression that is
// true once the data is shown. The drawn line runs from 5,5 to 90,90 and so passes 40,40, where
// the red channel is read; canvas pixels are scaled by the device pixel ratio.
test.each([
  ['notes', 'notes', '[{"id":"2","text":"New"},{"id":"1","text":"Old"}]', "list.innerText.startsWith('New\\nOld')"],
  [
    'tasks',
    'tasks',
    '[{"id":"1","what":"Pack","done":true}]',
    "list.innerText === 'Pack' && !!list.querySelector(':checked')",
  ],
  ['calendar', 'entries', `{"${today}":"Oslo"}`, "document.querySelector('.today').innerText.includes('Oslo')"],
  [
    'drawings',
    'lines',
    '[{"colour":"#ff0000","width":9,"points":[[5,5],[90,90]]}]',
    "sheet.getContext('2d').getImageData(40 * devicePixelRatio, 40 * devicePixelRatio, 1, 1).data[0] === 255",
  ],
])('what earlier versions of %s kept in the browser moves to the service', async (name, key, value, isThere) => {
  const address = `https://${name}.quibnet.test/`;
  const app = await sharedApp(address);
  const page = await app.tab(address);
  // The first round moves the old data and requires its key to be gone. The second empties the
  // browser's storage, so what is shown afterwards can only come from the service.
  for (const step of [`localStorage.setItem('${key}', '${value}')`, 'localStorage.clear()']) {
    await page.run(`${step}; globalThis.isOld = true; location.reload()`);
    await page.until(`!globalThis.isOld && !localStorage.${key} && ${isThere}`);
  }
});
