import { expect, test } from 'vitest';
import { normalizeHex, resolveSplash } from './splash.ts';

const [background, dark] = ['#ff6a1a', '#141417'];

test.each([
  [{}, '#f2f2f4 #08070a #0b0a0d #ffffff #0b0a0d #ff5500'],
  [{ backgroundColor: '#ffffff', backgroundColorDark: '#0f1115' }, '#ffffff #0f1115 #0b0a0d #ffffff #ff5500 #ff5500'],
  [{ backgroundColor: '#0b5cff' }, '#0b5cff #021438 #ffffff #ffffff #ffffff #ff5500'],
  [{ backgroundColorDark: '#0c0a0b' }, '#cac9c9 #0c0a0b #0b0a0d #ffffff #0b0a0d #ff5500'],
  [{ themeColor: '#f0eee6' }, '#f0eee6 #353433 #0b0a0d #ffffff #0b0a0d #ff5500'],
  [{ themeColorDark: '#16150f' }, '#ccccca #16150f #0b0a0d #ffffff #0b0a0d #ff5500'],
  [{ backgroundColor: '#7ec8f0', foregroundColor: '#220011' }, '#7ec8f0 #1c2c35 #220011 #ffffff #220011 #ff5500'],
  [{ backgroundColor: '#ffffff', foregroundColor: '#cccccc' }, '#ffffff #383838 #0b0a0d #ffffff #ff5500 #ff5500'],
  [{ backgroundColor: background, backgroundColorDark: background }, '#ff6a1a #ff6a1a #0b0a0d #0b0a0d #0b0a0d #0b0a0d'],
  [
    { backgroundColor: dark, backgroundColorDark: dark, foregroundColor: '#ffffff', foregroundColorDark: '#ffffff' },
    '#141417 #141417 #ffffff #ffffff #ff5500 #ff5500',
  ],
  [{ backgroundColor: 'rebeccapurple' }, '#f2f2f4 #08070a #0b0a0d #ffffff #0b0a0d #ff5500'],
  [{ backgroundColor: '#FFF', foregroundColor: '#000' }, '#ffffff #383838 #000000 #ffffff #ff5500 #ff5500'],
])('%o gives %s', (colors, expected) => {
  const { bgLight, bgDark, inkLight, inkDark, waitLight, waitDark } = resolveSplash(colors);
  expect([bgLight, bgDark, inkLight, inkDark, waitLight, waitDark].join(' ')).toBe(expected);
});

test.each([
  ['rgba(10, 20, 30, 0.5)', null],
  ['rgb(300 -1 20)', null],
  ['rgb(300, 1, 20)', '#ff0114'],
  ['RGB(1.5, 2.5, 3)', '#020303'],
  [' #AbC ', '#aabbcc'],
  ['#11223344', null],
  ['rgb(1.2.3, 0, 0)', null],
])('the color %s is normalized to %s', (text, expected) => expect(normalizeHex(text)).toBe(expected));
