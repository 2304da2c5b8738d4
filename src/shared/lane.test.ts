/*
 * Connects two lanes directly, so `say` resolves only after a real question and its
 * acknowledgment.
 */
import { expect, test } from 'vitest';
import { Lane } from './lane.ts';

test('long messages arrive complete and in order, and the sender gets a confirmation', async () => {
  const heard: string[] = [];
  const isWhole: boolean[] = [];
  const there: Lane = new Lane(
    (text) => here.heard(text),
    (text) => heard.push(text),
  );
  const here: Lane = new Lane(
    (text) => {
      isWhole.push(text.isWellFormed()); // a socket corrupts half a character
      there.heard(text);
    },
    () => {},
  );
  // The leading "x" shifts the pairs, so character 66,000 is a first half and the part must end at
  // 65,999.
  const said = ['[1]', `x${'🌍'.repeat(100_000)}`, '[2]', '🌍'.repeat(50_000), '[3]'];
  await Promise.all(said.map((text) => here.say(text)));
  expect(heard).toEqual(said);
  expect(isWhole).not.toContain(false);
});
