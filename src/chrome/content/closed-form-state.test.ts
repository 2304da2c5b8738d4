// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import { buildClosedFormCaptureScript, buildClosedFormRestoreScript } from './closed-form-state.ts';

const run = (script: string) => new Function(`return ${script}`)();
const safe = 'data-quib-restore="safe"';
const at = (path: string) =>
  (window as unknown as { happyDOM: { setURL(url: string): void } }).happyDOM.setURL(`https://site.test${path}`);
const values = () => [...document.querySelectorAll<HTMLInputElement>('input, textarea')].map(({ value }) => value);

beforeEach(() => at('/notes'));

test('only marked, harmless-looking fields are remembered', () => {
  document.body.innerHTML = `
    <input value="not marked"> <input ${safe} type="password" value="secret"> <input ${safe} name="card-number" value="name">
    <input ${safe} autocomplete="off" value="off"> <form action="/login"><input ${safe} value="login form"></form>
    <input ${safe} value="4111 1111 1111 1111"> <input ${safe} type="url" value="https://x.test/?token=1"> <input ${safe} name="spinning" value="kept">
    <textarea ${safe}>also\nkept</textarea> <input ${safe} id="second" name="pin" value="1234">`;
  expect(run(buildClosedFormCaptureScript())).toEqual({
    url: 'https://site.test/notes',
    controls: [
      { ordinal: 7, kind: 'text', value: 'kept' },
      { ordinal: 8, kind: 'textarea', value: 'also\nkept' },
    ],
  });
  at('/checkout/notes');
  expect(run(buildClosedFormCaptureScript())).toBeNull();
});

test('values are restored up to the first field that does not match', () => {
  document.body.innerHTML = `<input ${safe}><input type="password"><input ${safe}>`;
  const control = (ordinal: number, value: string) => ({ ordinal, kind: 'text' as const, value });
  const state = {
    url: 'https://site.test/notes',
    controls: [control(0, '</script>'), control(1, 'no'), control(2, 'no')],
  };
  expect(run(buildClosedFormRestoreScript(state))).toBe(false);
  expect(values()).toEqual(['</script>', '', '']);
  expect(run(buildClosedFormRestoreScript({ ...state, url: 'https://site.test/other' }))).toBe(false);
});
