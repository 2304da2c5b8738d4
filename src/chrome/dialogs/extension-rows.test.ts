import { expect, test } from 'vitest';
import { actionViewModels } from '../frame/ext-actions.ts';
import { describeHosts, extensionRows } from './extension-rows.ts';

const EVERYWHERE = 'Read and change data on every site you visit';

test.each([
  ['', 'No site access'],
  ['https://a.test/* http://*.a.test/x', 'Read and change data on a.test'],
  ['*://a.test/* *://b.test/* *://c.test/*', 'Read and change data on a.test, b.test and c.test'],
  [
    '*://a.test/* *://b.test/* *://c.test/* *://d.test/*',
    'Read and change data on a.test, b.test, c.test and 1 other site',
  ],
  ['https://a.test/* <all_urls>', EVERYWHERE],
  ['https://*/*', EVERYWHERE],
])('%s: %s', (patterns, words) => {
  expect(describeHosts(patterns.split(' ').filter(Boolean))).toBe(words);
});

test('each permission is described once, and unsupported ones are listed separately', () => {
  const installed = [{ id: 'a', name: 'A', enabled: true, version: '1', origin: 'dev' }];
  const permissions = ['storage', 'unlimitedStorage', 'tabs', 'contextMenus'];
  const digest = { permissions, host_permissions: [], content_matches: [], reachesTabs: true };
  const manifests = { a: { ...digest, defaultTitle: null, defaultIcon: null, defaultPopup: null } };
  expect(extensionRows({ installed, manifests, states: {} })[0]).toMatchObject({
    permissions: ['Store its own data'],
    refused: ['context menus'],
  });
});

test("a button uses its manifest's values until the extension changes them", () => {
  const installed = [{ id: 'a', name: 'A', enabled: true, version: '1', origin: 'dev' }];
  const digest = { permissions: [], host_permissions: [], content_matches: [], reachesTabs: false };
  const manifests = { a: { ...digest, defaultTitle: null, defaultIcon: 'i.png', defaultPopup: '//p.html' } };
  const badge = { badgeText: '12345', badgeColor: null, title: null, icon: null, popup: null };
  const seen = (states: Parameters<typeof actionViewModels>[0]['states']) =>
    actionViewModels({ installed, manifests, states })[0];
  expect(seen({ a: badge })).toMatchObject({
    title: 'A',
    badgeText: '1234',
    iconPath: 'i.png',
    popupUrl: 'quib-ext://a/p.html',
  });
  expect(seen({ a: { ...badge, popup: '' } })?.popupUrl).toBe(null);
});
