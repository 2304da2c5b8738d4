/** Desktop notifications. They are shown by the desktop's notification service, or not at all. */
import type { NoteOptions, Notifications } from '../desktop.ts';
import { Emitter } from '../events.ts';
import { type Bus, Variant } from './bus.ts';

const SERVICE = {
  to: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  iface: 'org.freedesktop.Notifications',
};
type Shown = Emitter<{ clicked: []; action: [string]; closed: [] }>;

export async function createNotifications(
  bus: Bus | null,
  { name, icon }: { name: string; icon: string },
): Promise<Notifications> {
  if (!bus || !(await bus.has(SERVICE.to))) {
    return { supported: false, show: () => Promise.reject(new Error('This desktop does not support notifications')) };
  }
  const shown = new Map<number, Shown>();
  const leave = (id: number) => {
    const note = shown.get(id);
    shown.delete(id);
    note?.emit('closed');
  };
  await bus.listen({ from: SERVICE.to, iface: SERVICE.iface, member: 'ActionInvoked' }, ({ args: [id, action] }) => {
    if (action === 'default') shown.get(id as number)?.emit('clicked');
    else shown.get(id as number)?.emit('action', String(action));
  });
  await bus.listen({ from: SERVICE.to, iface: SERVICE.iface, member: 'NotificationClosed' }, ({ args: [id] }) =>
    leave(id as number),
  );
  let markup: Promise<boolean> | undefined; // requested with the first notification, since the request starts the service

  return {
    supported: true,
    async show({ title, body, silent = false, stays = false, actions = [], replaces }: NoteOptions) {
      markup ??= bus.call({ ...SERVICE, member: 'GetCapabilities' }).then(
        ([list]) => (list as string[]).includes('body-markup'),
        () => false,
      );
      const text = (await markup) ? body.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`) : body;
      const hints = { 'desktop-entry': new Variant('s', 'quib-vantle'), 'suppress-sound': new Variant('b', silent) };
      const buttons = ['default', 'Open', ...actions.flatMap(({ id, label }) => [id, label])];
      const [before = 0] = [...shown].find(([, note]) => note === (replaces as unknown)) ?? [];
      leave(before);
      const [id] = (await bus.call({
        ...SERVICE,
        member: 'Notify',
        signature: 'susssasa{sv}i',
        args: [name, before, icon, title, text, buttons, hints, stays ? 0 : -1],
      })) as [number];
      const note: Shown = new Emitter();
      shown.set(id, note);
      const close = () => {
        if (shown.get(id) !== note) return; // replaced by another one
        leave(id);
        void bus.call({ ...SERVICE, member: 'CloseNotification', signature: 'u', args: [id] }).catch(() => {});
      };
      return Object.assign(note, { close });
    },
  };
}
