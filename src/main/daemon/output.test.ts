import { Readable } from 'node:stream';
import { setImmediate as turn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { Output } from './output.ts';

test('a slow reader holds the program, and what a page did not hear any more its next document does', async () => {
  let written = 0;
  const program = new Readable({
    read() {
      if (written === 10_000_000) return void this.push(null);
      written += 10_000;
      this.push('x'.repeat(10_000));
    },
  });
  const output = new Output(program);
  const first = Promise.withResolvers<boolean>();
  output.follow(() => first.promise);
  for (let count = 0; count < 2000; count++) await turn();
  expect(written).toBeLessThan(1_500_000);

  let heard = 0;
  first.resolve(false);
  output.follow((text) => {
    heard += text.length;
  });
  await output.ended;
  expect(heard).toBe(10_000_000);
});
