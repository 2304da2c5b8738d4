import { isPageGone, type Picture, type Window } from '../../platform/index.ts';

/** A picture of the whole window. Popups float inside the chrome page, so they are in it. */
export async function captureShellWithChildren(window: Window): Promise<Picture | null> {
  if (window.destroyed) return null;
  try {
    const picture = await window.contents.capture();
    return picture.empty ? null : picture;
  } catch (error) {
    if (isPageGone(error)) return null;
    throw error;
  }
}
