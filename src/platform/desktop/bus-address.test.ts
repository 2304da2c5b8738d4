import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { isBusSilent, NO_BUS } from './bus-address.ts';
import { installed, startPrivateBus } from './testing/private-bus.ts';

test('a message bus that accepts connections but never answers is detected', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'silent-'));
  const silent = createServer(() => {}).listen(join(folder, 'bus'));
  try {
    expect(await isBusSilent(`unix:path=${folder}/bus`, { patience: 300 })).toBe(true);
    for (const address of [null, NO_BUS, 'unix:tmpdir=/tmp', `unix:path=${folder}/none`])
      expect(await isBusSilent(address)).toBe(false);
    if (!installed('dbus-daemon')) return;
    const real = await startPrivateBus();
    expect(await isBusSilent(real.address).finally(() => real.stop())).toBe(false);
  } finally {
    silent.close();
    rmSync(folder, { recursive: true, force: true });
  }
});
