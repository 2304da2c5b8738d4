/*
 * Exercises saved passwords in the running app, with its own keyring or with none, and in the
 * vault class alone while a child process is killed during its saves. The panel tests act in the
 * browser window, answer the dialogs that open beside it, and then compare what the panel shows
 * with what was written to disk or sent to the test service. The tests that need a keyring start a
 * private bus for each machine, so no two machines share their secrets, and they are skipped if a
 * required program is not installed.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { toySecrets } from '../src/main/passwords/testing/toy-secrets.ts';
import { PasswordVault } from '../src/main/passwords/vault.ts';
import { installed, startPrivateBus } from '../src/platform/desktop/testing/private-bus.ts';
import { type App, startApp } from './harness/app.ts';
import { whileBusy } from '../src/shared/testing/while-busy.ts';
import { type Page, until } from './harness/page.ts';

const RANGES = 'https://quibnet.test/breach-range';
const SAVES = join(import.meta.dirname, '../src/main/passwords/testing/save-for-ever.ts');
const missing = ['dbus-daemon', 'gnome-keyring-daemon'].filter((program) => !installed(program));

/** A machine with its own keyring. */
async function startMachine(env: Record<string, string> = {}) {
  // The order matters: the app receives the address of this bus in its environment, and the
  // keyring has to be running on it by then. Variables of the caller come last and win.
  const bus = await startPrivateBus();
  await bus.startKeyring();
  const app = await startApp({ env: { DBUS_SESSION_BUS_ADDRESS: bus.address, ...env } });
  const frame = await app.window();
  return {
    app,
    frame,
    async [Symbol.asyncDispose]() {
      // The app ends before the bus that it is connected to.
      await app[Symbol.asyncDispose]();
      bus.stop();
    },
  };
}

async function openPanel(frame: Page, before = ''): Promise<void> {
  await frame.click('.brand');
  await frame.until("document.querySelector('[data-id=quib-menu]')");
  // Runs with the menu already open, so a one-time listener added here catches the click on the
  // menu entry and not the one that opened the menu.
  await frame.run(before);
  await frame.click('[data-id=quib-menu] [data-id=toggle-passwords]');
}

const pick = async (frame: Page, row: string) => {
  await frame.click('[data-id=panel-passwords] [aria-label=More]');
  await frame.click(`text=${row}`);
};

async function chooseFile(app: App, path: string): Promise<void> {
  const chooser = await app.page('blank.html');
  await chooser.click('#name');
  // Selecting everything first lets the path replace a name that the dialog may suggest.
  await chooser.press('Control+a');
  await chooser.send('Input.insertText', { text: path });
  await chooser.press('Enter');
  await until(async () => (await app.questions()) === 0, 'the end of the choice');
}

const rows = (frame: Page) =>
  frame.run<string[]>("[...document.querySelectorAll('.login-row')].map((row) => row.innerText)");

test.skipIf(missing.length)(
  'logins can be added, found, changed, and deleted, and passwords are shown only after a dialog',
  async () => {
    await using machine = await startMachine({ QUIB_PASSWORD_BREACH_RANGE_URL: RANGES });
    const { app, frame } = machine;
    await openPanel(frame);
    await frame.click('text=Add password');
    await frame.until("document.activeElement.closest('label')?.innerText === 'Site'");
    await frame.press('Control+a');
    await frame.type('bank.example/login');
    // Each number is how often Tab is pressed before the text is typed. The title takes two,
    // because another control lies between it and the password.
    for (const [tabs, text] of [
      [1, 'ada'],
      [1, 'first secret'],
      [2, 'My bank'],
    ] as const) {
      for (let tab = 0; tab < tabs; tab++) await frame.press('Tab');
      await frame.type(text);
    }
    await frame.press('Enter');
    await frame.until("document.querySelector('.login')");
    expect(await rows(frame)).toEqual(['My bank\nada · bank.example']);
    // The file on disk must not reveal even the name of a site, let alone a password.
    expect(app.read('password-vault.bin')).not.toContain('bank');

    // Typed without clicking anywhere, so the search field must have the focus once the dialog has
    // closed.
    await frame.type('nobody');
    await frame.until("document.body.innerText.includes('No matching passwords.')");
    await frame.press('Escape');
    await frame.until("document.querySelector('.login')");
    await frame.press('ArrowDown');
    await frame.press('Enter');
    await frame.click('[aria-label=Reveal]');
    const box = await app.page('blank.html');
    await box.until("document.querySelector('h2')?.textContent");
    // Enter alone must not confirm: the secret stays hidden until the button "Reveal" itself is
    // chosen.
    await box.press('Enter');
    await until(async () => (await app.questions()) === 0, 'the end of the question');
    expect(await frame.run("document.querySelector('.secret')")).toBeNull();
    await frame.click('[aria-label=Reveal]');
    expect(await app.answer('Reveal')).toContain('Reveal the password saved for https://bank.example?');
    expect(await frame.until("document.querySelector('.secret')?.textContent")).toBe('first secret');

    await frame.click('text=Edit');
    await frame.until("document.activeElement.closest('label')?.innerText === 'Username'");
    await frame.press('Control+a');
    await frame.type('eve');
    await frame.press('Enter');
    await frame.until("document.querySelector('.login-row')?.innerText.includes('eve')");
    expect(await frame.run("document.querySelector('.secret')")).toBeNull();

    // The check asks for a range by the first five hex digits of the SHA-1 hash. Making that path
    // hang keeps the check running long enough to be cancelled.
    const hash = createHash('sha1').update('first secret').digest('hex').toUpperCase();
    app.service.behave(`/breach-range/${hash.slice(0, 5)}`, { fault: 'hang' });
    await pick(frame, 'Check for breaches…');
    await app.answer('Check passwords');
    await frame.click('text=Cancel check');
    await frame.until("!document.querySelector('.panel-status')"); // and no error is shown

    await frame.click('text=Delete');
    await frame.click('.button.danger');
    await frame.until("document.body.innerText.includes('No saved passwords.')");
  },
);

test.skipIf(missing.length)(
  '5,000 logins can be imported, checked for leaks, and moved to another computer',
  async () => {
    await using old = await startMachine({ QUIB_PASSWORD_BREACH_RANGE_URL: RANGES });
    const { app, frame } = old;
    const file = join(app.home, 'export.csv');
    // In CSV, a doubled quote stands for one quote, and a quoted field may contain commas and line
    // breaks, so the second login spans two lines. The repeated password gives the later check a
    // reused one.
    const passwords = ['letmein', 'say ""hi"", then\r\nleave', 'letmein'];
    const lines = Array.from(
      { length: 4999 },
      (_, at) => `Site ${at},https://site-${at}.example/login,ada,"${passwords[at] ?? `own ${at}`}"`,
    );
    // Takes the place of an ordinary row, so the count stays at 4999. Its address belongs to the
    // open tab, which is why the panel opens at this login later. The last row uses http and is
    // the one rejected.
    lines[3000] = 'This site,https://chat.quibnet.test/,ada,own 3000';
    writeFileSync(file, ['name,url,username,password', ...lines, 'Old,http://old.example,ada,x'].join('\r\n'));
    await openPanel(frame);
    await pick(frame, 'Import from another browser…');
    await frame.click('text=Choose the file…');
    await chooseFile(app, file);
    await frame.until("document.body.innerText.includes('0 duplicates · 1 rejected')");
    await frame.click('text=Import selected category');
    await app.answer('Import passwords');
    await frame.until("document.body.innerText.includes('4999 added')");

    const opened: number[] = [];
    for (let time = 0; time < 3; time++) {
      await frame.click('[data-id=panel-passwords] [aria-label=Close]');
      await openPanel(
        frame,
        `addEventListener('pointerdown', ({ timeStamp }) => {
        const look = () => document.querySelector('.login') ? globalThis.opened = performance.now() - timeStamp : requestAnimationFrame(look);
        globalThis.opened = 0;
        look();
      }, { capture: true, once: true })`,
      );
      // The listener sets the value to 0 and then, in the first frame that shows a login, to the
      // milliseconds since the click. Event times and performance.now share one clock, so they can
      // be subtracted.
      opened.push(await frame.until<number>('globalThis.opened'));
      await frame.until("document.querySelector('.login.open')?.innerText.includes('This site')");
    }
    // Only the fastest of the three attempts counts, so a single slow one on a busy machine does
    // not fail the test.
    expect(Math.min(...opened)).toBeLessThan(whileBusy(50));
    const saved: number[] = [];
    // The id is looked up before the clock starts, so the time covers the save alone, with
    // thousands of logins in the vault.
    for (let time = 0; time < 5; time++)
      saved.push(
        await frame.run<number>(`(async () => {
        const { credentials: [{ id }] } = await vantle.passwords.list({ limit: 1 });
        const start = performance.now();
        await vantle.passwords.save({ id, origin: 'https://site-0.example', username: 'ada', password: 'letmein' });
        return performance.now() - start;
      })()`),
      );
    expect(Math.min(...saved)).toBeLessThan(whileBusy(50));

    // Forgets earlier requests, so that those examined below all belong to this check.
    app.service.received.length = 0;
    await pick(frame, 'Check for breaches…');
    expect(await app.answer('Check passwords')).toContain('check up to 500 saved passwords?');
    // Of the 500 passwords checked, the two equal ones are found: 2 + 498 = 500.
    await frame.until(
      "document.querySelector('[data-id=password-breach-result]')?.innerText.startsWith('2 compromised · 498 not found')",
    );
    expect(await rows(frame)).toEqual(
      expect.arrayContaining([expect.stringContaining('Compromised password · also reused')]),
    );
    const asked = app.service.received.filter(({ path }) => path.startsWith('/breach-range'));
    // A request may carry five hex digits of a hash in its path and nothing in its body or query,
    // so the service never receives a whole hash.
    expect(
      asked.every(({ path, body, query }) => /^\/breach-range\/[0-9A-F]{5}$/.test(path) && !body && !query.size),
    ).toBe(true);

    const vault = join(app.home, 'logins.quibvault');
    await pick(frame, 'Export encrypted…');
    for (const label of ['Export passphrase', 'Confirm passphrase']) {
      await frame.click(`text=${label}`);
      await frame.type('correct horse battery');
    }
    await frame.press('Enter');
    await app.answer('Choose save location');
    await chooseFile(app, vault);
    await frame.until("document.body.innerText.includes('4999 encrypted passwords exported.')");
    expect(readFileSync(vault, 'utf8')).not.toContain('site-');

    // The second machine has a keyring of its own, so the exported file has to open with the
    // passphrase alone.
    await using machine = await startMachine();
    await openPanel(machine.frame);
    await pick(machine.frame, 'Import encrypted…');
    await machine.frame.type('correct horse battery');
    await machine.frame.press('Enter');
    await chooseFile(machine.app, vault);
    await machine.frame.until("document.body.innerText.includes('4999 new · 0 updates')");
    await machine.frame.click('text=Import reviewed passwords');
    await machine.app.answer('Import passwords');
    // The vault was empty before, so undoing the import has to remove all 4999 logins again.
    await machine.frame.click('text=Undo import');
    await machine.frame.until("document.body.innerText.includes('No saved passwords.')");
  },
);

test('without a keyring, nothing can be saved and the panel explains why', async () => {
  // No bus exists at this address, so the app starts but finds no keyring. This test needs none of
  // the programs and is never skipped.
  await using app = await startApp({ env: { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' } });
  const frame = await app.window();
  await openPanel(frame);
  await frame.until("document.body.innerText.includes('No passwords can be stored.')");
  expect(await frame.run("document.querySelector('[data-id=panel-passwords]').innerText")).not.toContain('Add');
});

test('killing the browser while it saves never damages the vault or loses the last saved login', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vault-'));
  const file = join(folder, 'vault.bin');
  const vault = new PasswordVault(file, toySecrets);
  const login = { id: 'x', origin: 'https://site.example', password: 'secret', title: '', createdAt: 1, updatedAt: 1 };
  // The logins share an id and an origin and differ only in their username, and the vault still
  // has to keep all 1000.
  vault.import(Array.from({ length: 1000 }, (_, index) => ({ ...login, username: `user ${index}` })));
  for (let kill = 0; kill < 10; kill++) {
    const child = spawn(process.execPath, [SAVES, file], { stdio: ['ignore', 'pipe', 'inherit'] });
    const said = createInterface(child.stdout);
    let last = 0;
    said.on('line', (line) => {
      last = Number(line);
    });
    // Waits for the first report, so the child is already saving when it is killed. The random
    // pause lets the kill hit a different moment each round.
    await once(said, 'line');
    await sleep(Math.random() * 20);
    child.kill('SIGKILL');
    // Lines already written are still read before the stream closes, so `last` is final only after
    // this.
    await once(said, 'close');
    const stored = vault.list();
    expect(stored.length).toBe(1000);
    const [pid, count] = stored[0]!.username.split(' ').map(Number);
    // The child may die between saving and reporting, so the stored count may be ahead: with 7
    // reported, 8 is fine, but 6 would be a lost save. The process id shows that the login comes
    // from this round.
    expect([pid, count! >= last]).toEqual([child.pid, true]);
  }
  rmSync(folder, { recursive: true });
});
