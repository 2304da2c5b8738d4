/**
 * Where the devices of a user find each other. It passes on what they say until they have their own connection, and only between devices
 * of the same account. A device is found at the site where it has registered: the service's own, or an app's.
 */
import { type Line, Lines } from './lines.ts';
import type { Store } from './store.ts';

/** `id` is the device's id for a host, and generated for a client. */
type Party = Line & { id: string; isHost: boolean };

export function rendezvous(store: Store, name: string): Lines {
  const parties = new Set<Party>();
  let clients = 0;
  return new Lines({
    ...{ store, name },
    serves: (path) => path === '/rpc',
    join(line) {
      const { params, account, site, origin } = line;
      const isHost = params.get('isHost') === 'true';
      const party = { ...line, isHost, id: isHost ? (params.get('deviceId') ?? '') : `client-${++clients}` };
      const others = (areHosts: boolean) =>
        [...parties].filter(
          (one) => one.isHost === areHosts && one.account.userId === account.userId && one.site === site,
        );
      parties.add(party);
      line.gone(() => parties.delete(party));
      line.hear((frame) => {
        if ('ask' in frame) {
          const hosts = others(true).map(({ id, params: own }) => ({
            deviceId: id,
            deviceLabel: own.get('deviceLabel') ?? '',
          }));
          const isKnown = frame.name === 'presence:query';
          line.say({
            answer: frame.ask,
            ...(isKnown ? { result: { hosts } } : { error: 'There is no such request.' }),
          });
        } else if ('emit' in frame && /^rtc:\w+$/.test(frame.emit)) {
          const { to, ...rest } = (frame.data ?? {}) as { to?: unknown };
          const other = others(!isHost).find(({ id }) => id === to);
          if (other) other.say({ emit: frame.emit, data: { ...rest, from: party.id, ...(!isHost && { origin }) } });
          else if (frame.emit === 'rtc:offer')
            line.say({ emit: 'rtc:error', data: { from: to, reason: 'That computer is not online.' } });
        }
      });
    },
  });
}
