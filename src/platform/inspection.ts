/** A look into one page, as developers have it. It slows the page a little, and ends with `end` or with the page. */
import type {
  ConsoleEntry,
  Evaluated,
  NetworkEntry,
  NetworkPreset,
  Profile,
  SeenElement,
  SeenNode,
  SeenPart,
} from '../shared/inspected.ts';
import type { Source } from './events.ts';

export type InspectionEvents = {
  console: [ConsoleEntry];
  network: [NetworkEntry];
  /** The document differs from the one last returned. */
  changed: [];
  /** The user clicked an element, which ends picking. */
  picked: [nodeId: number];
  ended: [];
};
export type Pointed = { nodeId?: number; selector?: string };

export interface Inspection extends Source<InspectionEvents> {
  readonly ended: boolean;
  /** The entries with a higher number than this one, including those of an earlier page. */
  consoleSince(seq: number): ConsoleEntry[];
  /** Requests with news since this time. */
  networkSince(ts: number): NetworkEntry[];
  evaluate(expression: string, options: { awaitPromise: boolean; replMode: boolean }): Promise<Evaluated>;
  expand(valueId: string): Promise<SeenPart[]>;
  /** The document down to `depth`, and deeper for nodes that are `open`. */
  document(depth: number, open: number[]): Promise<SeenNode>;
  element(pointed: Pointed): Promise<SeenElement>;
  highlight(nodeId: number | null): Promise<void>;
  pick(enabled: boolean): Promise<void>;
  profile(ms: number): Promise<Profile>;
  setCacheDisabled(disabled: boolean): void;
  /** Everything comes from the servers from now on, past the cache and service workers. */
  passCaches(): void;
  setThrottle(preset: NetworkPreset): void;
  end(): void;
}
