/** What web apps offer at this computer's own address: the files of a folder, and sockets. */
import type { OriginGrant } from '../../shared/grants.ts';
import type { Caller } from '../calls/index.ts';
import { endWithRight, gateOf, ownerOf } from '../daemon/index.ts';
import { type Capability, perShell, type Shell } from '../shell/index.ts';
import type { Life } from './life.ts';
import { ServeManager } from './serve-manager.ts';
import { type BridgedSocket, SocketBridge } from './socket-bridge.ts';

/** The servers of each app, by its owner. */
const managers = perShell(() => new Map<string, ServeManager>());
/**
 * The sockets of each app, by its owner. An entry appears with the first connect or listen; the
 * other calls and the topics only look it up, and do nothing if there is none.
 */
const bridges = perShell(() => new Map<string, SocketBridge>());

/**
 * Ties something to one right of the caller: `end` is handed on with a test of whether a grant
 * still includes that right.
 */
const lifeWith =
  (shell: Shell, caller: Caller, right: keyof OriginGrant): Life =>
  (end) =>
    endWithRight(shell, caller, (grant) => Boolean(grant[right]), end);

/**
 * Returns the owner's one manager, creating it on first use. Later calls must get the same one, or
 * `serve.stop` would not find the server that `serve.start` created.
 */
function managerOf(shell: Shell, caller: Caller): ServeManager {
  const owner = ownerOf(caller);
  const manager = managers.of(shell).get(owner) ?? new ServeManager(caller.origin, gateOf(shell));
  managers.of(shell).set(owner, manager);
  return manager;
}

function bridgeOf(shell: Shell, caller: Caller): SocketBridge {
  const owner = ownerOf(caller);
  const bridge = bridges.of(shell).get(owner) ?? new SocketBridge();
  bridges.of(shell).set(owner, bridge);
  return bridge;
}

/**
 * Searches only the bridge of the caller's owner, so an id is never looked up among another
 * owner's sockets.
 */
const socketOf = (shell: Shell, caller: Caller, id: string): BridgedSocket | undefined =>
  bridges.of(shell).get(ownerOf(caller))?.socket(id);

/**
 * Calls act and return at once, while topics report what happens later to the id that a call
 * returned. For example, `net.connect` gives an id, and the topic of the same name tells when that
 * socket is connected.
 */
export const serving: Capability = {
  name: 'servers and sockets of web apps',
  calls: {
    'serve.start'(caller, { dir }, shell) {
      const life = lifeWith(shell, caller, 'serve');
      // An empty `dir` counts as none given.
      return managerOf(shell, caller).serve({ dir: dir || undefined }, (end) => {
        // Two things last as long as the server: the watch on the right and the session's access
        // to this machine. The returned function ends both.
        const stops = [life(end), shell.platform.sessions.letReachThisMachine(caller.origin)];
        return () => {
          for (const stop of stops) stop();
        };
      });
    },
    'serve.stop': (caller, { port }, shell) => managers.of(shell).get(ownerOf(caller))?.unserve(port),

    'net.connect'(caller, { host, port }, shell) {
      // The result is not used, so only an exception refuses the connection. It must come before
      // the bridge opens anything.
      gateOf(shell).checkNet(caller.origin, `${host}:${port}`);
      return { id: bridgeOf(shell, caller).connect(host, port, lifeWith(shell, caller, 'net')) };
    },
    'net.listen'(caller, { port }, shell) {
      // The gate is asked about listening as such; the port plays no part in its answer.
      gateOf(shell).checkNet(caller.origin, 'listen');
      return bridgeOf(shell, caller).listen(port, lifeWith(shell, caller, 'net'));
    },
    'net.write': (caller, { id, data }, shell) => bridges.of(shell).get(ownerOf(caller))?.write(id, data),
    'net.end': (caller, { id }, shell) => bridges.of(shell).get(ownerOf(caller))?.end(id),
    'net.close': (caller, { id }, shell) => bridges.of(shell).get(ownerOf(caller))?.close(id),
  },
  topics: {
    'net.connect': (caller, id, tell, shell) =>
      void socketOf(shell, caller, id)?.connected.then((isConnected) => isConnected && tell({})),
    'net.data': (caller, id, tell, shell) => socketOf(shell, caller, id)?.data.follow((data) => tell({ data })),
    'net.error': (caller, id, tell, shell) =>
      void socketOf(shell, caller, id)?.failed.then((error) => error && tell({ err: error.message })),
    'net.close': (caller, id, tell, shell) => void socketOf(shell, caller, id)?.closed.then(() => tell({})),
    'net.connection': (caller, id, tell, shell) =>
      bridges
        .of(shell)
        .get(ownerOf(caller))
        ?.connections(id)
        ?.follow((socketId) => tell({ socketId })),
  },
};
