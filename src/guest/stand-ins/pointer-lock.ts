/**
 * Chromium 156 never lets embedded pages lock the mouse, whatever the user says. The window's own page locks it instead and passes on
 * its events, which become the page's own events again here.
 */
import { FREE_POINTER, LOCK_POINTER, LOCKED_INPUT, type LockedInput } from '../../shared/page-questions.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { seenFrom } from '../seen-from.ts';
import { standIn, standInValue } from '../stand-in.ts';

const POINTER_EVENTS: Record<string, string> = {
  mousemove: 'pointermove',
  mousedown: 'pointerdown',
  mouseup: 'pointerup',
};

export function offerPointerLock(host: PageHost): void {
  let holder: Element | null = null;
  const hold = (element: Element | null) => {
    if (element === holder) return;
    holder = element;
    document.dispatchEvent(new Event('pointerlockchange', { bubbles: true }));
  };

  standIn(
    Element.prototype,
    'requestPointerLock',
    () =>
      async function () {
        if (holder) return hold(this);
        const isLocked = (await host.invoke(LOCK_POINTER).catch(() => false)) === true;
        if (isLocked && this.isConnected) return hold(this);
        if (isLocked) host.send(FREE_POINTER);
        document.dispatchEvent(new Event('pointerlockerror', { bubbles: true }));
        throw new DOMException('The mouse was not given to this page.', 'NotAllowedError');
      },
  );
  standIn(
    Document.prototype,
    'exitPointerLock',
    (engine) =>
      function () {
        engine.call(this);
        if (holder) host.send(FREE_POINTER);
      },
  );
  for (const { prototype } of [Document, ShadowRoot])
    standInValue(
      prototype as DocumentOrShadowRoot,
      'pointerLockElement',
      () =>
        function () {
          return seenFrom(this as Document | ShadowRoot, holder);
        },
    );

  host.on(LOCKED_INPUT, (news) => {
    const input = news as LockedInput;
    if ('state' in input) {
      if (input.state === 'free') hold(null);
      return;
    }
    const common = { bubbles: true, cancelable: true, composed: true, view: window };
    if ('key' in input) {
      const target = holder && (document.activeElement ?? document.body);
      return void target?.dispatchEvent(new KeyboardEvent(input.key.type, { ...input.key, ...common }));
    }
    const { type, ...act } = input.mouse;
    const init = { ...act, ...common, clientX: innerWidth / 2, clientY: innerHeight / 2 };
    if (type === 'wheel') return void holder?.dispatchEvent(new WheelEvent(type, init));
    const pointer = { ...init, pointerId: 1, pointerType: 'mouse', isPrimary: true };
    holder?.dispatchEvent(new PointerEvent(POINTER_EVENTS[type]!, pointer));
    holder?.dispatchEvent(new MouseEvent(type, init)); // the page may release the pointer during any of these events
    if (type === 'mouseup') holder?.dispatchEvent(new MouseEvent(init.button === 0 ? 'click' : 'auxclick', init));
  });
}
