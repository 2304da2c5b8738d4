/*
 * Checks which host names `shownHost` decodes and which keep their `xn--` form. Valid names are
 * encoded by `URL` first, as a browser would, and malformed ones are passed in raw.
 */
import { expect, test } from 'vitest';
import { shownHost } from './shown-host.ts';

/**
 * `host` keeps the port, unlike `hostname`, so "straße-köln.de:8443" also tests a port behind the
 * last label.
 */
const encoded = (host: string) => new URL(`http://${host}`).host;

test.each([
  'example.com',
  'müller.de',
  'straße-köln.de:8443',
  'www.łódź.pl',
  'пример.рф',
  'оса.рф',
  'яндекс.com',
  'ελλάδα.gr',
  '東京タワー.jp',
  '한국.kr',
])('%s is displayed as it is written', (host) => expect(shownHost(encoded(host))).toBe(host));

test.each([
  ['a well-known name with marks', 'pàypal.com'],
  ['a well-known name with marks and more', 'pàypal-münchen.de'],
  ['letters that all look Latin', 'аррӏе.com'],
  ['two scripts', 'gооgle.com'],
  ['a letter that looks like a slash', 'example.comノa.test'],
  ['a letter that looks like a different one', 'ɡoethe.de'],
])('%s stays encoded: %s', (_, host) => expect(shownHost(encoded(host))).toBe(encoded(host)));

test('names that are not valid stay as they are', () =>
  expect(['xn--a', 'xn--.de', 'xn--99999999999.de'].map(shownHost)).toEqual([
    'xn--a',
    'xn--.de',
    'xn--99999999999.de',
  ]));
