// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { PageWishes } from './page-wishes.ts';

test('a question of a closed page is answered only while its element is there, or the engine would crash the window', () => {
  const element = document.createElement('div');
  let isThere = true;
  const guest = { element, token: '', isThere: () => isThere, press() {}, tell() {}, isAsking: async () => true };
  new PageWishes(guest).rests = true;
  let answers = 0;
  const ask = () => element.dispatchEvent(Object.assign(new Event('dialog'), { dialog: { cancel: () => answers++ } }));
  ask();
  isThere = false;
  ask();
  expect(answers).toBe(1);
});
