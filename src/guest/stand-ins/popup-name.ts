import { AWAY } from '../../shared/guest-wire.ts';
import { standInValue } from '../stand-in.ts';

/** Other tabs must not always find a popup by its name (`popup-names.ts`). Its own scripts notice nothing of that. */
export function keepPopupName(): void {
  if (window.top !== window || !(window.opener || window.name.startsWith(AWAY))) return;
  const { apply } = Reflect;
  const { slice, startsWith } = String.prototype;
  standInValue(
    window,
    'name',
    (engine) =>
      function () {
        const name = apply(engine, this, []);
        return apply(startsWith, name, [AWAY]) ? apply(slice, name, [AWAY.length]) : name;
      },
  );
}
