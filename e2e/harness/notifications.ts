/** A desktop that shows notices, as far as a program can tell: on a message bus of its own. */
import { connectBus } from '../../src/platform/desktop/bus.ts';
import { startPrivateBus } from '../../src/platform/desktop/testing/private-bus.ts';
import { until } from './page.ts';

const [NAME, PATH] = ['org.freedesktop.Notifications', '/org/freedesktop/Notifications'];

export type DesktopNote = { title: string; body: string; buttons: string[] };

export async function startDesktop() {
  const daemon = await startPrivateBus();
  const bus = await connectBus(daemon.address);
  const notes: DesktopNote[] = [];
  const closed: number[] = [];
  bus.expose(PATH, {
    [NAME]: {
      methods: {
        GetCapabilities: { out: 'as', run: () => ['actions'] },
        Notify: {
          out: 'u',
          run: (_name, _replaced, _icon, title, body, buttons) => notes.push({ title, body, buttons } as DesktopNote),
        },
        CloseNotification: {
          run: (id) => {
            closed.push(id as number);
            bus.emit(PATH, NAME, 'NotificationClosed', 'uu', [id, 3]);
          },
        },
      },
    },
  });
  await bus.own(NAME);
  return {
    env: { DBUS_SESSION_BUS_ADDRESS: daemon.address },
    /** All notifications so far. */
    notes,
    closed,
    next: (title: string): Promise<DesktopNote> =>
      until(() => notes.find((note) => note.title === title) ?? null, `the notice "${title}"`) as Promise<DesktopNote>,
    /** Clicks a button of the notification, or the notification itself by default. */
    click(note: DesktopNote, button = 'default') {
      const id = notes.indexOf(note) + 1;
      bus.emit(PATH, NAME, 'ActionInvoked', 'us', [id, button]);
      bus.emit(PATH, NAME, 'NotificationClosed', 'uu', [id, 2]);
    },
    [Symbol.dispose]() {
      bus.close();
      daemon.stop();
    },
  };
}
