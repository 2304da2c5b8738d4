import { expect, test } from 'vitest';
import { careFrom } from './care.ts';

test('rapid clicks never answer a prompt, but a click after a pause does', () => {
  const isMeant = careFrom(1000);
  const presses = [900, 1200, 1500, 1800, 2100, 2500, 3000];
  expect(presses.filter(isMeant)).toEqual([3000]);
});
