/**
 * How much of the page the phone's keyboard leaves visible. On some systems it covers the page, on others the page shrinks. The app says
 * how high the keyboard is, and the engine what is visible.
 */
import { useEffect } from 'react';

/** All in CSS pixels. */
export type KeyboardViewport = {
  innerHeight: number;
  visualHeight: number;
  visualOffsetTop: number;
  /** The keyboard's height as reported by the app; -1 until the app has reported it. */
  hostKeyboard: number;
  /** The page's height without a keyboard. */
  restHeight: number;
};

/** Smaller differences aren't a keyboard: they come from rounding, or from bars that come and go. */
const DEAD_BAND = 4;

export function keyboardViewport(view: KeyboardViewport): {
  kb: number;
  vvh: number;
  keyboardUp: boolean;
  restHeight: number;
} {
  const { innerHeight, visualHeight, visualOffsetTop, hostKeyboard } = view;
  const isTold = hostKeyboard >= 0;
  const unseen = Math.max(0, innerHeight - visualHeight - visualOffsetTop);
  const isDown = hostKeyboard === 0 || (!isTold && unseen === 0);
  const restHeight = isDown ? Math.max(innerHeight, visualHeight) : view.restHeight;
  const free = Math.max(0, restHeight - hostKeyboard);
  const covered = isTold ? Math.max(visualHeight - free, unseen, 0) : unseen;
  return {
    kb: covered > DEAD_BAND ? Math.round(covered) : 0,
    vvh: Math.round(isTold ? Math.min(free, visualHeight) : visualHeight),
    keyboardUp: hostKeyboard > 0 || unseen > 0,
    restHeight,
  };
}

/** Provides the available space to the styles: `--kb`, `--vvh`, and `data-kb` on the document's root. */
export function ViewportVars() {
  useEffect(() => {
    const root = document.documentElement;
    const told = Number.parseFloat(getComputedStyle(root).getPropertyValue('--kbh'));
    let hostKeyboard = Number.isFinite(told) ? Math.max(0, told) : -1;
    let restHeight = innerHeight;
    const apply = () => {
      const { height = innerHeight, offsetTop = 0 } = visualViewport ?? {};
      const next = keyboardViewport({
        innerHeight,
        visualHeight: height,
        visualOffsetTop: offsetTop,
        hostKeyboard,
        restHeight,
      });
      restHeight = next.restHeight;
      root.style.setProperty('--vvh', `${next.vvh}px`);
      root.style.setProperty('--kb', `${next.kb}px`);
      root.toggleAttribute('data-kb', next.keyboardUp);
    };
    const hearKeyboard = (event: Event) => {
      const height: unknown = (event as CustomEvent).detail?.height;
      if (typeof height !== 'number' || !Number.isFinite(height)) return;
      hostKeyboard = Math.max(0, height);
      apply();
    };
    apply();
    const listening = new AbortController();
    const { signal } = listening;
    addEventListener('resize', apply, { signal });
    visualViewport?.addEventListener('resize', apply, { signal });
    visualViewport?.addEventListener('scroll', apply, { signal });
    addEventListener('keyboard-height', hearKeyboard, { signal });
    return () => listening.abort();
  }, []);
  return null;
}
