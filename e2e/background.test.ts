/*
 * Plays the desktop panel for the app on a private D-Bus daemon, so the tray icon can be driven
 * without a real desktop. The fake watcher records what the app registers, and that recorded name
 * is the address for the later calls to the icon and its menu. The app's files are written before
 * it starts, because the test checks that the window takes its position from them. The steps build
 * on each other: close the window, reopen it through the icon, quit through the menu against a
 * page that objects, then start again.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { connectBus, Variant } from '../src/platform/desktop/bus.ts';
import { installed, startPrivateBus } from '../src/platform/desktop/testing/private-bus.ts';
import { startApp } from './harness/app.ts';
import { openTab, until } from './harness/page.ts';

const there = installed('dbus-daemon');

test.skipIf(!there)(
  `in background mode, the browser keeps running without a window, and its tray icon reopens one${there ? '' : ' (skipped: dbus-daemon not installed)'}`,
  async () => {
    // Disposal runs in reverse order, also after a failed expectation: first the app, then the
    // panel's connection, and the daemon that both depend on last.
    await using cleanup = new AsyncDisposableStack();
    const daemon = cleanup.adopt(await startPrivateBus(), (bus) => bus.stop());
    const panel = cleanup.adopt(await connectBus(daemon.address), (bus) => bus.close());
    const icons: string[] = [];
    const watcher = 'org.kde.StatusNotifierWatcher';
    panel.expose('/StatusNotifierWatcher', {
      [watcher]: { methods: { RegisterStatusNotifierItem: { run: (item) => icons.push(item as string) } } },
    });
    // The name must be owned before the app starts, so that its registration finds a receiver.
    await panel.own(watcher);

    const app = cleanup.use(await startApp({ start: false, env: { DBUS_SESSION_BUS_ADDRESS: daemon.address } }));
    mkdirSync(join(app.home, '.quib-vantle'));
    writeFileSync(
      join(app.home, '.quib-vantle/boot-workers.json'),
      '[{"origin":"https://notes.quibnet.test","path":"/worker.js"}]',
    );
    mkdirSync(app.userData, { recursive: true });
    writeFileSync(
      join(app.userData, 'chrome-window-state.json'),
      '{"version":4,"windows":[{"x":30,"y":20,"width":640,"height":420}]}',
    );
    await app.start();
    await (await app.window()).send('Page.close');
    await until(async () => (await app.windows()).length === 0, 'the end of the window');
    const entry = readFileSync(join(app.home, '.config/autostart/quib-vantle.desktop'), 'utf8');
    expect(entry).toMatch(/^Exec=.* "?--background"?$/m);

    const to = await until(() => icons[0], 'the icon');
    await panel.call({
      to: to!,
      path: '/StatusNotifierItem',
      iface: 'org.kde.StatusNotifierItem',
      member: 'Activate',
      signature: 'ii',
      args: [0, 0],
    });
    const place = () => app.window().then((window) => window.run('[screenX, screenY, outerWidth]'));
    // The values come from the state file written above. They are polled because the window opens
    // some time after the call to Activate.
    await expect.poll(place).toEqual([30, 20, 640]);

    // Listens before Quit is chosen, so that an early exit cannot be missed.
    const ended = new Promise((resolve) => app.main.once('exit', resolve));
    // The reply is a revision and the root entry, which is an id, its properties and its children.
    // Parent 0 with depth -1 asks for the whole tree, and the empty list for all properties.
    const [, [, , items]] = (await panel.call({
      to: to!,
      path: '/MenuBar',
      iface: 'com.canonical.dbusmenu',
      member: 'GetLayout',
      signature: 'iias',
      args: [0, -1, []],
    })) as [number, [number, object, [number, { label?: string }][]]];
    const quit = items.find(([, { label }]) => label === 'Quit quibnet')!;
    // Not awaited, so the dialog can be answered whether or not the reply has come. A rejection is
    // swallowed, since the app may exit before it replies.
    const chooseQuit = () =>
      void panel
        .call({
          to: to!,
          path: '/MenuBar',
          iface: 'com.canonical.dbusmenu',
          member: 'Event',
          signature: 'isvu',
          args: [quit[0], 'clicked', new Variant('s', ''), 0],
        })
        .catch(() => {});
    // A page that objects is asked before anything closes.
    const frame = await app.window();
    await openTab(frame, 'alpha.test/leave');
    const page = await app.tab('/leave');
    await page.click('input');
    await page.type('work');
    for (const answer of ['Stay', 'Leave']) {
      chooseQuit();
      await frame.click(`text=${answer}`);
      // The first dialog must be gone before Quit is chosen again, or the next click could land in
      // the old one.
      if (answer === 'Stay') await frame.until("!document.querySelector('.page-dialog')");
    }
    expect(await ended).toBe(0);
    await app.stop();
    await app.start();
    await expect.poll(place).toEqual([30, 20, 640]);
  },
);
