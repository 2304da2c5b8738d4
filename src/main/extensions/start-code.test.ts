/*
 * Two scripts are combined with startCode and run in a fresh vm context, and further scripts run
 * there to see which names reach them.
 */
import { createContext, runInContext } from 'node:vm';
import { expect, test } from 'vitest';
import { startCode } from './start-code.ts';

test('later start scripts can use what earlier ones declared, and nobody else can', () => {
  const texts = [
    "'use strict'; const { a, b: [c] } = { a: 1, b: [2] }; class Tool { own = 3; } // no line end",
    'function add(inner) { let hidden = inner; return hidden + c; } var late; late = add(a); const readLate = () => late; for (let i = 0; i < 1; i++) { var deep = i; }',
  ];
  const world = createContext({ quibStarts: (_index: number, run: () => void) => run() });
  runInContext(startCode(0, texts), world);
  const seen = '[a, c, new Tool().own, add(5), late, deep, typeof inner, typeof hidden, typeof i, typeof b].join()';
  expect(runInContext(seen, world)).toBe('1,2,3,7,3,0,undefined,undefined,undefined,undefined');
  expect(runInContext('late = 8; [late, readLate()].join()', world)).toBe('8,8');
  // A later script can declare the same name again because the shared property is configurable.
  expect(runInContext('const a = 7; a', world)).toBe(7);
  // Each `let x;` parses alone but not combined; the last text would fit the wrapper but fails to
  // parse alone.
  expect([startCode(0, ['let x;', 'let x;']), startCode(0, ['}); evil(); (function () {'])]).toEqual(['', '']);
});
