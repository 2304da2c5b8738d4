/** What the inspector is told of a page. Everything travels as JSON. */

/** A value of the page in words. Where it has parts, `id` asks for them, as long as the value's document is there. */
export type SeenValue = {
  type: 'text' | 'number' | 'word' | 'function' | 'object' | 'error';
  text: string;
  id?: string;
};
export type SeenPart = { name: string; value: SeenValue; isHidden?: true };
/** `threw`: the value is what went wrong. */
export type Evaluated = { value: SeenValue; threw: boolean };

/** Counts up over all documents that were ever inspected, so that the highest number is the newest. */
type Document = { document: number };

export type ConsoleEntry = Document & {
  seq: number;
  /** "page": the tab went on to the address in `text`. "clear": the page emptied its console. */
  level: 'debug' | 'log' | 'info' | 'warn' | 'error' | 'page' | 'clear';
  values: SeenValue[];
  text: string;
  url: string;
  line: number;
  /** Milliseconds since 1970. */
  time: number;
};

/** In milliseconds. A part that did not take place, such as a connection that was there already, is 0. */
export type Phases = { queued: number; lookup: number; connect: number; send: number; wait: number; receive: number };

/** Told again, with the same id and a later `ts`, whenever more is known of the request. */
export type NetworkEntry = Document & {
  id: string;
  ts: number;
  url: string;
  method: string;
  /** What the page wants it for, as "Document", "Script" or "Fetch". */
  type: string;
  /** The answer's status; 0 until there is one. */
  status: number;
  statusText: string;
  mimeType: string;
  /** Bytes that came over the network. */
  size: number;
  isCached: boolean;
  /** Milliseconds since 1970. */
  start: number;
  duration: number;
  phases: Phases | null;
  requestHeaders: Record<string, string>;
  responseHeaders: Record<string, string>;
  state: 'running' | 'done' | 'failed';
  error: string;
};

export type SeenNode = {
  id: number;
  kind: 'element' | 'text' | 'comment' | 'doctype' | 'document' | 'shadow';
  name: string;
  text: string;
  attributes: [name: string, value: string][];
  /** How many children the node has; `children` holds them once they were asked for. */
  count: number;
  children?: SeenNode[];
};

export type SeenDeclaration = { name: string; value: string; important: boolean; isOverridden: boolean };
export type SeenRule = {
  selector: string;
  /** Where the rule stands: an address with a line, "element", or "browser". */
  source: string;
  /** The element from which the value was inherited, or "". */
  from: string;
  declarations: SeenDeclaration[];
};
export type SeenElement = {
  nodeId: number;
  /** Numbers of the elements around this one, the document first. */
  path: number[];
  name: string;
  /** In pixels of the page as it is seen; all 0 for what takes no room. */
  rect: { x: number; y: number; w: number; h: number };
  rules: SeenRule[];
  computed: [name: string, value: string][];
};

export type Profile = {
  durationMs: number;
  /** The busiest first, by the time spent in the function itself. */
  functions: { name: string; url: string; line: number; selfMs: number }[];
};

/** Bytes in a second; 0 is as fast as it goes. */
export type NetworkPreset = { offline: boolean; latencyMs: number; downloadBps: number; uploadBps: number };
export const NETWORK_THROTTLE_PRESETS: Readonly<Record<string, NetworkPreset>> = {
  online: { offline: false, latencyMs: 0, downloadBps: 0, uploadBps: 0 },
  '4g': { offline: false, latencyMs: 60, downloadBps: 1_125_000, uploadBps: 168_750 },
  '3g': { offline: false, latencyMs: 300, downloadBps: 180_000, uploadBps: 84_000 },
  '2g': { offline: false, latencyMs: 800, downloadBps: 31_250, uploadBps: 12_500 },
  offline: { offline: true, latencyMs: 0, downloadBps: 0, uploadBps: 0 },
};

/** A `value` of null takes the entry away. */
export type StorageChange = { area: 'local' | 'session'; key: string; value: string | null };
export type PageStorage = { origin: string; local: [key: string, value: string][]; session: [string, string][] };
export type SeenCookie = {
  name: string;
  value: string;
  domain: string;
  path: string;
  /** Seconds since 1970. */
  expires?: number;
  httpOnly: boolean;
  secure: boolean;
  sameSite?: 'Strict' | 'Lax' | 'None';
};
export type StorageDump = PageStorage & { cookies: SeenCookie[] };

/** Null is what has not happened, or is not known. */
export type PagePace = {
  url: string;
  ttfbMs: number | null;
  loadMs: number | null;
  fcpMs: number | null;
  lcpMs: number | null;
  cls: number;
  inpMs: number | null;
  longTaskCount: number;
  longTasksMs: number;
  standstills: { startMs: number; durationMs: number }[];
  domNodeCount: number;
  heapUsedMb: number | null;
  heapTotalMb: number | null;
};

/** A tab as the inspector knows it. */
export type InspectTarget = {
  id: string;
  url: string;
  title: string;
  viewport: { w: number; h: number; dpr: number };
  platform: 'desktop';
  isQuibApp: boolean;
  app: { id: string; title: string; icon?: string };
  open: boolean;
};
