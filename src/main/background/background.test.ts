import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Platform, TrayItem } from '../../platform/index.ts';
import { BackgroundMode, realAutostartDeps } from './background.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'vantle-home-'));
  vi.stubEnv('QUIB_HOME', home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

function background({ trayWorks = true } = {}) {
  const shown: { tooltip: string; menu: TrayItem[] }[] = [];
  const calls: string[] = [];
  const picture = {
    resize: async (width: number) => {
      calls.push(`icon ${width}`);
      return picture;
    },
    toPng: async () => Uint8Array.of(1),
  };
  const platform = {
    pictures: { fromFile: async () => picture },
    tray: {
      show: async (options: { tooltip: string; menu: TrayItem[] }) => {
        if (!trayWorks) throw new Error('no panel');
        shown.push(options);
      },
      get supported() {
        return trayWorks;
      },
    },
    system: {},
  } as unknown as Platform;
  const recorder = join(home, 'a "b" $HOME 100%.sh');
  writeFileSync(recorder, `#!/bin/sh\nprintf '%s\\n' "$@" > "${home}/started"\n`, { mode: 0o755 });
  const mode = new BackgroundMode({
    openUI: () => calls.push('open'),
    quit: () => calls.push('quit'),
    openBackgroundTasks: () => calls.push('tasks'),
    trayIcon: 'icon.png',
    platform,
    autostart: realAutostartDeps(platform, { program: recorder, args: ['main.ts'] }),
  });
  return { mode, shown, calls };
}

test('when enabled, there is one tray icon, and the browser starts at login', async () => {
  const { mode, shown, calls } = background();
  expect(mode.active).toBe(false);
  mode.setEnabled(true);
  mode.activate();
  await vi.waitFor(() => expect(shown).toHaveLength(1));
  const { menu } = shown[0]!;
  expect(menu.map((item) => ('label' in item ? item.label : '-'))).toEqual([
    'Open quibnet',
    'Background tasks…',
    '-',
    'Quit quibnet',
  ]);
  for (const item of menu) if ('run' in item) item.run();
  expect(calls).toEqual(['icon 18', 'open', 'tasks', 'quit']);

  const entry = join(home, '.config/autostart/quib-vantle.desktop');
  // The desktop first unescapes the value and reads "%%" as a percent sign; the quoting is for the shell.
  const command = /^Exec=(.*)$/m.exec(readFileSync(entry, 'utf8'))![1]!.replaceAll('\\\\', '\\').replaceAll('%%', '%');
  execFileSync('sh', ['-c', command]);
  expect(readFileSync(join(home, 'started'), 'utf8')).toBe('main.ts\n--background\n');

  mode.setEnabled(false);
  expect([existsSync(entry), mode.active]).toEqual([false, true]);
});

test('without a working tray, the browser does not keep running in the background', async () => {
  const { mode } = background({ trayWorks: false });
  mode.setEnabled(true);
  await new Promise((resolve) => setTimeout(resolve, 10)); // an unhandled rejection would fail the test
  expect(mode.active).toBe(false);
});
