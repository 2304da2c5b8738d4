/**
 * Tells what a page sends to servers by itself, once they have answered. The element hears of that without holding anything up, and of
 * answers too that the page does not read. Only pages that wait for such news cost anything.
 */
import { REFUSED, type Sent } from '../../shared/guest-wire.ts';
import { sharedTime } from '../../shared/press-time.ts';

/** The engine's own access to an element's requests. */
export type Requests = { createWebRequestInterceptor(options: object): EventTarget };
type Body = { raw?: { bytes?: ArrayBuffer }[]; formData?: Record<string, unknown[]> };
type Told = Event & {
  request: { id: string; url: string; method: string; type: string; body?: Body };
  response?: { statusCode: number };
  /** 0 for the page itself, -1 for its workers. */
  frameId: number;
};

const ONLY_ASKS = /^(GET|HEAD|OPTIONS)$/;
const STORES = /^(PUT|PATCH)$/;
/** In bytes. Only texts that users have typed are this long. */
const LONGEST_TEXT = 100_000;
/** The engine leaves out the files of a form (seen in 156). */
const FILE = /^Content-Disposition: form-data;.* filename="/m;
/** In place of a form's file, the engine reports its name. */
const FILE_NAME = /^[^\r\n]+\.\w{1,8}$/;
/** In bytes. Pages that read a file themselves send it in parts of at least this size. */
const LARGE = 250_000;
/** People don't mind losing a shorter upload. */
const UPLOAD_MS = 1000;
/** Many files are often sent one after another. */
const GAP_MS = 300;
const UNKNOWN = { text: null, size: null };
/** Advertisements and others that are embedded in the page save nothing of it. */
const FOREIGN = { text: '', size: 0 };

/**
 * `isOwn`: whether an address belongs to the page's site. `tellUploads`: whether the page is uploading files, be it with a form. Returns a
 * function that stops this.
 */
export function watchSent(
  requests: Requests,
  isOwn: (url: string) => boolean,
  tell: (sent: Sent) => void,
  tellUploads: (on: boolean) => void,
): () => void {
  const underway = new Map<string, Omit<Sent, 'isRefused'>>();
  const uploads = watchUploads(tellUploads);
  const hear = (event: Event) => {
    const { type, request, response, frameId } = event as Told;
    const sent = underway.get(request.id);
    const hasFile = type === 'beforerequest' && !ONLY_ASKS.test(request.method) && holdsFile(request.body);
    if (hasFile) uploads.begin(request.id);
    else uploads.end(request.id);
    if (request.type === 'main-frame') return; // the page goes on
    if (type === 'beforerequest') {
      // A redirect repeats the same request and may turn it into a read-only one.
      if (sent || ONLY_ASKS.test(request.method)) return;
      const isBeacon = request.type === 'ping';
      const isForm = request.type === 'sub-frame';
      // Forms can save in a frame, so that their page stays. Advertisements send themselves forms and beacons, too.
      if (request.type !== 'xmlhttprequest' && !isOwn(request.url)) return;
      const content = frameId <= 0 || isForm ? contentOf(request) : isOwn(request.url) ? UNKNOWN : FOREIGN;
      const kind = {
        ...(isBeacon && { isBeacon }),
        ...(isForm && { isForm }),
        ...(STORES.test(request.method) && { storedAt: request.url }),
      };
      underway.set(request.id, { at: sharedTime(), hasFile, ...content, ...kind });
      return;
    }
    underway.delete(request.id);
    if (sent && response && type === 'responsestarted') tell({ ...sent, isRefused: response.statusCode >= REFUSED });
  };
  const interceptor = requests.createWebRequestInterceptor({
    urlPatterns: ['*://*/*'],
    resourceTypes: ['xmlhttprequest', 'ping', 'main-frame', 'sub-frame'],
    blocking: false,
    includeRequestBody: true,
  });
  const types = ['beforerequest', 'responsestarted', 'erroroccurred'];
  for (const type of types) interceptor.addEventListener(type, hear);
  return () => {
    for (const type of types) interceptor.removeEventListener(type, hear);
    uploads.stop();
  };
}

function watchUploads(tell: (on: boolean) => void) {
  const running = new Set<string>();
  let isTold = false;
  let begun: ReturnType<typeof setTimeout> | undefined;
  let ended: ReturnType<typeof setTimeout> | undefined;
  const stop = () => {
    clearTimeout(begun);
    clearTimeout(ended);
    begun = undefined;
    if (isTold) tell(false);
    isTold = false;
  };
  return {
    begin(id: string) {
      running.add(id);
      clearTimeout(ended);
      begun ??= setTimeout(() => tell((isTold = true)), UPLOAD_MS);
    },
    end(id: string) {
      if (running.delete(id) && running.size === 0) ended = setTimeout(stop, GAP_MS);
    },
    stop,
  };
}

/** The engine can't report the content of files and other long data. */
function holdsFile(body?: Body): boolean {
  if (!body) return false;
  if (body.formData)
    return Object.values(body.formData).some((values) => values.some((value) => FILE_NAME.test(String(value))));
  const parts = body.raw?.map(({ bytes }) => bytes) ?? [undefined];
  const size = parts.reduce((sum, part) => sum + (part?.byteLength ?? LARGE), 0);
  return size >= LARGE || FILE.test(textIn(parts.filter((part) => part !== undefined)) ?? '');
}

function contentOf({ method, body }: Told['request']): Pick<Sent, 'text' | 'size'> {
  if (method === 'PATCH') return UNKNOWN; // the engine only reports what POST and PUT contain (seen in 156)
  if (body?.formData) {
    const text = Object.values(body.formData).flat().join('\n');
    return { text: text.length > LONGEST_TEXT ? null : text, size: text.length };
  }
  const parts = body ? body.raw?.map(({ bytes }) => bytes) : [];
  if (!parts?.every((part) => part !== undefined)) return UNKNOWN;
  const size = parts.reduce((sum, { byteLength }) => sum + byteLength, 0);
  const text = size > LONGEST_TEXT ? null : textIn(parts);
  return text !== null && FILE.test(text) ? UNKNOWN : { text, size };
}

function textIn(parts: ArrayBuffer[]): string | null {
  const decoder = new TextDecoder('utf-8', { fatal: true });
  try {
    return parts.map((part) => decoder.decode(part, { stream: true })).join('') + decoder.decode();
  } catch {
    return null;
  }
}
