import { expect, test } from 'vitest';
import { normalizeOmni, prettyUrl } from './web-address.ts';

test.each([
  ['example.com', 'https://example.com'],
  [' example.com/a?b=c ', 'https://example.com/a?b=c'],
  ['example.com:8443/x', 'https://example.com:8443/x'],
  ['ftp://example.com', 'ftp://example.com'],
  ['localhost', 'http://localhost'],
  ['localhost:8801/a', 'http://localhost:8801/a'],
  ['app.localhost:3000', 'http://app.localhost:3000'],
  ['Printer:631', 'http://Printer:631'],
  ['nas.local', 'http://nas.local'],
  ['127.0.0.1:8801', 'http://127.0.0.1:8801'],
  ['192.168.1.1', 'http://192.168.1.1'],
  ['172.32.0.1', 'https://172.32.0.1'],
  ['8.8.8.8', 'https://8.8.8.8'],
  ['::1', 'http://[::1]'],
  ['[fd00::2]:80/', 'http://[fd00::2]:80/'],
  ['[2001:db8::2]', 'https://[2001:db8::2]'],
  ['10.example.com', 'https://10.example.com'],
  ['\uff45xample\u3002com\uff0fa', 'https://example.com/a'],
  ['/home/ann/50% off/a.html', 'file:///home/ann/50%25 off/a.html'],
])('"%s" is an address', (typed, address) => expect(normalizeOmni(typed, '?')).toBe(address));

test.each([
  'printer',
  'what is localhost:80',
  '16:9',
  '3.14',
  '12.30:15',
  'std::map',
  'site:example.com',
  'a/b.cc',
  '\u306f\u3044\u3002OK',
  'host:99999',
  '[x]',
  '',
])('"%s" is a search', (typed) => expect(normalizeOmni(typed, '?')).toBe(`?${encodeURIComponent(typed)}`));

test.each([
  ['https://example.com/wiki/%C3%9Cbung/', 'example.com/wiki/Übung'],
  ['https://example.com/%E6%9D%B1%E4%BA%AC?q=%D0%BC%D0%B8%D1%80%20a%2Fb', 'example.com/東京?q=мир%20a%2Fb'],
  ['https://example.com/%E2%80%AEa%E3%85%A4%EF%BC%8Fb', 'example.com/%E2%80%AEa%E3%85%A4%EF%BC%8Fb'], // changes the direction, is invisible, looks like a slash
  ['https://example.com/%FCbung', 'example.com/%FCbung'],
  ['https://ann@xn--mller-kva.de:8443/xn--mller-kva/', 'ann@müller.de:8443/xn--mller-kva'],
  ['file:///home/ann/M%C3%A4rz%C2%A02027%20%E2%80%93%20neu.html', '/home/ann/März\u00a02027 – neu.html'],
])('"%s" is displayed as "%s"', (address, text) => expect(prettyUrl(address)).toBe(text));
