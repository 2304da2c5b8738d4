/**
 * Frames of other sites have their cookies here, yet Chromium 156 refuses every request for them, and embedded sign-ins give up. So the
 * request is granted here. A handle for other storage can only come from the engine.
 */
import { standIn } from '../stand-in.ts';

type Wish = { cookies?: boolean };

export function giveFramesTheirCookies(): void {
  const asked = Document.prototype as { requestStorageAccess?: (types?: Wish) => Promise<unknown> };
  standIn(
    asked,
    'requestStorageAccess',
    (engine) =>
      async function (types) {
        const wantsCookies = !types || (types.cookies === true && Object.keys(types).length === 1);
        if (!wantsCookies || !(await document.hasStorageAccess())) return engine.call(this, types);
        return undefined;
      },
  );
}
