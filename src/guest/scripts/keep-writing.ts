/** Loaded into a page once someone has typed there, or when an earlier page of its tab has left something to fill in. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { Keeper } from '../writing/keeper.ts';

declare global {
  var quibKeeper: Keeper | undefined;
}

const run: PageScripts['keep-writing'] = (left) => {
  globalThis.quibKeeper ??= new Keeper();
  globalThis.quibKeeper.watch();
  globalThis.quibKeeper.giveBack(left);
};
export default run;
