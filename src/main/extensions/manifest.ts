/** The part of a bundle's "manifest.json" that is used here. Everything else in it is ignored. */
import type { RunAt } from '../../shared/extensions.ts';

/**
 * The accepted values of `run_at`, also listed in this order in the error message.
 */
export const RUN_AT: readonly RunAt[] = ['document_start', 'document_end', 'document_idle'];

export type ContentScriptEntry = { js: string[]; matches: string[]; run_at: RunAt; all_frames: boolean };
/**
 * The result of `read`, in which nothing is optional: a missing list has become an empty one, and
 * a missing `background` or `action` is null. Code that uses a manifest needs no checks for
 * undefined.
 */
export type ExtensionManifest = {
  manifest_version: 3;
  name: string;
  version: string;
  content_scripts: ContentScriptEntry[];
  background: { service_worker: string } | null;
  action: { default_icon: string | null; default_popup: string | null; default_title: string | null } | null;
  permissions: string[];
  host_permissions: string[];
  web_accessible_resources: { resources: string[]; matches: string[] }[];
};
export type ManifestParseResult = { ok: true; manifest: ExtensionManifest } | { ok: false; error: string };

/** Parses a manifest, or returns the first error in it. */
export function parseManifest(raw: unknown): ManifestParseResult {
  try {
    return { ok: true, manifest: read(raw) };
  } catch (error) {
    // Only a `Fault` says something about the manifest. Any other exception is an error in this
    // code and is passed on.
    if (error instanceof Fault) return { ok: false, error: error.message };
    throw error;
  }
}

/** Whether the path stays inside the bundle. A missing file is noticed when it is read. */
export function isSafeBundlePath(path: unknown): path is string {
  // Allows "icons/a.png" and "a..b.js", but not "/a.js", "a/../b.js", "a\..\b.js" or an empty
  // text. Both kinds of slash separate parts, so a path means the same on every platform.
  return (
    typeof path === 'string' &&
    /^[^/\\]/.test(path) &&
    !path.includes('\0') &&
    !path.includes('://') &&
    !path.split(/[/\\]/).some((part) => part === '.' || part === '..')
  );
}

/**
 * Not exported, so that callers see only the `ok: false` result and never this class.
 */
class Fault extends Error {}

type Raw = Record<string, unknown>;

function read(raw: unknown): ExtensionManifest {
  // `isRecord` is true for arrays as well, so they are excluded separately.
  demand(isRecord(raw) && !Array.isArray(raw), 'manifest must be a JSON object');
  demand(raw.manifest_version === 3, 'manifest_version must be 3');
  const { name, version } = raw;
  demand(typeof name === 'string' && name !== '', 'name must be a non-empty string');
  demand(
    typeof version === 'string' && /^\d+(\.\d+){0,3}$/.test(version) && !version.endsWith('\n'),
    'version must be a dotted numeric string',
  );
  const permissions = texts(raw.permissions, 'permissions must be an array of strings');
  const hosts = texts(raw.host_permissions, 'host_permissions must be an array of strings');
  // The properties are evaluated from top to bottom, and the first failing `demand` ends the
  // parsing. This order therefore decides which of several errors is reported.
  return {
    manifest_version: 3,
    name,
    version,
    permissions,
    host_permissions: hosts,
    content_scripts: records(raw.content_scripts, 'content_scripts').map(contentScript),
    background: background(raw.background ?? null),
    action: action(raw.action ?? null),
    web_accessible_resources: records(raw.web_accessible_resources, 'web_accessible_resources').map((entry, index) => {
      const at = `web_accessible_resources[${index}]`;
      return {
        resources: texts(entry.resources, `${at}.resources must be strings`),
        matches: texts(entry.matches, `${at}.matches must be strings`),
      };
    }),
  };
}

function contentScript(entry: Raw, index: number): ContentScriptEntry {
  const at = `content_scripts[${index}]`;
  const js = texts(entry.js, `${at}.js must be a non-empty array`);
  // `texts` returns an empty list for a missing value, so a missing `js` is caught here and not in
  // the line before.
  demand(js.length > 0, `${at}.js must be a non-empty array`);
  demand(js.every(isSafeBundlePath), `${at}.js has a path outside the bundle`);
  const matches = texts(entry.matches, `${at}.matches must be a non-empty array`);
  demand(matches.length > 0, `${at}.matches must be a non-empty array`);
  // Only a missing `run_at` gets the default. An unknown word or null finds nothing in `RUN_AT`
  // and fails the next check.
  const runAt = entry.run_at === undefined ? 'document_idle' : RUN_AT.find((one) => one === entry.run_at);
  demand(runAt !== undefined, `${at}.run_at must be one of ${RUN_AT.join(', ')}`);
  // Anything but a literal true, such as the text "true", counts as false.
  return { js, matches, run_at: runAt, all_frames: entry.all_frames === true };
}

function background(value: unknown): ExtensionManifest['background'] {
  if (value === null) return null;
  demand(isRecord(value), 'background must be an object');
  const { service_worker } = value;
  demand(isSafeBundlePath(service_worker), 'background.service_worker must be a bundle-relative path');
  return { service_worker };
}

function action(value: unknown): ExtensionManifest['action'] {
  if (value === null) return null;
  demand(isRecord(value), 'action must be an object');
  // Missing and null both give null, which is allowed. A path that is given must stay inside the
  // bundle.
  const path = (key: 'default_icon' | 'default_popup') => {
    const given = value[key] ?? null;
    demand(given === null || isSafeBundlePath(given), `action.${key} must be a bundle-relative path`);
    return given;
  };
  const [default_icon, default_popup] = [path('default_icon'), path('default_popup')];
  const title = value.default_title ?? null;
  demand(title === null || typeof title === 'string', 'action.default_title must be a string');
  return { default_icon, default_popup, default_title: title };
}

/**
 * The `asserts` type lets TypeScript narrow the checked value in the lines after each call, which
 * is why this module needs few casts.
 */
function demand(holds: boolean, otherwise: string): asserts holds {
  if (!holds) throw new Fault(otherwise);
}

const isRecord = (value: unknown): value is Raw => typeof value === 'object' && value !== null;

/**
 * Only a missing value counts as empty: null fails, and so does a list with an empty text in it.
 * The array is returned as it is, not copied.
 */
function texts(value: unknown, otherwise: string): string[] {
  if (value === undefined) return [];
  demand(Array.isArray(value) && value.every((one) => typeof one === 'string' && one !== ''), otherwise);
  return value;
}

/** Validates one entry at a time and stops at the first error. */
function records(value: unknown, key: string): { map<T>(read: (entry: Raw, index: number) => T): T[] } {
  demand(value === undefined || Array.isArray(value), `${key} must be an array`);
  return {
    map: (read) =>
      ((value ?? []) as unknown[]).map((entry, index) => {
        // Checked just before the entry is read, so an error in entry 0 is reported ahead of a
        // wrong type in entry 1.
        demand(isRecord(entry), `${key}[${index}] must be an object`);
        return read(entry, index);
      }),
  };
}
