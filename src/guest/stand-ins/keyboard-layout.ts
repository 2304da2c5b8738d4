/**
 * Games and editors name keys by their labels. For embedded pages, the engine's list of labels is empty, so this one answers from the
 * real list.
 */
import { KEYBOARD_LAYOUT } from '../../shared/page-questions.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { standIn, standInValue } from '../stand-in.ts';

type Layout = Map<string, string>;
type Keyboard = { getLayoutMap(): Promise<Layout> };

export function tellKeyboardLayout(host: PageHost): void {
  const { Keyboard, KeyboardLayoutMap } = globalThis as {
    Keyboard?: { prototype: Keyboard };
    KeyboardLayoutMap?: { prototype: Layout };
  };
  if (!Keyboard || !KeyboardLayoutMap) return;
  const layouts = new WeakMap<Layout, Layout>();
  standIn(
    Keyboard.prototype,
    'getLayoutMap',
    (engine) =>
      async function () {
        const layout = await engine.call(this);
        const keys = (await host.invoke(KEYBOARD_LAYOUT).catch(() => [])) as [string, string][];
        if (layout.size === 0) layouts.set(layout, new Map(keys));
        return layout;
      },
  );
  const { prototype } = KeyboardLayoutMap;
  standInValue(
    prototype,
    'size',
    (engine) =>
      function () {
        return layouts.get(this)?.size ?? engine.call(this);
      },
  );
  for (const name of ['get', 'has', 'keys', 'values', 'entries', 'forEach', Symbol.iterator] as const)
    standIn(
      prototype,
      name,
      (engine: (...given: never[]) => unknown) =>
        function (this: Layout, ...given: never[]) {
          const known = layouts.get(this);
          return known ? (known[name] as typeof engine)(...given) : engine.apply(this, given);
        } as never,
    );
}
