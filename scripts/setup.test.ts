import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'setup-'));
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test.runIf(process.getuid?.() === 0)('an old engine is updated after refreshing the package lists', () => {
  const program = (name: string, script: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\ncd ${folder}\n${script}\n`, { mode: 0o755 });
  program('chromium', 'echo "Chromium $(/bin/cat version) on Debian"');
  program(
    'apt-get',
    'echo "$*" >> asked\ncase "$*" in *update) touch fresh;; *) test -e fresh && echo 999.0.1.2 > version;; esac',
  );
  writeFileSync(join(folder, 'version'), '150.0.7871.100');
  const setUp = () =>
    spawnSync(
      process.execPath,
      ['-e', `import('${join(import.meta.dirname, 'setup.mjs')}').then((s) => s.main(s.installChromium))`],
      { env: { PATH: `${folder}:/usr/bin:/bin` }, encoding: 'utf8' },
    );
  expect(setUp()).toMatchObject({ status: 0, stderr: '' });
  expect(readFileSync(join(folder, 'version'), 'utf8')).toBe('999.0.1.2\n');
  rmSync(join(folder, 'asked'));
  expect(setUp()).toMatchObject({ status: 0, stdout: '' }); // nothing left to do

  program('apt-get', '');
  program('chromium', 'echo "Chromium 150.0.7871.100"');
  expect(setUp()).toMatchObject({
    status: 1,
    stderr: expect.stringMatching(/^Chromium 150 is too old: .* sources .*\n$/),
  });
});
