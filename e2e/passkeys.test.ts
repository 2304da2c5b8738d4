/*
 * Creates and uses passkeys on a test site in the running browser, with a keyring, and checks who
 * may use them and when the PIN is asked for. A call that needs the PIN is begun without waiting,
 * and its promise is kept in a global of the page. The PIN box is then filled in, and only after
 * that is the promise read. Waiting for the call first would block the test before it could type.
 * Both tests are skipped where no keyring can be used, with the reason added to their titles.
 */
import { expect, test } from 'vitest';
import { addAccount } from './harness/accounts.ts';
import type { App } from './harness/app.ts';
import { noKeyring, startWithKeyring } from './harness/keyring.ts';
import { openTab, type Page, until } from './harness/page.ts';
import { isAskedWithin } from './harness/prompts.ts';

const OPTIONS = {
  args: ['--url=https://alpha.test/passkeys'],
  env: { QUIB_TRUSTED_ORIGINS: 'https://alpha.test' }, // makes it one of the user's own apps
};

/** Fills in the PIN prompt, and returns its text. */
async function enterPin(app: App, ...fields: string[]): Promise<string> {
  // The text is read first, because the box is gone once the PIN is accepted or refused. Creating
  // a PIN takes two fields, unlocking takes one.
  const box = await app.question();
  const text = await box.text();
  for (const field of fields) await box.type(`${field}\n`);
  await until(async () => (await app.questions()) === 0, 'the end of the box');
  return text;
}

/** Does not wait for the call, which may itself wait for the user. */
const begin = (tab: Page, call: string) => tab.run(`globalThis.outcome = ${call}.catch((error) => error.name); 0`);
/** The call's result, or the name of its error. */
async function outcome(tab: Page, call: string): Promise<unknown> {
  await begin(tab, call);
  // The global holds a promise, and reading it waits until the call has settled.
  return await tab.run('outcome');
}

test.skipIf(noKeyring)(
  `a site accepts our passkeys, with or without a username, even after a restart${noKeyring}`,
  async () => {
    await using cleanup = new AsyncDisposableStack();
    const app = await startWithKeyring(cleanup, OPTIONS);
    const tab = await app.tab('/passkeys');
    const frame = await app.window();
    await frame.press('Control+l');
    await frame.until("document.activeElement.matches('.cmdk input')");
    await frame.type('p');
    // The request arrives while the command field has the focus and already holds a letter, so the
    // prompt interrupts somebody who is typing.
    await begin(tab, "make('ann')");
    expect(await isAskedWithin('aperharbour', app, frame)).toBe(false);
    expect(await enterPin(app, '4711', '4711')).toContain('Create a PIN (4+ characters)');
    await frame.press('Escape');
    expect(await tab.run('outcome')).toEqual({ verified: true, credentialBackedUp: true });
    // Unlocked for a while: no second prompt.
    expect(await tab.run("make('ben')")).toMatchObject({ verified: true });
    expect(await outcome(tab, "make('ann')")).toBe('InvalidStateError'); // has one already
    expect(await tab.run("use('ann')")).toEqual({ verified: true, user: 'ann' });
    expect(await tab.run("use('ben')")).toEqual({ verified: true, user: 'ben' });
    // Without a username, both passkeys fit, and the one used last is chosen.
    expect(await tab.run('use()')).toEqual({ verified: true, user: 'ben' }); // used last
    // A conditional request stays pending until the user picks a passkey from the list at the
    // field, so it cannot be awaited here. The keys pick ann, although ben was used last.
    await begin(tab, "use(undefined, { mediation: 'conditional' })");
    await tab.hasKeyboard();
    await tab.click('#name');
    await tab.until("document.querySelector('[role=listbox]')");
    for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await tab.press(key);
    expect(await tab.run('outcome')).toEqual({ verified: true, user: 'ann' });

    // A signature for one site is worthless on another.
    const signed = await tab.run(`ask('get-options', {}).then((options) =>
      navigator.credentials.get({ publicKey: PublicKeyCredential.parseRequestOptionsFromJSON(options) }))
      .then((credential) => credential.toJSON())`);
    await openTab(await app.window(), 'beta.test/passkeys');
    const other = await app.tab('beta.test/passkeys');
    // The error has to mention the origin, so a refusal for some other reason does not pass.
    const refused = { verified: false, error: expect.stringContaining('origin') };
    expect(await other.run(`ask('get', { answer: ${JSON.stringify(signed)} })`)).toEqual(refused);

    await app.stop();
    await app.start();
    const again = await app.tab('/passkeys');
    // The controller has to live in the page, where the signal is used. The question must close
    // when the request is aborted, without an answer from the user.
    await again.run('globalThis.request = new AbortController(); 0');
    await begin(again, "use('ann', { signal: request.signal })");
    await app.question();
    await again.run('request.abort(); 0');
    await until(async () => (await app.questions()) === 0, 'the end of a box that serves nobody');
    await begin(again, "use('ann')");
    // After the restart the PIN is needed again. A wrong one ends the request and closes the box,
    // and the next request may try again.
    await enterPin(app, '0815');
    expect(await again.run('outcome')).toBe('NotAllowedError');
    await begin(again, "use('ann')");
    expect(await enterPin(app, '4711')).toContain('Sign in to alpha.test');
    expect(await again.run('outcome')).toEqual({ verified: true, user: 'ann' });
    expect(await again.run("ask('get', { answer: last })")).toMatchObject({ verified: false }); // the challenge was already used
  },
);

test.skipIf(noKeyring)(
  `each account has its own passkeys and PIN, and iframes and private windows get none${noKeyring}`,
  async () => {
    await using cleanup = new AsyncDisposableStack();
    const app = await startWithKeyring(cleanup, OPTIONS);
    const own = await app.window();
    const tab = await app.tab('/passkeys');
    await begin(tab, "make('ann')");
    await enterPin(app, '4711', '4711');
    // Waits until the passkey exists, so that the refusal in the iframe cannot be due to a missing
    // one.
    await tab.run('outcome');

    // The iframe has the same origin and is allowed the credential API, so neither of these
    // explains the refusal.
    await tab.run(`const frame = document.createElement('iframe'); frame.allow = 'publickey-credentials-get *'; frame.src = '/passkeys?framed';
    new Promise((resolve) => { frame.onload = resolve; document.body.append(frame); })`);
    expect(await tab.run("frames[0].eval('use()').catch((error) => error.name)")).toBe('NotAllowedError');

    const bob = await addAccount(app, 'Bob');
    // The query only tells the tabs apart, since app.tab looks for a part of the address.
    await openTab(bob, 'alpha.test/passkeys?bob');
    const his = await app.tab('passkeys?bob');
    expect(await outcome(his, 'use()')).toBe('NotAllowedError');
    // The origin is listed in QUIB_TRUSTED_ORIGINS, yet the native bridge is refused in Bob's
    // account. The inner catch returns the message in place of the error's name.
    expect(await outcome(his, "QuibNative.invoke('fs.readFile', {}).catch(({ message }) => message)")).toBe(
      'QuibNative is unavailable for this browser identity',
    );
    await begin(his, "make('bob')");
    const box = await app.page('blank.html');
    expect(await box.text()).toContain('Create a PIN'); // Ada's vault is unlocked, but that does not count here
    // Listens in the capture phase, before any element in the page can stop the event. Bob's open
    // question blocks the clicks in his window but not those in the first account's.
    const heardClick = async (frame: Page) => {
      await frame.run("globalThis.heard = false; addEventListener('mousedown', () => { heard = true; }, true)");
      await frame.click('.brand');
      return await frame.run('heard');
    };
    expect([await heardClick(own), await heardClick(bob)]).toEqual([true, false]);
    await enterPin(app, '0815', '0815');
    expect(await his.run('outcome')).toMatchObject({ verified: true });
    const listed = (frame: Page) =>
      frame.run("vantle.invoke('passkey-list').then(({ passkeys }) => passkeys.map(({ userName }) => userName))");
    expect([await listed(own), await listed(bob)]).toEqual([['ann'], ['bob']]);

    await own.press('Control+Shift+N');
    const secret = await app.window(2);
    await openTab(secret, 'alpha.test/passkeys?secret');
    const hidden = await app.tab('passkeys?secret');
    // Sites ask this before they offer passkeys, so a private window answers no, and a site that
    // tries anyway is refused.
    expect(await hidden.run('PublicKeyCredential.isUserVerifyingPlatformAuthenticatorAvailable()')).toBe(false);
    expect(await outcome(hidden, "make('eve')")).toBe('NotAllowedError');
  },
);
