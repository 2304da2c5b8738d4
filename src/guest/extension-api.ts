/** The `chrome` object that an extension's code uses. What it can't do by itself, it asks the main process to do. */
import {
  EXTENSION_CALL,
  EXTENSION_EVENT,
  EXTENSION_PAGE_CALL,
  type ExtensionFacts,
  extensionOrigin,
} from '../shared/extensions.ts';
import { toEngineAddress } from '../shared/own-address.ts';
import type { PageHost } from '../shared/quib-host.ts';

type Fields = Record<string, unknown>;
type Listener = (...args: unknown[]) => unknown;
type ExtensionEvent = ReturnType<typeof makeEvent>;

/** `isBackground` adds what only the extension's background page may do. */
export function offerExtensionApi(host: PageHost, { id, manifest }: ExtensionFacts, isBackground: boolean): void {
  // The background page calls over a channel of its own, everything else over the common one. The
  // promise carries the host's answer or its failure back to the extension's code.
  const call = (op: string, payload: unknown = {}) =>
    host.invoke(isBackground ? EXTENSION_PAGE_CALL : EXTENSION_CALL, op, payload);
  // For calls whose outcome nobody awaits: without the catch, a failure would show up as an
  // unhandled rejection.
  const send = (op: string, payload: unknown) => void call(op, payload).catch(() => {});
  // Passes on the first argument alone. Null becomes an empty object too, which the default value
  // in `call` would not do, as it replaces only undefined.
  const caller = (op: string) => (payload: unknown) => call(op, payload ?? {});

  // The numbers only set how many events are made; `makeEvent` ignores them. The cast is needed
  // because `map` returns an array of unknown length.
  const [onMessage, onChanged, onClicked, onAlarm, onUpdated] = [1, 2, 3, 4, 5].map(makeEvent) as [
    ExtensionEvent,
    ExtensionEvent,
    ExtensionEvent,
    ExtensionEvent,
    ExtensionEvent,
  ];
  // By port id, so that events from the host find the port object that `connect` returned here.
  const ports = new Map<string, { port: object; onMessage: ExtensionEvent; onDisconnect: ExtensionEvent }>();

  // Sends one reply for each request, however often the listeners call `sendResponse`.
  function answer({ requestId, message, sender }: Fields): void {
    let isAnswered = false;
    const sendResponse = (response?: unknown) => {
      if (!isAnswered) send('runtime.reply', { requestId, response });
      isAnswered = true;
    };
    // Each listener has run before the results are looked at. One that returns exactly true keeps
    // the request open and may answer later. Otherwise the request ends here with an empty
    // response, which has no effect if a listener has already answered.
    if (!onMessage.emit(message, sender ?? {}, sendResponse).includes(true)) sendResponse();
  }

  function connect(info?: { name?: string }): object {
    const name = info?.name || '';
    // The random part keeps two ports of the same name apart; `slice(2)` drops the leading "0." of
    // the number.
    const portId = `${id}:${name}:${Math.random().toString(36).slice(2)}`;
    const events = { onMessage: makeEvent(), onDisconnect: makeEvent() };
    const port = {
      name,
      ...events,
      postMessage: (message: unknown) => send('runtime.portMessage', { portId, message }),
      disconnect() {
        send('runtime.portDisconnect', { portId });
        events.onDisconnect.emit(port);
      },
    };
    // Registered before the host hears of the port, so that a message sent back finds it.
    ports.set(portId, { port, ...events });
    send('runtime.connect', { portId, name });
    return port;
  }

  const storageArea = (area: string) => ({
    get: (keys?: unknown) => call('storage.get', { area, keys: normKeys(keys) }),
    set: (items: unknown) => call('storage.set', { area, items }),
    remove: (keys?: unknown) => call('storage.remove', { area, keys: normKeys(keys) }),
    clear: () => call('storage.clear', { area }),
  });

  const api = {
    runtime: {
      id,
      lastError: null,
      // A shallow copy: fields replaced by the caller don't change ours, but nested objects are
      // still shared.
      getManifest: () => ({ ...manifest }),
      // '/a.html' and 'a.html' give the same address, with one slash after the origin.
      getURL: (path?: string) => `${extensionOrigin(id)}/${String(path ?? '').replace(/^\/+/, '')}`,
      sendMessage: (message: unknown) => call('runtime.sendMessage', { message }),
      connect,
      onMessage,
    },
    storage: { local: storageArea('local'), session: storageArea('session'), onChanged },
    action: {
      setBadgeText: caller('action.setBadgeText'),
      setBadgeBackgroundColor: caller('action.setBadgeBackgroundColor'),
      setIcon: caller('action.setIcon'),
      setTitle: caller('action.setTitle'),
      setPopup: caller('action.setPopup'),
      openPopup: () => call('action.openPopup'),
      onClicked,
    },
    alarms: {
      // The name may be left out: `create('tick', { periodInMinutes: 1 })` sends both in one
      // object, while `create({ periodInMinutes: 1 })` gets the name ''. `get` and `clear` use the
      // same empty name when called without one.
      create: (first?: unknown, second?: Fields) =>
        call(
          'alarms.create',
          typeof first === 'string' ? { name: first, ...second } : { name: '', ...(first as Fields) },
        ),
      get: (name?: string) => call('alarms.get', { name: name || '' }),
      getAll: () => call('alarms.getAll'),
      clear: (name?: string) => call('alarms.clear', { name: name || '' }),
      clearAll: () => call('alarms.clearAll'),
      onAlarm,
    },
    i18n: { getUILanguage: () => 'en', getMessage: () => '' },
  };
  const forBackground = {
    tabs: {
      query: caller('tabs.query'),
      create: caller('tabs.create'),
      update: (tabId: unknown, properties?: Fields) => call('tabs.update', { tabId, ...properties }),
      remove: (tabIds: unknown) => call('tabs.remove', { tabIds: Array.isArray(tabIds) ? tabIds : [tabIds] }),
      onUpdated,
    },
    scripting: {
      executeScript: ({ target, files }: Fields = {}) => call('scripting.executeScript', { target, files }),
      insertCSS: caller('scripting.insertCSS'),
      removeCSS: caller('scripting.removeCSS'),
    },
  };
  nameForEngine();
  const value = isBackground ? { ...api, ...forBackground } : api;
  // Plain assignment can't replace the object, but `defineProperty` still can.
  Object.defineProperty(globalThis, 'chrome', { value, configurable: true, enumerable: false, writable: false });

  const take: Record<string, (payload: Fields) => unknown> = {
    'runtime.message': answer,
    'storage.changed': ({ changes, area }) => onChanged.emit(changes, area),
    'runtime.portMessage'({ portId, message }) {
      const known = ports.get(portId as string);
      known?.onMessage.emit(message, known.port);
    },
    'runtime.portDisconnect'({ portId }) {
      const known = ports.get(portId as string);
      // Forgotten before the listeners run, so a message or a second disconnect for this id is
      // ignored from here on.
      ports.delete(portId as string);
      known?.onDisconnect.emit(known.port);
    },
    'action.clicked': ({ tab }) => onClicked.emit(tab),
    'alarms.fired': ({ alarm }) => onAlarm.emit(alarm),
  };
  host.on(EXTENSION_EVENT, (event, payload) => take[event as string]?.(payload as Fields));
}

/** The engine loads our addresses only under its own names for them, so we translate. No other page shares these functions. */
function nameForEngine(): void {
  const { fetch } = globalThis;
  // A `Request` already holds its resolved address, so it passes unchanged. Strings and `URL`
  // objects are translated.
  globalThis.fetch = (input, init) => fetch(input instanceof Request ? input : toEngineAddress(String(input)), init);

  const { setAttribute } = Element.prototype;
  // Defined on the frame's own prototype, where it hides the inherited method, so other elements
  // keep the original.
  HTMLIFrameElement.prototype.setAttribute = function (name, value) {
    setAttribute.call(this, name, /^src$/i.test(name) ? toEngineAddress(String(value)) : value);
  };
  changeWhatIsSet(HTMLIFrameElement.prototype, 'src', (address) => toEngineAddress(String(address)));
  // The parser creates frames from markup without calling the setters above, so their addresses
  // are translated in the text beforehand. In `<iframe id="a" src="b">`, the first group ends
  // after `src="` and the second is `b`. Values that aren't strings pass unchanged.
  for (const markup of [Element.prototype, ShadowRoot.prototype])
    changeWhatIsSet(markup, 'innerHTML', (text) =>
      typeof text === 'string' ? text.replace(/(<iframe\b[^>]*?\ssrc=["']?)([^"'\s>]+)/gi, inFrame) : text,
    );
}

const inFrame = (_all: string, before: string, address: string): string => before + toEngineAddress(address);

/**
 * The prototype itself must define the property, with a setter; an inherited one isn't found. The
 * getter stays, so reading returns the changed value.
 */
function changeWhatIsSet(prototype: object, name: string, change: (value: unknown) => unknown): void {
  const { set, ...rest } = Object.getOwnPropertyDescriptor(prototype, name)!;
  Object.defineProperty(prototype, name, {
    ...rest,
    set(value) {
      set!.call(this, change(value));
    },
  });
}

function makeEvent() {
  // A set, so a listener added twice runs once.
  const listeners = new Set<Listener>();
  return {
    addListener: (listener: unknown) => void (typeof listener === 'function' && listeners.add(listener as Listener)),
    removeListener: (listener: unknown) => void listeners.delete(listener as Listener),
    hasListener: (listener: unknown) => listeners.has(listener as Listener),
    // Returns the listeners' results in the order they were added, which `answer` relies on to
    // find a true. Works on a copy, so listeners may add or remove others meanwhile without
    // changing this round.
    emit: (...args: unknown[]): unknown[] =>
      [...listeners].map((listener) => {
        try {
          return listener(...args);
        } catch (error) {
          reportError(error); // the other listeners still receive the event
          return undefined;
        }
      }),
  };
}

/** The keys that a call asks for. Null means all; for an object of defaults, its keys. */
function normKeys(keys: unknown): string[] | null {
  if (typeof keys === 'string') return [keys];
  // An empty array stays empty and so asks for no keys, unlike null.
  if (Array.isArray(keys)) return keys.map(String);
  return typeof keys === 'object' && keys !== null ? Object.keys(keys) : null;
}
