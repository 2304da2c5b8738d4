/** Keeps the display awake, for a film or a page that asks for it. */
import { spawn } from 'node:child_process';
import type { PowerSaver } from '../desktop.ts';
import type { Bus } from './bus.ts';

const SERVICE = {
  to: 'org.freedesktop.ScreenSaver',
  path: '/org/freedesktop/ScreenSaver',
  iface: 'org.freedesktop.ScreenSaver',
};

export function createPowerSaver(platform: NodeJS.Platform, bus: Bus | null, { name }: { name: string }): PowerSaver {
  return {
    hold(reason) {
      if (platform === 'darwin') {
        const child = spawn('caffeinate', ['-d', '-w', String(process.pid)], { stdio: 'ignore' }).on('error', () => {});
        return () => void child.kill();
      }
      // If no service answers, there is no screen saver to inhibit either.
      const held = bus
        ?.call({ ...SERVICE, member: 'Inhibit', signature: 'ss', args: [name, reason] })
        .catch(() => null);
      let released = false;
      return () => {
        if (released) return;
        released = true;
        void held
          ?.then((cookie) => cookie && bus?.call({ ...SERVICE, member: 'UnInhibit', signature: 'u', args: cookie }))
          .catch(() => {});
      };
    },
  };
}
