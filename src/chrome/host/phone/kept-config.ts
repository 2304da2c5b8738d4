/**
 * The frame's settings on a phone. The app knows the ad blocker's setting and which groups are collapsed; the page itself remembers what
 * the user does with the sections of the drawer.
 */
import { defaultConfig, isSectionCollapsed, withSectionCollapsed } from '../../../shared/chrome-config.ts';
import type { ChromeConfig } from '../../../shared/records.ts';
import type { NativeDockRecord } from './native.ts';

const KEPT = 'quib.sections';
type Kept = { folded: Record<string, boolean>; sectionModes: ChromeConfig['sectionModes'] };

export class KeptConfig {
  readonly #kept = read();
  current: ChromeConfig;

  constructor() {
    const { folded, sectionModes } = this.#kept;
    this.current = Object.keys(folded).reduce((config, key) => withSectionCollapsed(config, key, folded[key]!), {
      ...defaultConfig,
      sectionModes: { ...defaultConfig.sectionModes, ...sectionModes },
    } as ChromeConfig);
  }

  /** Records what the frame has changed in its settings. */
  changed(change: Partial<ChromeConfig>): void {
    const before = this.current;
    this.current = { ...before, ...change };
    if (!change.collapsedSections && !change.sectionModes) return;
    for (const key of new Set([...before.collapsedSections, ...this.current.collapsedSections])) {
      const isFolded = isSectionCollapsed(this.current, key);
      if (isFolded !== isSectionCollapsed(before, key)) this.#kept.folded[key] = isFolded;
    }
    this.#kept.sectionModes = this.current.sectionModes;
    try {
      localStorage.setItem(KEPT, JSON.stringify(this.#kept));
    } catch {} // without storage, the choice lasts until the next start
  }

  /** What the app reports about a group applies until the user collapses or expands it here. True if the frame must be notified. */
  heard(groups: NativeDockRecord[]): boolean {
    const before = this.current;
    for (const { appId, collapsed } of groups)
      if (
        collapsed !== undefined &&
        !Object.hasOwn(this.#kept.folded, appId) &&
        isSectionCollapsed(this.current, appId) !== collapsed
      )
        this.current = withSectionCollapsed(this.current, appId, collapsed);
    return this.current !== before;
  }
}

function read(): Kept {
  try {
    const { folded, sectionModes } = JSON.parse(localStorage.getItem(KEPT) ?? '{}') as Partial<Kept>;
    const entries = Object.entries(folded ?? {}).filter(([, is]) => typeof is === 'boolean');
    return { folded: Object.fromEntries(entries), sectionModes: sectionModes ?? {} };
  } catch {
    return { folded: {}, sectionModes: {} };
  }
}
