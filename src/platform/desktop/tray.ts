/** An icon in the desktop's panel with a menu: a "status notifier item", whose menu the panel draws from our description. */
import type { Tray, TrayItem } from '../desktop.ts';
import { type Bus, type Interface, Variant } from './bus.ts';

export type Pixels = { width: number; height: number; rgba: Uint8Array };

const WATCHER = {
  to: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  iface: 'org.kde.StatusNotifierWatcher',
};
const ITEM = '/StatusNotifierItem';
/**
 * The item's `Menu` property names this path, so the menu must be exposed exactly here.
 */
const MENU = '/MenuBar';

export async function createTray(
  bus: Bus | null,
  { name, decode }: { name: string; decode: (picture: Uint8Array) => Promise<Pixels> },
): Promise<Tray> {
  let panel = false;
  // `show` replaces this with a call that announces its icon, and `remove` puts an empty function
  // back, so the watch below can call it at any time.
  let register = () => {};
  let count = 0;
  await bus?.watch(WATCHER.to, (running) => {
    panel = running;
    if (running) register(); // the panel started after us, or restarted
  });
  return {
    get supported() {
      return panel;
    },
    /** Without a panel, the icon waits for one: after login, the panel may start later than this program. */
    async show({ icon, tooltip, menu, click }) {
      if (!bus) throw new Error('A tray icon needs a message bus, and this desktop has none');
      const picture = toArgb(await decode(icon));
      // The counter gives an icon shown again after removal a new name: process 40 uses names
      // ending in `-40-1`, then `-40-2`.
      const service = `org.kde.StatusNotifierItem-${process.pid}-${++count}`;
      if (!(await bus.own(service))) throw new Error('The tray icon could not be registered');
      // Both objects are in place before `register` runs, because the panel may read them as soon
      // as it hears of the service.
      bus.expose(ITEM, { 'org.kde.StatusNotifierItem': itemInterface(name, tooltip, picture, click) });
      bus.expose(MENU, { 'com.canonical.dbusmenu': menuInterface(menu) });
      // A failed announcement is ignored; the watch repeats it when a panel next appears.
      register = () =>
        void bus
          .call({ ...WATCHER, member: 'RegisterStatusNotifierItem', signature: 's', args: [service] })
          .catch(() => {});
      if (panel) register();
      return {
        remove() {
          // Keeps a restarted panel from being told of an icon that is gone.
          register = () => {};
          bus.disown(service); // the panel removes the icon with its name
          bus.expose(ITEM, null);
          bus.expose(MENU, null);
        },
      };
    },
  };
}

/** The image in the panel's format: alpha first, each pixel a big-endian number. */
function toArgb({ width, height, rgba }: Pixels): [number, number, Uint8Array] {
  const argb = new Uint8Array(rgba.length);
  // Moves the last byte of each pixel to the front: 10, 20, 30, 255 becomes 255, 10, 20, 30. The
  // result is a new array, so the decoded picture is left as it was.
  for (let at = 0; at < rgba.length; at += 4) argb.set([rgba[at + 3]!, rgba[at]!, rgba[at + 1]!, rgba[at + 2]!], at);
  return [width, height, argb];
}

/**
 * A property whose getter returns the same value each time; `type` is its D-Bus signature.
 */
const fixed = (type: string, value: unknown) => ({ type, get: () => value });

/**
 * The main click runs `click`. The other three methods do nothing, but exist so that a panel
 * calling them gets a reply.
 */
function itemInterface(name: string, tooltip: string, picture: unknown, click: () => void): Interface {
  return {
    methods: {
      Activate: { run: click },
      SecondaryActivate: { run: () => {} },
      ContextMenu: { run: () => {} },
      Scroll: { run: () => {} },
    },
    properties: {
      Category: fixed('s', 'ApplicationStatus'),
      Id: fixed('s', 'quib-vantle'),
      Title: fixed('s', name),
      Status: fixed('s', 'Active'),
      WindowId: fixed('i', 0),
      IconName: fixed('s', ''),
      IconPixmap: fixed('a(iiay)', [picture]),
      OverlayIconName: fixed('s', ''),
      AttentionIconName: fixed('s', ''),
      ToolTip: fixed('(sa(iiay)ss)', ['', [], tooltip, '']),
      ItemIsMenu: fixed('b', false),
      Menu: fixed('o', MENU),
    },
  };
}

/** Item numbers are positions in the list, starting at 1; 0 is the menu itself. */
function menuInterface(menu: TrayItem[]): Interface {
  const propertiesOf = (id: number): Record<string, Variant> => {
    const item = menu[id - 1];
    // Id 0 looks up position -1, which holds nothing, so the menu itself is described here, as is
    // an id past the end.
    if (!item) return { 'children-display': new Variant('s', 'submenu') };
    if ('separator' in item) return { type: new Variant('s', 'separator') };
    // Menus in this format take a single underscore as the mark of an access key, so `a_b` is sent
    // as `a__b` to show the sign itself. An item that does not say whether it is enabled counts as
    // enabled.
    return {
      label: new Variant('s', item.label.replaceAll('_', '__')),
      enabled: new Variant('b', item.enabled ?? true),
    };
  };
  // Reacts to clicks alone. Separators, unknown ids and disabled items are passed over even if the
  // panel reports a click on them.
  const choose = (id: unknown, event: unknown) => {
    const item = menu[(id as number) - 1];
    if (event === 'clicked' && item && 'run' in item && item.enabled !== false) item.run();
  };
  // A node consists of its id, its properties and its children. The menu is flat, so only the root
  // has children, and a depth of 0 asks for the node without them. Each child is wrapped in a
  // variant and numbered from 1.
  const layout = (id: unknown, depth: unknown) => [
    id,
    propertiesOf(id as number),
    id === 0 && depth !== 0
      ? menu.map((_, index) => new Variant('(ia{sv}av)', [index + 1, propertiesOf(index + 1), []]))
      : [],
  ];
  // The menu is presented as unchanging: the layout's revision stays at 1, and `AboutToShow`
  // answers that nothing needs to be fetched again.
  return {
    methods: {
      GetLayout: { out: 'u(ia{sv}av)', run: (parent, depth) => [1, layout(parent, depth)] },
      GetGroupProperties: {
        out: 'a(ia{sv})',
        // An empty list asks for everything, root included: a menu of two items gives the ids 0, 1
        // and 2.
        run: (ids) =>
          ((ids as number[]).length ? (ids as number[]) : [0, ...menu.keys().map((index) => index + 1)]).map((id) => [
            id,
            propertiesOf(id),
          ]),
      },
      GetProperty: { out: 'v', run: (id, name) => propertiesOf(id as number)[String(name)] ?? new Variant('s', '') },
      Event: { run: (id, event) => choose(id, event) },
      EventGroup: {
        out: 'ai',
        // The first two fields of an event, its id and its kind, are enough here; the rest is
        // ignored.
        run: (events) => {
          for (const [id, event] of events as unknown[][]) choose(id, event);
          return [];
        },
      },
      AboutToShow: { out: 'b', run: () => false },
      AboutToShowGroup: { out: 'aiai', run: () => [[], []] },
    },
    properties: {
      Version: fixed('u', 3),
      TextDirection: fixed('s', 'ltr'),
      Status: fixed('s', 'normal'),
      IconThemePath: fixed('as', []),
    },
  };
}
