/** Making the engine of a hundred thousand rules takes seconds. */
import { FiltersEngine } from '@ghostery/adblocker';

export const run = (texts: string[]): Uint8Array =>
  FiltersEngine.parse(texts.join('\n'), { enableOptimizations: false }).serialize();
