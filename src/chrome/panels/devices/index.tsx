/** The user's devices: what is open on each, and what can be sent there or opened here. */
import { ChevronRight, MonitorOff } from 'lucide-react';
import { useState } from 'react';
import type { DeviceList, DeviceSession } from '../../../shared/bridge/sync.ts';
import '../../dialogs/dialogs.css';
import '../panels.css';
import { DeviceView } from './device-view.tsx';
import './devices.css';
import { Pairing } from './pairing.tsx';
import { useDevices } from './use-devices.ts';

/** A device heard from within this time is online: each reports every 20 seconds. */
const ONLINE_MS = 60_000;
/**
 * A platform that is not listed here is shown by its raw id, see factsOf.
 */
const PLATFORMS: Record<string, string> = {
  android: 'Android',
  ios: 'iPhone',
  linux: 'Linux',
  mac: 'macOS',
  win: 'Windows',
};

/**
 * Picks one of five states, and the order of the checks matters: nothing yet, unpaired,
 * unavailable, one device, the list. The hooks stay above the first return, as React needs the
 * same ones in each render.
 */
export function Devices() {
  const { list, refresh } = useDevices();
  const [viewedId, setViewedId] = useState<string | null>(null);
  // The device whose view was left last. Its button in the list takes the focus when the user
  // comes back.
  const [lastId, setLastId] = useState<string | null>(null);
  // Null only until the first answer. If that request fails, useDevices supplies a list that is
  // not enabled, which leads to Unavailable instead of a panel that stays blank.
  if (!list) return <div className="panel-page devices" data-id="devices-panel" />;
  // Comes before the check of enabled, so that an unpaired device gets the pairing page whatever
  // that flag says.
  if (list.hindrance === 'unpaired')
    return <Pairing code={list.code ?? ''} isRefused={list.reason === 'refused'} onAsked={refresh} />;
  if (!list.enabled) return <Unavailable list={list} />;

  const { sessions, selfId, hindrance, error } = list;
  const view = (id: string | null) => {
    // viewedId is still the value from this render. Going back from device A therefore stores A
    // here, while opening a device from the list stores null.
    setLastId(viewedId);
    setViewedId(id);
  };
  // The key makes a new DeviceView for each device. Without it, useDeviceTabs would keep the
  // loader it created for the first one. A device that drops out of the list stays open, with its
  // id as the title.
  if (viewedId !== null)
    return (
      <DeviceView
        key={viewedId}
        sessionId={viewedId}
        title={titleOf(viewedId, list)}
        isSelf={viewedId === selfId}
        onBack={() => view(null)}
        onShutDown={refresh}
      />
    );
  return (
    <div className="panel-page devices" data-id="devices-panel">
      <div className="panel-tools">
        <span>{count(sessions.length, 'device')}</span>
        <span className="spacer" />
        <button type="button" className="button" onClick={() => void refresh()}>
          Refresh
        </button>
      </div>
      {hindrance === 'offline' || error ? (
        <p className="panel-empty" role="status">
          {sessions.length > 0
            ? 'No connection to the service. This is the last known state.'
            : 'No connection to the service. Your devices will appear here as soon as there is one.'}
        </p>
      ) : sessions.length === 0 ? (
        <p className="panel-empty">No devices yet. Sign in on another device to browse its live dock.</p>
      ) : null}
      {onlineFirst(sessions).map(({ session, isOnline }) => (
        <button
          type="button"
          key={session.sessionId}
          className="panel-open device"
          // biome-ignore lint/a11y/noAutofocus: back from a device, the keyboard is where it was
          autoFocus={session.sessionId === lastId}
          onClick={() => view(session.sessionId)}
        >
          <span className={`device-dot ${isOnline ? 'online' : ''}`} data-tip={isOnline ? 'Online' : 'Offline'}>
            <span className="sr-only">{isOnline ? 'Online' : 'Offline'}</span>
          </span>
          <span className="panel-text">
            <span className="cut" dir="auto">
              {titleOf(session.sessionId, list)}
            </span>
            <small className="cut">{factsOf(session)}</small>
          </span>
          <ChevronRight size={14} aria-hidden />
        </button>
      ))}
    </div>
  );
}

/** Puts reachable devices first. Their clocks differ, so each device is compared with the one seen last, which is usually this one. */
export function onlineFirst(sessions: DeviceSession[]): { session: DeviceSession; isOnline: boolean }[] {
  // The 0 covers an empty list, for which Math.max would return -Infinity.
  const newest = Math.max(0, ...sessions.map(({ lastSeen }) => lastSeen));
  // With the newest at 200,000, a device last seen at 140,001 is online (59,999 ms apart) and one
  // at 140,000 is not. A lastSeen of 0 is offline even if no other device has a later time.
  const all = sessions.map((session) => ({
    session,
    isOnline: session.lastSeen > 0 && newest - session.lastSeen < ONLINE_MS,
  }));
  // Each half keeps the order in which the devices came.
  return [...all.filter(({ isOnline }) => isOnline), ...all.filter(({ isOnline }) => !isOnline)];
}

/**
 * An unknown id is returned whole, while a known device without a name gets the first eight
 * characters of its id.
 */
export function titleOf(sessionId: string, { sessions, selfId }: DeviceList): string {
  const session = sessions.find((one) => one.sessionId === sessionId);
  if (!session) return sessionId;
  return `${session.name || sessionId.slice(0, 8)}${sessionId === selfId ? ' (this device)' : ''}`;
}

/**
 * A Mac with one tab and no tasks gives "macOS · 1 tab"; two tasks add " · 2 tasks". Zero tabs are
 * still mentioned, zero tasks are not.
 */
export const factsOf = ({ platform, warmTabs, bgTasks }: DeviceSession): string =>
  [PLATFORMS[platform] ?? platform, count(warmTabs, 'tab'), ...(bgTasks > 0 ? [count(bgTasks, 'task')] : [])].join(
    ' · ',
  );

/**
 * Only for words that form their plural with an s: 0 devices, 1 device, 2 devices.
 */
const count = (number: number, what: string) => `${number.toLocaleString()} ${what}${number === 1 ? '' : 's'}`;

/**
 * Only a missing keyring gets instructions of its own. Any other cause, including a list that
 * could not be loaded, ends in the hint to sign in.
 */
function Unavailable({ list: { hindrance } }: { list: DeviceList }) {
  return (
    <div className="nothing devices" data-id="devices-panel">
      <MonitorOff size={22} aria-hidden />
      {hindrance === 'no-keyring' ? (
        <>
          <strong>This device has no keyring, so it can’t sync.</strong>
          <p>
            What your devices share is encrypted with a key in your system’s keyring. Install one, such as
            gnome-keyring, or unlock yours, then restart the browser. Until then, nothing leaves this device.
          </p>
        </>
      ) : (
        <p>
          Devices aren't available right now. Sign in to browse their live docks and explicitly copy tabs between them.
        </p>
      )}
    </div>
  );
}
