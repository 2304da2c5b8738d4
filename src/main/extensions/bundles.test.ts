/** What a manifest may say, where it leads, and what the lists of extensions keep of it. */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ProfileExtensionState } from './grants.ts';
import { parseManifest } from './manifest.ts';
import { anyMatch } from './match-pattern.ts';
import { ExtensionRegistry, idFromBytes } from './registry.ts';

const MANIFEST = { manifest_version: 3, name: 'Sample', version: '1.0' };
/**
 * A valid content script; the tables and tests below change one field at a time.
 */
const script = { js: ['a.js'], matches: ['https://a.test/*'] };
let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'bundles-'));
});
afterEach(() => rmSync(home, { recursive: true }));

// Each row has a pattern, the addresses it must match and those it must not. `*.a.test` includes
// `a.test` itself. The host is compared without regard to case, the path with it. A pattern with a
// port, a scheme in capitals, no path or a query matches nothing, while `<all_urls>` does accept
// an address with a port.
test.each([
  [
    '<all_urls>',
    'http://host.test:81/ https://host.test/any',
    'about:blank data:,a quib-ext://abc/ file:///a https://abc.quib-ext.invalid/popup.html https://local.quib-file.invalid/a',
  ],
  [
    '*://*.a.test/*',
    'https://a.test/ http://b.c.a.test/x',
    'https://nota.test/ https://a.test.evil.test/ https://x.test/?.a.test/',
  ],
  [
    'https://A.test/mail*',
    'https://a.test/mail?q=1 https://a.test/mailbox#x',
    'http://a.test/mail https://a.test/Mail https://x.test@b.test/mail',
  ],
  ['https://a.test:444/*', '', 'https://a.test:444/ https://a.test/'],
  ['HTTPS://a.test/*', '', 'https://a.test/'],
  ['https://a.test', '', 'https://a.test/'],
  ['https://a.test/s?q=*', '', 'https://a.test/s?q=1'],
])('%s', (pattern, those, others) => {
  // An empty `those` leaves an empty piece after the split, which is dropped. Joining what matched
  // and comparing it with `those` catches a missing match as well as one too many.
  const matched = `${those} ${others}`.split(' ').filter((url) => url && anyMatch([pattern], url));
  expect(matched.join(' ')).toBe(those);
});

// The index in an error counts from 0, so a bad path in the second content script is reported for
// `content_scripts[1]`. An icon given as a map of sizes is refused too: only a single path is
// accepted.
test.each([
  [[], 'manifest must be a JSON object'],
  [{ ...MANIFEST, manifest_version: '3' }, 'manifest_version must be 3'],
  [{ manifest_version: 3 }, 'name must be a non-empty string'],
  [{ ...MANIFEST, version: '1.2.3.4.5' }, 'version must be a dotted numeric string'],
  [{ ...MANIFEST, permissions: null }, 'permissions must be an array of strings'],
  [
    { ...MANIFEST, content_scripts: [script, { ...script, js: ['a/../../b'] }] },
    'content_scripts[1].js has a path outside the bundle',
  ],
  [
    { ...MANIFEST, content_scripts: [{ ...script, run_at: null }] },
    'content_scripts[0].run_at must be one of document_start, document_end, document_idle',
  ],
  [{ ...MANIFEST, background: {} }, 'background.service_worker must be a bundle-relative path'],
  [{ ...MANIFEST, action: { default_icon: { 16: 'a.png' } } }, 'action.default_icon must be a bundle-relative path'],
])('an invalid manifest is rejected with its first error (%#)', (raw, error) => {
  expect(parseManifest(raw)).toEqual({ ok: false, error });
});

/**
 * Calling it again for the same folder overwrites the manifest, which is how the tests make a new
 * version of an extension.
 */
function lay(dir: string, manifest: object = {}): string {
  mkdirSync(dir, { recursive: true });
  writeFileSync(join(dir, 'manifest.json'), JSON.stringify({ ...MANIFEST, ...manifest }));
  return dir;
}

test('another account can use an approved extension, and is asked again when it needs more permissions', () => {
  const dir = lay(join(home, 'sample'), { permissions: ['tabs', 'storage'], content_scripts: [script] });
  const registry = new ExtensionRegistry(join(home, 'extensions'));
  const { id } = registry.load(dir).entry;
  // Builds a new object for each question, so an approval counts only if it was kept outside the
  // object that gave it.
  const state = () => new ProfileExtensionState(join(home, 'account'), registry);
  // The id comes from the folder's path, so loading the same folder again keeps the id, and with
  // it the account's approval. Before any approval the extension is off for the account.
  expect([id, state().isEnabled(id)]).toEqual([idFromBytes(`dev:${dir}`), false]);
  expect(state().setEnabled(id, true)).toBe(true);
  // A new version with the same permissions in another order asks for nothing more, so the
  // approval holds.
  lay(dir, { version: '2', permissions: ['storage', 'tabs'], content_scripts: [script] });
  registry.load(dir);
  expect(state().isEnabled(id)).toBe(true);
  // The permissions are the same, but the content script now reaches all addresses, which counts
  // as needing more and ends the approval.
  lay(dir, { permissions: ['storage', 'tabs'], content_scripts: [{ ...script, matches: ['<all_urls>'] }] });
  registry.load(dir);
  expect(state().isEnabled(id)).toBe(false);
  // An extension that is off in the registry cannot be turned on by an account, and setEnabled
  // reports this with false.
  registry.setEnabled(id, false);
  expect(state().setEnabled(id, true)).toBe(false);
});

test('removing an extension deletes only its own files', () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  const root = join(home, 'extensions');
  const [mine, other] = [idFromBytes('mine'), idFromBytes('other')];
  // One entry has its own folder under the root, one points to a folder elsewhere, and one to the
  // root itself.
  const places = { [mine]: join(root, mine), [other]: join(home, 'documents'), [idFromBytes('up')]: root };
  const entries = Object.entries(places).map(([id, dir]) => ({
    id,
    dir: lay(dir),
    name: '',
    version: '',
    origin: 'x',
    enabled: true,
  }));
  writeFileSync(join(places[mine]!, 'storage-local.json'), '{}');
  writeFileSync(join(root, 'registry.json'), JSON.stringify({ version: 1, entries }));
  const registry = new ExtensionRegistry(root);
  // The entry for the root goes first: if its folder were deleted, the registry and the stored
  // data checked below would be gone too.
  for (const id of [idFromBytes('up'), other, mine]) registry.remove(id);
  const left = ['registry.json', `${mine}/storage-local.json`, `${mine}/manifest.json`].map((name) =>
    existsSync(join(root, name)),
  );
  // Only the manifest in the extension's own folder is deleted. Its stored data stays, and so does
  // the folder outside the root.
  expect([...left, existsSync(join(home, 'documents/manifest.json'))]).toEqual([true, true, false, true]);
  // All three entries leave the registry, even the two whose folders are kept; the two logged
  // errors match those.
  expect(JSON.parse(readFileSync(join(root, 'registry.json'), 'utf8')).entries).toEqual([]);
  expect(logged).toHaveBeenCalledTimes(2);
});
