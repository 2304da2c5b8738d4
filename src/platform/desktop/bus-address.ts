/** Where the desktop's message bus is, and whether anybody is there. Small, since it is asked before the engine starts. */
import { connect, type Socket } from 'node:net';

/** The address for programs that we start: no bus at all. Without an address, they would look for one themselves. */
export const NO_BUS = 'disabled:';
const ANSWER_MS = 3000;

/** The session bus named in the environment; null if there is none. */
export function sessionAddress(env: Record<string, string | undefined>): string | null {
  return env.DBUS_SESSION_BUS_ADDRESS || (env.XDG_RUNTIME_DIR ? `unix:path=${env.XDG_RUNTIME_DIR}/bus` : null);
}

export function socketPath(addresses: string): string {
  for (const address of addresses.split(';')) {
    const [transport, rest = ''] = address.split(/:(.*)/s);
    if (transport !== 'unix') continue;
    const fields = Object.fromEntries(
      rest.split(',').map((field) => field.split(/=(.*)/s).slice(0, 2).map(decodeURIComponent)),
    );
    if (fields.path) return fields.path;
    if (fields.abstract) return `\0${fields.abstract}`;
  }
  throw new Error(`No way to reach a message bus at "${addresses}"`);
}

/**
 * The variables of buses that don't respond and must be avoided. The engine also asks the system bus, and loads no page until that has
 * answered.
 */
export async function silentBuses(env: Record<string, string | undefined>): Promise<string[]> {
  const buses = {
    DBUS_SESSION_BUS_ADDRESS: sessionAddress(env),
    DBUS_SYSTEM_BUS_ADDRESS: env.DBUS_SYSTEM_BUS_ADDRESS || 'unix:path=/run/dbus/system_bus_socket',
  };
  const looks = Object.entries(buses).map(async ([name, address]) => ((await isBusSilent(address)) ? [name] : []));
  return (await Promise.all(looks)).flat();
}

/**
 * A bus that accepts connections but never answers. The engine would wait for it before each window, for more than a minute (seen in 156).
 * A missing bus does no harm.
 */
export async function isBusSilent(address: string | null, { patience = ANSWER_MS } = {}): Promise<boolean> {
  let socket: Socket;
  try {
    socket = connect(socketPath(address ?? ''));
  } catch {
    return false;
  }
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const timer = setTimeout(() => resolve(true), patience);
  socket.on('error', () => {}).on('close', () => resolve(false)); // nobody is there
  socket.on('data', () => resolve(false));
  socket.write('\0AUTH\r\n'); // asks for the supported authentication methods
  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    socket.destroy();
  }
}
