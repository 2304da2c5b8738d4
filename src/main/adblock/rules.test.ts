import { expect, test } from 'vitest';
import { run } from './compile-lists.thread.ts';
import { openEngine, type RequestKind } from './engine.ts';

const page = 'https://news.test/';

test.each<[rule: string, url: string, blocked: RequestKind[]]>([
  ['||tracker.test^', 'https://tracker.test/', ['image']],
  ['||ads.test^$popup,third-party', 'https://ads.test/', ['popup']],
  ['||ads.test^$document', 'https://ads.test/', ['document', 'popup']],
  ['||ads.test^$all\n@@||ads.test/fair^', 'https://ads.test/fair/', []],
  ['/banner*.gif', 'https://news.test/banner/1.gif', ['image']],
])('%s blocks only what it names', (rule, url, blocked) => {
  const engine = openEngine(run([rule]));
  const kinds: RequestKind[] = ['image', 'document', 'popup'];
  expect(kinds.filter((kind) => engine.blocks(url, page, kind))).toEqual(blocked);
});

test('filter rules can only hide and block, and none of their patterns is slow to match', () => {
  const engine = openEngine(
    run([
      `news.test##.ad
news.test##input[value^="a"]:style(background: url(https://spy.test/a))
news.test##.x {} input[value^="a"] { background: url(https://spy.test/a) } .y
/^(.+)+$/
/(?:a|a)*b/$document
a*a*a*a*b`,
    ]),
  );
  expect(engine.styles(page)).toBe('.ad { display: none !important; }');
  const long = `https://news.test/?${'a'.repeat(1_000_000)}`;
  const start = performance.now();
  for (const kind of ['image', 'document'] as const) expect(engine.blocks(long, page, kind)).toBe(false);
  expect(performance.now() - start).toBeLessThan(2000); // otherwise it takes forever
});
