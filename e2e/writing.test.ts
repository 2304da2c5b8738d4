import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { App } from './harness/app.ts';
import { noKeyring, startWithKeyring } from './harness/keyring.ts';
import { openTab, type Page, until } from './harness/page.ts';
import { shareApp } from './harness/shared.ts';

const sharedApp = shareApp();
const LETTER = 'https://alpha.test/letter';
const SECRETS = ['password', 'card', 'code', 'off'];

const read = `({
  to: to.value, subject: subject.value, size: size.value, copy: copy.checked, note: note.value, text: text.innerHTML,
  frame: frame.contentDocument.body.innerText, secrets: ['${SECRETS.join("','")}'].map((id) => document.getElementById(id).value).join(''),
})`;
const WRITTEN = {
  to: 'ada',
  subject: 'Lamps',
  size: 'large',
  copy: true,
  note: 'one\n\ntwo',
  text: 'Dear Ada,<div><br></div><div>how are you?</div>',
  frame: 'More',
  secrets: '',
};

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
  await page.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // the browser checks every second
}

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
      await page.run('void setTimeout(() => { for (;;); })');
      await frame.click('.trouble.unresponsive button');
    },
  ],
  ['the engine crashes', (app) => app.killEngine()],
  [
    'its tab is closed and reopened later',
    async (_app, frame) => {
      await frame.press('Control+w');
      await frame.click('.toast [aria-label="Dismiss"]');
      await frame.until("!document.querySelector('.toast')");
      await frame.press('Control+Shift+T');
    },
  ],
];

test.each(ENDS)(
  'form data is restored after %s, except for secrets',
  async (_end, end) => {
    const app = await sharedApp(LETTER);
    const page = await app.tab('/letter');
    await write(page);
    await page.run('window.isOld = true');
    await end(app, await app.window(), page);
    await expect
      .poll(async () => (await app.tab('/letter')).run(`!window.isOld && ${read}`), { timeout: 60_000 })
      .toEqual(WRITTEN);
    const again = await app.tab('/letter');
    expect(await again.run('heard.textContent')).toBe('copy,note,size,subject,text,to');
    await again.until("document.activeElement.id === 'text'"); // where typing was resumed
    const hold = () => again.run<void>('new Promise((resolve) => setTimeout(resolve, 600))');
    await again.drag('#to', '#to', { during: hold }); // a finger is slow, and its field keeps the focus
    expect(await again.run('document.activeElement.id')).toBe('to');
    await (await app.window()).press('F5'); // it counts as typed, so closing the page asks first
    await (await app.window()).until(
      "document.querySelector('.page-dialog')?.innerText.startsWith('Reload this page?')",
    );
  },
  180_000,
);

test('rich text is restored on return, asked about before it is lost, and not restored once discarded', async () => {
  const app = await sharedApp(LETTER);
  const frame = await app.window();
  const page = await app.tab('/letter');
  await page.click('#text');
  await page.type('Dear Ada, ');
  await page.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to start watching the text
  await page.type('how are you?');
  await page.run("location.href = '/page?title=Elsewhere'");
  await app.tab('Elsewhere');
  await frame.press('Alt+ArrowLeft');
  await page.until("location.pathname === '/letter' && text.innerText === 'Dear Ada, how are you?'");
  await page.run("fetch('/status?code=200', { method: 'POST' }).then(() => 0)"); // a preview, as it were: the form has not been submitted
  await frame.press('F5');
  await frame.until("document.querySelector('.page-dialog')?.innerText.startsWith('Reload this page?')");
  await frame.click('text=Reload');
  await page.until("text.innerText === '' && document.readyState === 'complete'");
  page.crash();
  await frame.click('.trouble.crashed button');
  const again = await app.tab('/letter');
  await again.run('new Promise((resolve) => setTimeout(resolve, 1000))');
  expect(await again.run('text.innerText')).toBe('');
});

test('a letter with a large photo asks before the photo is lost, and its text is restored on return', async () => {
  const app = await sharedApp(LETTER);
  const frame = await app.window();
  const page = await app.tab('/letter');
  await page.run("text.insertAdjacentHTML('afterend', '<a id=away href=/page?title=Elsewhere>Away</a>')");
  await page.click('#text');
  await page.type('The bath:');
  await page.run(
    "text.insertAdjacentHTML('beforeend', `<img width=9 src='data:image/png;base64,${'aB3/'.repeat(3e6)}'>`)",
  );
  await page.press('End');
  await page.type(' and');
  await page.click('#away');
  await frame.until("document.querySelector('.page-dialog')?.innerText.startsWith('Leave this page?')");
  await frame.click('text=Leave');
  await app.tab('Elsewhere');
  await frame.press('Alt+ArrowLeft');
  await page.until("location.pathname === '/letter' && /^The bath:\\sand$/.test(text.innerText)");
});

test('a letter that was sent without a network is there again, also for who went back to it before the network was', async () => {
  const app = await sharedApp(LETTER);
  const frame = await app.window();
  const page = await app.tab('/letter');
  await page.click('#note');
  await page.type('Dear Ada');
  await page.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to start watching the text
  const fails = (path: string) => frame.until(`document.querySelector('.trouble')?.innerText.includes('${path}')`);
  app.sites.away = true;
  try {
    await page.click('text=Send');
    await fails('/echo');
    await frame.press('Alt+ArrowLeft');
    await fails('/letter');
  } finally {
    app.sites.away = false;
  }
  await frame.click('text=Reload');
  await (await app.tab('/letter')).until("note.value === 'Dear Ada'");
});

test.each([
  ['there again if the site asked for a login instead of taking it', '', false, 'Dear Ada'],
  ['there again if the site asked for a login at the same address', '?here', false, 'Dear Ada'],
  ['there again if the login names no field for the user', '?unmarked', false, 'Dear Ada'],
  ['there again if the site refused it to a script', '?script', false, 'Dear Ada'],
  ['there again if the session ended while it was written', '?idle', false, 'Dear Ada'],
  [
    'there again if the session ended while it was written, with the login at the same address',
    '?idle&here',
    false,
    'Dear Ada',
  ],
  ['not shown to who signs in next if the site took it', '', true, 'Dear'],
  ['not shown to who signs in next if the user signed out', '', null, 'Dear'],
  ['not shown to someone else who signs in next', '', false, 'Dear', 'ben'],
  ['not shown to someone else who signs in next without TLS', '', false, 'Dear', 'ben', 'http'],
])('a sent letter is %s', async (_what, more, isTaken, left, next = 'ada', protocol = 'https') => {
  const address = `${protocol}://alpha.test/members/letter${more}`;
  const app = await sharedApp(`${protocol}://alpha.test/members/in`);
  const page = await app.tab('/members');
  const signIn = async (name: string) => {
    await page.until("document.title === 'Members only'");
    await page.click('#name');
    await page.type(name);
    if (more === '?unmarked') await page.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to look at the field
    await page.press('Enter');
    await page.until(`document.title === 'Hello ${name}'`);
    await page.run(`location.href = '${address}'`);
    await page.until("document.title === 'A letter' && document.readyState === 'complete'");
  };
  await signIn('ada');
  await page.click('#text');
  await page.press('End');
  await page.type(' Ada');
  await page.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to start watching the text
  if (isTaken === false) await page.run("fetch('/members/out').then(() => 0)");
  if (isTaken !== null && !more.includes('idle')) await page.click('#send');
  if (isTaken) await page.until("text.innerText === 'Dear'");
  if (isTaken !== false) await page.click('#out');
  await page.until("document.title === 'Members only'");
  await page.run('new Promise((resolve) => setTimeout(resolve, 1000))'); // nobody signs in faster
  await signIn(next);
  if (left === 'Dear') await page.run('new Promise((resolve) => setTimeout(resolve, 1000))');
  await page.until(`text.innerText === '${left}'`);
});

test('text is restored after a crash even if its user has changed a customer’s address and signed in elsewhere on the site', async () => {
  const app = await sharedApp('https://alpha.test/members/in');
  const frame = await app.window();
  const signIn = async (page: Page, name: string) => {
    await page.click('#name');
    await page.type(name);
    await page.press('Enter');
    await page.until(`document.title === 'Hello ${name}'`);
  };
  const letter = await app.tab('alpha.test/members/in');
  await signIn(letter, 'ada');
  await letter.run("location.href = '/letter'");
  await letter.until("location.pathname === '/letter' && document.readyState === 'complete'");
  await letter.click('#note');
  await letter.type('Dear Ben');
  await letter.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to start watching the text

  await openTab(frame, 'alpha.test/page?customer');
  const customer = await app.tab('/page?customer');
  await customer.run(
    `document.body.innerHTML = '<form action="/page"><input name="street"><input name="email" type="email"><button>Save</button></form>'; 0`,
  );
  await customer.click('[name=email]');
  await customer.type('eve@alpha.test');
  await customer.press('Enter');
  await customer.until("location.search.includes('email=eve')");
  await openTab(frame, 'forum.alpha.test/members/in');
  await signIn(await app.tab('forum.alpha.test/members/in'), 'admin');

  await app.killEngine();
  await (await app.window()).click('text=alpha.test/letter');
  await (await app.tab('/letter')).until("note.value === 'Dear Ben'");
});

test.each([
  ['others have edited it since', 'Dear Ben, how are you?'],
  ['the document contains only its visible lines', 'Dear Bob,<div style="height: 9000px"></div>'],
])('text saved by the page is not overwritten after a crash if %s', async (_why, saved) => {
  const app = await sharedApp('https://alpha.test/shared-text');
  const page = await app.tab('/shared-text');
  await page.click('#text');
  await page.press('End');
  await page.type(' how are you?');
  await page.click('#article');
  await page.type(' It is big.');
  await page.run('ear.focus()');
  await page.type('L');
  await page.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to start watching the text
  await page.run(`Object.assign(localStorage, { text: ${JSON.stringify(saved)}, article: 'Oslo is a city.' })`);
  page.crash();
  await (await app.window()).click('.trouble.crashed button');
  const again = await app.tab('/shared-text');
  await again.run('localStorage.clear(), new Promise((resolve) => setTimeout(resolve, 2000))');
  expect(await again.run('[text.innerHTML, article.value, heading.textContent]')).toEqual([
    saved,
    'Oslo is a city.',
    '',
  ]);
});

test('a letter typed while another text is restored stays where the user is', async () => {
  const app = await sharedApp('https://alpha.test/shared-text');
  const page = await app.tab('/shared-text');
  await page.click('#text');
  await page.press('End');
  await page.type(' how are you?');
  await page.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to start watching the text
  await page.run("localStorage.text = 'Loading'; 0");
  page.crash();
  await (await app.window()).click('.trouble.crashed button');
  const again = await app.tab('/shared-text');
  await again.click('#article');
  await again.run(
    "text.innerHTML = 'Dear Bob,'; new Promise((resolve) => text.addEventListener('focus', () => resolve(), { once: true }))",
  );
  await again.press('L');
  await again.until("text.innerText === 'Dear Bob, how are you?' && article.value.includes('L')");
  await again.run('localStorage.clear()');
});

test('text outside a form that was sent is there again for who goes back, and after a crash', async () => {
  const app = await sharedApp(LETTER);
  const frame = await app.window();
  const page = await app.tab('/letter');
  await page.run('document.body.append(text); 0');
  await page.click('#to');
  await page.type('ada');
  await page.click('#text');
  await page.type('Dear Ada');
  await page.click('text=Send');
  const answer = await app.tab('/echo');
  await answer.until("document.readyState === 'complete'");
  await answer.run('new Promise((resolve) => setTimeout(resolve, 4500))'); // the browser gives the answer three seconds to show a login
  await frame.press('Alt+ArrowLeft');
  const again = await app.tab('/letter');
  await again.until("text.innerText === 'Dear Ada'");
  again.crash();
  await frame.click('.trouble.crashed button');
  await (await app.tab('/letter')).until("text.innerText === 'Dear Ada'");
});

test('text is restored with the pictures that the page has saved, and typing goes on before them', async () => {
  const text = 'Dear Ada<figure contenteditable="false"><img></figure>';
  const app = await sharedApp(`https://alpha.test/editor?code=500&text=${encodeURIComponent(text)}`);
  const page = await app.tab('/editor');
  await page.click('h1');
  await page.run('text.focus(), getSelection().collapse(text.firstChild, 8)');
  await page.type(', hello');
  await page.run('new Promise((resolve) => setTimeout(resolve, 3500))'); // the browser checks every second
  page.crash();
  await (await app.window()).click('.trouble.crashed button');
  const again = await app.tab('/editor');
  await again.until("text.firstChild.data === 'Dear Ada, hello' && document.activeElement === text");
  await again.hasKeyboard();
  await again.type(' again');
  await again.until("text.firstChild.data === 'Dear Ada, hello again' && text.querySelector('img').naturalWidth > 0");
});

test('what was written in one text never takes the place of another that the page shows there', async () => {
  const app = await sharedApp(LETTER);
  const page = await app.tab('/letter');
  await page.run("localStorage.first = note.value = 'Suppliers'; 0");
  await page.click('#note');
  await page.type('!');
  await page.run("note.value = ''; 0"); // the page shows its next text
  await page.type('Bread');
  await page.run('new Promise((resolve) => setTimeout(resolve, 2500))');
  page.crash();
  await (await app.window()).click('.trouble.crashed button');
  const again = await app.tab('/letter');
  await again.until("document.readyState === 'complete' && note.value");
  await again.hasKeyboard(); // the button that reloaded it is gone
  await again.run('new Promise((resolve) => setTimeout(resolve, 2000))');
  expect(await again.run('note.value')).toBe('Suppliers');
  await again.run("note.value = localStorage.first = ''; 0"); // the page shows the text that was being written
  await again.until("note.value === 'Bread'");
});

test.each([
  ['the one that the user has written in', false],
  ['another one that the user has looked at since', true],
])(
  'what a page has saved for a customer never gets into the record that it shows after a crash, be it %s',
  async (_which, looksOn) => {
    const app = await sharedApp('https://alpha.test/customers');
    const page = await app.tab('/customers');
    await page.run('localStorage.clear()');
    await page.click('text=Bob');
    for (const [field, words] of [
      ['phone', '5 1234 1234'],
      ['note', 'pays late'],
      ['terms', 'only cash'],
    ]) {
      await page.click(`#${field}`);
      await page.press('Control+a');
      await page.type(words!);
    }
    if (looksOn) await page.click('text=Eve');
    await page.run('new Promise((resolve) => setTimeout(resolve, 2500))');
    page.crash();
    await (await app.window()).click('.trouble.crashed button');
    const again = await app.tab('/customers');
    await again.until("document.readyState === 'complete' && phone.value");
    await again.run('new Promise((resolve) => setTimeout(resolve, 2000))');
    const shown = () => again.run('[who.textContent, phone.value, note.value, terms.innerText]');
    expect(await shown()).toEqual(['Ann', 'Ann 555', '', '']);
    await again.click('text=Bob');
    expect(await shown()).toEqual(['Bob', '5 1234 1234', 'pays late', 'only cash']);
  },
);

test("what was not saved is restored for its customer, not in another one's record", async () => {
  const app = await sharedApp('https://alpha.test/customers');
  const page = await app.tab('/customers');
  await page.run('localStorage.clear(); phone.oninput = note.oninput = null');
  await page.click('text=Bob');
  await page.click('#phone');
  await page.press('Control+a');
  await page.type('5 1234 1234');
  await page.click('#note');
  await page.type('pays late');
  await page.run('new Promise((resolve) => setTimeout(resolve, 2500))');
  page.crash();
  await (await app.window()).click('.trouble.crashed button');
  const again = await app.tab('/customers');
  await again.until("document.readyState === 'complete' && phone.value");
  await again.run('new Promise((resolve) => setTimeout(resolve, 2000))');
  expect(await again.run('[phone.value, note.value]')).toEqual(['Ann 555', '']);
  await again.click('text=Bob');
  await again.until("phone.value === '5 1234 1234' && note.value === 'pays late'");
});

test('a number that was typed for one article is not restored for another one', async () => {
  const app = await sharedApp('https://alpha.test/stock');
  const page = await app.tab('/stock');
  await page.click('tr:first-child td + td');
  await page.press('Control+a');
  await page.type('77');
  await page.click('.order');
  await page.press('Control+a');
  await page.type('500');
  await page.run('localStorage.soldOut = 1');
  await page.run('new Promise((resolve) => setTimeout(resolve, 2500))');
  page.crash();
  await (await app.window()).click('.trouble.crashed button');
  const again = await app.tab('/stock');
  await again.until("document.readyState === 'complete'");
  await again.click('tr:last-child td + td');
  await again.run('new Promise((resolve) => setTimeout(resolve, 2000))');
  expect(await again.run("document.querySelector('td input').value")).toBe('4');
  expect(await again.run("document.querySelector('.order').value")).toBe('1');
  await again.click('tr:first-child td + td');
  await again.until("document.querySelector('td input').value === '77'");
});

test("what was written in one customer's editor is not restored in the next one's, for which the page makes a new frame", async () => {
  const editor = '</div><iframe id="frame" srcdoc="<body contenteditable>"></iframe><div>';
  const app = await sharedApp(`https://alpha.test/editor?text=${encodeURIComponent(editor)}`);
  const page = await app.tab('/editor');
  await page.click('#frame');
  await page.type('Ann pays late');
  await page.run('new Promise((resolve) => setTimeout(resolve, 2500))');
  await page.run('frame.replaceWith(frame.cloneNode()); 0');
  await page.until('frame.contentDocument.body?.isContentEditable');
  await page.click('#frame');
  await page.type('Bob');
  await page.run('new Promise((resolve) => setTimeout(resolve, 2500))');
  page.crash();
  await (await app.window()).click('.trouble.crashed button');
  const again = await app.tab('/editor');
  await again.until('frame.contentDocument.body?.innerText.trim()');
  expect(await again.run('frame.contentDocument.body.innerText')).toBe('Bob');
});

test('text from a later step of a form is restored in that step, not in the first one', async () => {
  const app = await sharedApp('https://alpha.test/steps');
  const page = await app.tab('/steps');
  await page.click('#next');
  await page.click('textarea');
  await page.type('Two strokes');
  await page.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to start watching the text
  page.crash();
  await (await app.window()).click('.trouble.crashed button');
  const again = await app.tab('/steps');
  await again.hasKeyboard(); // the button that reloaded it is gone
  await again.run('new Promise((resolve) => setTimeout(resolve, 2000))');
  expect(await again.run("document.querySelector('textarea').value")).toBe('');
  await again.click('#next');
  await again.click('textarea');
  await again.until("document.querySelector('textarea').value === 'Two strokes'");
});

test('a letter in a popup is there again when the page opens it after a crash, unless the user has discarded it', async () => {
  const app = await sharedApp('https://alpha.test/popup');
  const open = async () => {
    await (await app.tab('/popup')).run("open('/letter'); 0");
    return app.tab('/letter');
  };
  const first = await open();
  await first.click('#note');
  await first.type('Dear tax office');
  await first.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to start watching the text
  await app.killEngine();
  await (await open()).until("note.value === 'Dear tax office'");
  await app.killEngine();
  await (await app.tab('/popup')).run("open('/page'); 0");
  const list = await app.tab('/page');
  await list.run("document.body.innerHTML = '<a href=/letter>Letter</a>'; 0");
  await list.click('a');
  await (await app.tab('/letter')).until("note.value === 'Dear tax office'");
  const frame = await app.window();
  await frame.click('.popup-frame > button');
  await frame.click('text=Leave');
  await frame.until("!document.querySelector('.popup-frame')");
  const last = await open();
  await last.run('new Promise((resolve) => setTimeout(resolve, 1000))');
  expect(await last.run('note.value')).toBe('');
});

test('a search in a popup is not in its field when the page opens it for another one', async () => {
  const app = await sharedApp('https://alpha.test/popup');
  const frame = await app.window();
  const open = async () => {
    await (await app.tab('/popup')).run("open('/page'); 0");
    const popup = await app.tab('/page');
    await popup.run(`document.body.innerHTML = '<form action="/page"><input name="q"></form>'; 0`);
    return popup;
  };
  const first = await open();
  await first.click('input');
  await first.type('Ada');
  await first.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to start watching the text
  await first.press('Enter');
  await first.until("location.search === '?q=Ada' && document.readyState === 'complete'");
  await frame.click('.popup-frame > button');
  await frame.until("!document.querySelector('.popup-frame')");
  const last = await open();
  await last.run('new Promise((resolve) => setTimeout(resolve, 2000))');
  expect(await last.run("document.querySelector('input').value")).toBe('');
});

test('the answers of a form’s first page are there again for who goes back after a crash on the second one', async () => {
  const app = await sharedApp('https://alpha.test/steps');
  const frame = await app.window();
  const page = await app.tab('/steps');
  const write = async (step: Page, words: string) => {
    await step.click('textarea');
    await step.type(words);
    await step.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to start watching the text
  };
  await write(page, 'Penicillin, latex');
  await page.run("location.href = '/steps?2'");
  const second = await app.tab('/steps?2');
  await write(second, 'Two strokes in May');
  second.crash();
  await frame.click('.trouble.crashed button');
  const again = await app.tab('/steps?2');
  await again.until("document.querySelector('textarea').value === 'Two strokes in May'");
  await again.click('textarea');
  await again.type('.'); // a busy browser hears of restored text too late to ask about it
  await frame.press('Alt+ArrowLeft');
  await frame.click('text=Leave');
  await (await app.tab('/steps')).until(
    "location.search === '' && document.querySelector('textarea').value === 'Penicillin, latex'",
  );
});

test('new blocks of an editor are restored below the ones that it has saved', async () => {
  const app = await sharedApp('https://alpha.test/blocks');
  const page = await app.tab('/blocks');
  await page.click('p');
  await page.press('End');
  await page.type('\nOne\nTwo');
  await page.run('new Promise((resolve) => setTimeout(resolve, 3000))'); // how long a busy browser may take to start watching the text
  page.crash();
  await (await app.window()).click('.trouble.crashed button');
  const again = await app.tab('/blocks');
  const isBack = "[...document.querySelectorAll('p')].map((block) => block.innerText).join() === 'Saved,One,Two'";
  await again.until(isBack);
  await again.run('new Promise((resolve) => setTimeout(resolve, 1000))');
  expect(await again.run(isBack)).toBe(true); // added only once
});

test('text that the page has again after a crash causes no prompt', async () => {
  const app = await sharedApp('https://alpha.test/editor');
  const page = await app.tab('/editor');
  await page.click('#text');
  await page.type('Dear Ada, how are yo');
  await page.run("history.replaceState(null, '', '?text=Dear+Ada,+how+are+you')"); // the server has saved it
  await page.type('u');
  await page.run('new Promise((resolve) => setTimeout(resolve, 2500))');
  page.crash();
  const frame = await app.window();
  await frame.click('.trouble.crashed button');
  const again = await app.tab('/editor');
  await again.until("document.readyState === 'complete'");
  await again.run('new Promise((resolve) => setTimeout(resolve, 2000))');
  await again.click('h1');
  await again.run('window.isOld = true');
  await frame.press('F5');
  await again.until('!window.isOld');
});

test('a note that the page saved itself causes no prompt', async () => {
  const app = await sharedApp(LETTER);
  const page = await app.tab('/letter');
  await page.run('note.oninput = () => { localStorage.note = JSON.stringify([note.value]); }; 0');
  await page.click('#note');
  await page.type('Buy a "lamp" \nand a plug');
  await (await app.window()).press('F5');
  await page.until("performance.getEntriesByType('navigation')[0].type === 'reload' && note.value === ''");
});

test.skipIf(noKeyring)(
  `form data is restored after the system ends the browser, and is never stored unencrypted${noKeyring}`,
  async () => {
    await using cleanup = new AsyncDisposableStack();
    const app = await startWithKeyring(cleanup, { start: false });
    await app.start([`--url=${LETTER}`]);
    await write(await app.tab('/letter'));
    await app.stop();
    expect(app.read('letters.json')).not.toContain('Lamps');
    await app.start();
    const isBack = () =>
      expect.poll(async () => (await app.tab('/letter')).run(read), { timeout: 60_000 }).toEqual(WRITTEN);
    await isBack();
    // The engine loses recent cookies when it is killed. The page is loaded again once they are back, and still has its text.
    const page = await app.tab('/letter');
    await page.run("document.cookie = 'session=1; Max-Age=86400'");
    await page.press('Shift');
    const cookies = join(app.userData, 'cookie-sync');
    await until(() => existsSync(cookies) && readdirSync(cookies, { recursive: true }).length > 1, 'stored cookies');
    app.killAll();
    await app.kill();
    await app.start();
    await expect.poll(() => app.sites.visitsOf('/letter').at(-1)?.cookie, { timeout: 60_000 }).toBe('session=1');
    await isBack();
    const closing = await app.window();
    await closing.press('Control+w');
    await closing.until("document.querySelector('.toast')");
    await app.stop();
    await app.start();
    await (await app.window()).press('Control+Shift+T');
    await isBack();
  },
  180_000,
);

test.skipIf(noKeyring)(
  `a message is restored though the hidden field with its recipients is empty again${noKeyring}`,
  async () => {
    await using cleanup = new AsyncDisposableStack();
    const app = await startWithKeyring(cleanup, { start: false });
    await app.start(['--url=https://alpha.test/recipients']);
    const page = await app.tab('/recipients');
    await page.click('#next');
    await page.type('ada@beta.test');
    await page.click('#text');
    await page.type('Dear Ada');
    await page.run('new Promise((resolve) => setTimeout(resolve, 2500))');
    await app.stop();
    await app.start();
    await (await app.tab('/recipients')).until("text.innerText === 'Dear Ada'");
  },
);
