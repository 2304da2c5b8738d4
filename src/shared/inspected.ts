/** What the inspector is told of a page. Everything travels as JSON. */

/** A value in the page, as text. If it has parts, `id` can be used to request them while the value's document exists. */
export type SeenValue = {
  type: 'text' | 'number' | 'word' | 'function' | 'object' | 'error';
  text: string;
  id?: string;
};
export type SeenPart = { name: string; value: SeenValue; isHidden?: true };
/** `threw`: the value is the error that was thrown. */
export type Evaluated = { value: SeenValue; threw: boolean };

/** Increases across all inspected documents, so the highest number is the newest. */
type Document = { document: number };

export type ConsoleEntry = Document & {
  seq: number;
  /** "page": the tab navigated to the address in `text`. "clear": the page cleared its console. */
  level: 'debug' | 'log' | 'info' | 'warn' | 'error' | 'page' | 'clear';
  values: SeenValue[];
  text: string;
  url: string;
  line: number;
  /** Milliseconds since 1970. */
  time: number;
};

/** In milliseconds. A phase that did not occur, such as connecting over an existing connection, is 0. */
export type Phases = { queued: number; lookup: number; connect: number; send: number; wait: number; receive: number };

/** Sent again, with the same id and a later `ts`, whenever more is known about the request. */
export type NetworkEntry = Document & {
  id: string;
  ts: number;
  url: string;
  method: string;
  /** What the page uses it for, such as "Document", "Script", or "Fetch". */
  type: string;
  /** The response's status; 0 until there is one. */
  status: number;
  statusText: string;
  mimeType: string;
  /** Bytes received over the network. */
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
  /** How many children the node has; `children` contains them once they have been requested. */
  count: number;
  children?: SeenNode[];
};

export type SeenDeclaration = { name: string; value: string; important: boolean; isOverridden: boolean };
export type SeenRule = {
  selector: string;
  /** Where the rule is defined: an address with a line, "element", or "browser". */
  source: string;
  /** The element that the value is inherited from, or "". */
  from: string;
  declarations: SeenDeclaration[];
};
export type SeenElement = {
  nodeId: number;
  /** Numbers of the ancestor elements, starting with the document. */
  path: number[];
  name: string;
  /** In pixels of the page as displayed; all 0 for elements that take up no space. */
  rect: { x: number; y: number; w: number; h: number };
  rules: SeenRule[];
  computed: [name: string, value: string][];
};

export type Profile = {
  durationMs: number;
  /** The busiest first, by time spent in the function itself. */
  functions: { name: string; url: string; line: number; selfMs: number }[];
};

/** Bytes per second; 0 means unlimited. */
export type NetworkPreset = { offline: boolean; latencyMs: number; downloadBps: number; uploadBps: number };
export const NETWORK_THROTTLE_PRESETS: Readonly<Record<string, NetworkPreset>> = {
  online: { offline: false, latencyMs: 0, downloadBps: 0, uploadBps: 0 },
  '4g': { offline: false, latencyMs: 60, downloadBps: 1_125_000, uploadBps: 168_750 },
  '3g': { offline: false, latencyMs: 300, downloadBps: 180_000, uploadBps: 84_000 },
  '2g': { offline: false, latencyMs: 800, downloadBps: 31_250, uploadBps: 12_500 },
  offline: { offline: true, latencyMs: 0, downloadBps: 0, uploadBps: 0 },
};

/** A `value` of null removes the entry. */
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

/** Null means that it has not happened or is not known. */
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
