/*
 * Lets a browser connect to itself as a remote device, so one page plays both sides. Permissions
 * are written before the start, and the test waits until the device is registered at the service.
 * Two spoiled handshakes must fail before a proper one yields the connection that the remaining
 * steps share. Over it the test tries files, limits and a process, then revokes the permissions
 * and finally disconnects in the settings.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { noKeyring, startWithKeyring } from './harness/keyring.ts';
import { type Page, until } from './harness/page.ts';

const SITE = 'https://notes.quibnet.test';

/** Without a default route, the engine does not let pages connect to others at all. */
const noWay = /\t00000000\t/.test(readFileSync('/proc/net/route', 'utf8')) ? '' : ' (skipped: no network)';
/**
 * An empty string lets the test run. Otherwise the reason skips it and is added to its title.
 */
const why = noKeyring || noWay;

/**
 * Failures become text that can be compared. Since the script is the body of an async arrow
 * function, it may be an expression or a block with a return, and an error thrown at once is
 * caught too.
 */
const outcome = (page: Page, script: string) =>
  page.run(`(async () => ${script})().catch(({ message }) => 'Error: ' + message)`);

test.skipIf(why)(
  `a verified device can work here with its app's permissions until the user disconnects it${why}`,
  async () => {
    await using cleanup = new AsyncDisposableStack();
    const app = await startWithKeyring(cleanup, { args: [`--url=${SITE}/`], start: false });
    const grants = join(app.home, '.quib-browser/grants.json');
    // Not recursive, so this throws if the folder is already there.
    mkdirSync(dirname(grants));
    writeFileSync(grants, JSON.stringify({ origins: { [SITE]: { fs: 'scoped', process: ['bash'] } } }));
    await app.start();
    const notes = await app.tab('notes.quibnet.test');
    await until(() => app.output.includes('registered as host for https://quibnet.test'), 'the device at the service');
    // Later scripts run separately and share only globals, so the imported function is stored in
    // one.
    await notes.run("import('/-/devices.js').then(({ reach }) => { globalThis.reach = reach; })");
    const self = (await notes.run("QuibNative.invoke('proxy.self')")) as { deviceId: string };

    // The argument is the source text of a function, which is pasted into the script and runs in
    // the page.
    const reach = (spoil: string) =>
      outcome(notes, `{ await reach('${self.deviceId}', { spoil: ${spoil} }); return 'in'; }`);
    const refused = 'Error: fingerprint-auth-failed';
    // The description stays as it is and only its tag is replaced, by 64 zeros.
    expect(await reach("({ sdp }) => ({ sdp, fpTag: '0'.repeat(64) })")).toBe(refused);
    // Now the tag stays and the description gets a second fingerprint, 32 times AB. The
    // backslashes are doubled so that the page's script, not this one, turns them into a line
    // break.
    const other = "'a=fingerprint:sha-256 ' + Array(32).fill('AB').join(':') + '\\r\\n'";
    expect(await reach(`({ sdp, fpTag }) => ({ fpTag, sdp: sdp + ${other} })`)).toBe(refused);

    // The title is the signal for the last step: it changes once the connection has closed.
    await notes.run(`reach('${self.deviceId}').then((device) => {
      globalThis.device = device;
      void device.closed.then(() => (document.title = 'closed'));
    })`);
    // Written locally and read through the device, which shows that both reach the same folder.
    await notes.run("QuibNative.invoke('fs.writeFile', { path: 'list', content: 'milk' })");
    expect(await outcome(notes, "device.invoke('fs.readFile', { path: 'list' })")).toEqual({ content: 'milk' });
    expect(await outcome(notes, "device.invoke('fs.readFile', { path: '/etc/passwd' })")).toContain('ScopeViolation');
    // Writing 400,000 characters locally works. Only the answer to the other device is too large.
    await notes.run("QuibNative.invoke('fs.writeFile', { path: 'long', content: 'x'.repeat(400000) })");
    expect(await outcome(notes, "device.invoke('fs.readFile', { path: 'long' })")).toContain('TooLarge');

    // More than fits in one message, with characters that JSON escapes to six each.
    const script = 'head -c 200000 /dev/zero; seq 200000';
    // The 200,000 zero characters alone take 1.2 million in JSON, and the numbers add 1,288,895.
    // The page compares the text itself, so that only a boolean and the exit code come back.
    const heard = await notes.run(`(async () => {
      const { id } = await device.invoke('process.spawn', { cmd: 'bash', args: ['-c', '${script}'] });
      let all = '';
      return new Promise((resolve) => {
        device.on('process.stdout:' + id, ({ chunk }) => (all += chunk));
        device.on('process.exit:' + id, ({ code }) => resolve([
          all === '\\0'.repeat(200000) + Array.from({ length: 200000 }, (_, index) => index + 1 + '\\n').join(''),
          code,
        ]));
      });
    })()`);
    expect(heard).toEqual([true, 0]);

    // Access that the user revokes is also gone for the other device.
    await notes.run("QuibNative.invoke('permissions.revoke')");
    // The same file was readable above, so only the revoked permission can explain the refusal.
    expect(await outcome(notes, "device.invoke('fs.readFile', { path: 'list' })")).toContain('PermissionDenied');

    const frame = await app.window();
    await frame.click('.brand');
    await frame.click('[data-id=more-settings]');
    await frame.click('.menu [data-id=remote-desktops]');
    const window = await app.page('/blank.html');
    await window.until(`document.querySelector('#hosts').innerText === '${SITE}'`);
    await window.click('[role=switch]');
    // The page learns of the disconnection through the promise set up at the start of the
    // connection.
    await notes.until("document.title === 'closed'");
    await window.until("document.querySelector('#hosts').innerText.includes('No devices')");
  },
);
