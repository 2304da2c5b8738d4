import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { until } from './harness/page.ts';

test('a mail or a call is offered to the user\'s program after a press and a question, and the page stays', async () => {
  const programs = mkdtempSync(join(tmpdir(), 'quib-programs-'));
  const opened = () => existsSync(join(programs, 'opened')) ? readFileSync(join(programs, 'opened'), 'utf8').trim().split('\n') : [];
  writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\necho "$*" >> ${programs}/opened\n`);
  chmodSync(join(programs, 'xdg-open'), 0o755);
  await using app = await startApp({ args: ['--url=https://alpha.test/ways'], env: { PATH: `${programs}:${process.env.PATH}` } });
  const tab = await app.tab('/ways');

  for (const [press, question, address] of [
    [() => tab.click('#mail'), 'Write to ada@alpha.test in your mail program?', 'mailto:ada@alpha.test?subject=Hello'],
    [() => tab.click('#phone'), 'Call +4912345', 'tel:+4912345'],
    [() => tab.click('#mail', { button: 'middle' }), 'Write to', 'mailto:ada@alpha.test?subject=Hello'],
  ] as const) {
    await press();
    const box = await app.page('blank.html');
    await box.until("document.querySelector('h2') && performance.now() > 600");
    expect(await box.text()).toContain(question);
    await box.press('Enter');
    await until(() => opened().at(-1) === address, address);
    await until(async () => await app.questions() === 0, 'the end of the question');
  }
  await tab.click('#strange');
  await tab.run("setTimeout(() => { location.href = 'mailto:nobody@alpha.test'; }, 5500); 0"); // long after the last press
  await new Promise((resolve) => setTimeout(resolve, 6500));
  expect([await tab.url(), await app.questions(), opened().length, (await app.tabs()).length]).toEqual(['https://alpha.test/ways', 0, 3, 1]);
  rmSync(programs, { recursive: true });
});
