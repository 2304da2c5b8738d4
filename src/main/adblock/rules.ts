/**
 * Which rules are accepted from filter lists. Lists are text from outside, so their rules can block and hide, and nothing more. None can
 * write into pages, which would also let it read what fields contain, and none can take so long for an address that a window freezes.
 */
import { type CosmeticFilter, FiltersEngine, type NetworkFilter, parseFilters } from '@ghostery/adblocker';

export type Rules = {
  /** The rules for what pages load and show, in several parts. */
  parts: Uint8Array;
  /** The rules for whole pages, as "document", and for windows that pages open, as "other". */
  pages: Uint8Array;
};

export function readRules(texts: string[]): Rules {
  const lines = texts.flatMap((text) => text.split(/\r?\n/));
  return { parts: build(lines), pages: build(lines.flatMap((line) => pageRule(line) ?? [])) };
}

function build(lines: string[]): Uint8Array {
  const config = { enableOptimizations: false };
  const { networkFilters, cosmeticFilters } = parseFilters(lines.join('\n'), config);
  return new FiltersEngine({
    networkFilters: networkFilters.filter(isQuick),
    cosmeticFilters: cosmeticFilters.filter(onlyHides),
    config,
  }).serialize();
}

/** Without braces, a selector cannot close its own rule and start another one. */
const onlyHides = (filter: CosmeticFilter): boolean =>
  !filter.hasCustomStyle() && !filter.isScriptInject() && !/[{}]/.test(filter.getSelector());

/** Each wildcard multiplies the ways to match, and so does an unanchored start. Two are fast enough. */
function isQuick(filter: NetworkFilter): boolean {
  if (!filter.isFullRegex()) {
    const ways = filter.getFilter().split(/\*+/).length - 1;
    return ways + (filter.isLeftAnchor() || filter.isHostnameAnchor() ? 0 : 1) <= 2;
  }
  const plain = filter
    .getFilter()
    .slice(1, -1)
    .replace(/\\./g, 'x')
    .replace(/\[[^\]]*\]/g, 'x')
    .replace(/^\^https\?/, '^http')
    .replace(/\([\w|]*\)/g, 'x');
  const ways = plain.match(/[*+?{]/g)?.length ?? 0;
  return !/[()|]/.test(plain) && ways + (plain.startsWith('^') ? 0 : 1) <= 2;
}

const PAGE_KINDS: Record<string, string[]> = {
  popup: ['other'],
  document: ['document', 'other'],
  doc: ['document', 'other'],
  all: ['document', 'other'],
};
const PART_KIND =
  /^~?(?:script|image|stylesheet|css|subdocument|frame|xmlhttprequest|xhr|object|object-subrequest|media|font|websocket|ping|beacon|other)$/;

/**
 * Null for a rule that does not name pages or windows: a user who follows a link to a tracker's own site wants to see it. Exceptions for
 * all kinds of requests apply to pages too.
 */
function pageRule(line: string): string | null {
  const at = line.lastIndexOf('$');
  const options = at < 0 ? [] : line.slice(at + 1).split(',');
  const kinds = new Set(options.flatMap((option) => PAGE_KINDS[option] ?? []));
  if (kinds.size === 0) return line.startsWith('@@') && !options.some((option) => PART_KIND.test(option)) ? line : null;
  const rest = options.filter((option) => !PAGE_KINDS[option] && !PART_KIND.test(option));
  return `${line.slice(0, at)}$${[...rest, ...kinds].join()}`;
}
