import { expect, test } from 'vitest';
import { PAGE_READY_CAP_MS, PAGE_READY_PROBE_JS } from './page-ready-probe.ts';

test('the probe is a single expression that can be embedded in strings of other languages', () => {
  expect(PAGE_READY_PROBE_JS).toMatch(/^new Promise\(/);
  expect(PAGE_READY_PROBE_JS).not.toMatch(/[$`]|\\\(/);
  expect(PAGE_READY_PROBE_JS).toContain(String(PAGE_READY_CAP_MS));
  expect(() => new Function(`return (${PAGE_READY_PROBE_JS})`)).not.toThrow();
});
