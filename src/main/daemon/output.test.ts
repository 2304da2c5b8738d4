import { Readable } from 'node:stream';
import { setImmediate as turn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { Output } from './output.ts';

test('a slow reader pauses the program, and output missed by one document reaches the next', async () => {
  let written = 0;
  const program = new Readable({
    read() {
      if (written === 10_000_000) return void this.push(null);
      this.push(String(written).padEnd(10_000));
      written += 10_000;
    },
  });
  const output = new Output(program);
  const first = Promise.withResolvers<boolean>();
  output.follow(() => first.promise);
  for (let count = 0; count < 2000; count++) await turn();
  expect(written).toBeLessThan(1_500_000);

  let heard = '';
  first.resolve(false);
  output.follow((text) => {
    heard += text;
  });
  await output.ended;
  expect(heard.trim().split(/ +/).map(Number)).toEqual(Array.from({ length: 1000 }, (_, index) => index * 10_000));
});
