/** What happens with extensions, for their developers. With `QUIB_EXT_DEBUG=1`, it also says what does not happen, and why. */
import type { Contents } from '../../platform/index.ts';
import { extensionWorld } from '../../shared/extensions.ts';
import { log } from '../base/ulog.ts';
import type { ExtensionRegistry } from './registry.ts';

const FIRST_WORLD = 1000;

export const isDebugging = (): boolean => process.env.QUIB_EXT_DEBUG === '1';

/** Numbers worlds by the order of all ids, so that they are the same on every page and in every account. */
export function logInjections(page: Contents, registry: ExtensionRegistry): void {
  page.on('worlds-apart', ({ url, worlds }) => {
    const ids = registry
      .all()
      .map(({ entry }) => entry.id)
      .sort();
    const injected = ids.flatMap((id, index) =>
      worlds.includes(extensionWorld(id)) ? [`${id.slice(0, 8)}(world ${FIRST_WORLD + index})`] : [],
    );
    if (injected.length > 0) log(`[ext] injecting ${injected.join(', ')} into ${url}`);
    else if (isDebugging()) log(`[ext] no bundle matches ${url}`);
  });
}
