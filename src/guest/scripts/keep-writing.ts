/** Loaded into a page once someone has typed there. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { Keeper } from '../writing/keeper.ts';

declare global {
  var quibKeeper: Keeper | undefined;
}

const run: PageScripts['keep-writing'] = () => {
  globalThis.quibKeeper ??= new Keeper();
  globalThis.quibKeeper.watch();
};
export default run;
