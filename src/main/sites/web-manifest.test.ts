/*
 * Passes made-up manifests and page facts straight to normalizeManifest, so no page or session is
 * needed. Both tests share the same facts, in which title, colour and icons are empty, so that
 * fallbacks come from the page's address.
 */
import { expect, test } from 'vitest';
import { normalizeManifest } from './web-manifest.ts';

const page = {
  manifestUrl: 'https://site.test/m/app.json',
  pageUrl: 'https://site.test/app/x?q=1',
  pageTitle: '',
  pageThemeColor: '',
  appleTouchIconHref: '',
  faviconHref: '',
};

test("a manifest is resolved to absolute URLs on the page's own origin", () => {
  // Relative icons resolve against the manifest's folder, '/m/'. Both usable ones are 192 wide,
  // but the maskable one scores 191, so 'b.png' wins.
  expect(
    normalizeManifest(
      {
        name: 'Notes',
        start_url: '/app/start?from=home',
        display: 'Standalone',
        icons: [
          { src: 'a.png', sizes: '192x192', purpose: 'maskable' },
          { src: 'b.png', sizes: '192X192' },
          7,
          { src: 'javascript:alert(1)', sizes: 'any' },
        ],
        shortcuts: [
          { short_name: 'New', url: '/new' },
          { name: 'Elsewhere', url: 'https://evil.test/' },
        ],
      },
      page,
    ),
  ).toMatchObject({
    name: 'Notes',
    startUrl: 'https://site.test/app/start?from=home',
    scope: 'https://site.test/app/',
    display: 'standalone',
    icon: 'https://site.test/m/b.png',
    iconSet: [{}, {}],
    shortcuts: [{ name: 'New', url: 'https://site.test/new', icon: '' }],
  });
});

test('a page cannot claim another site, and without a manifest it gets default values', () => {
  const claimed = normalizeManifest(
    { name: 'x'.repeat(999), start_url: 'https://bank.test/', scope: 'https://bank.test/' },
    page,
  );
  // The refused start address falls back to the page's with its query, and the scope to that
  // page's folder.
  expect([claimed.startUrl, claimed.scope, claimed.name.length]).toEqual([page.pageUrl, 'https://site.test/app/', 200]);
  const plain = normalizeManifest(null, page);
  expect(plain).toMatchObject({ hasManifest: false, name: 'site.test', display: 'browser', icon: '' });
});
