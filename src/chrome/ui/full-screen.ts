const LOOK_MS = 200;

/**
 * A full-screen page is above everything else in the window and gets every click. Whatever needs an answer keeps pages from that, or it
 * would have the keyboard without anyone seeing it. Call the returned function once it has closed. `isHere`: a question may wait in another
 * tab, where it doesn't concern the page in front.
 */
export function keepOutOfFullScreen(isHere = () => true): () => void {
  const look = () => {
    if (document.fullscreenElement && isHere()) void document.exitFullscreen().catch(() => {}); // already leaving full screen
  };
  look();
  // The page may have asked for both at once, and Chromium 156 drops the request while a page is still entering full screen.
  const timer = setInterval(look, LOOK_MS);
  return () => clearInterval(timer);
}
