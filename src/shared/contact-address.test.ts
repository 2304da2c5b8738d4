import { expect, test } from 'vitest';
import { readContact } from './contact-address.ts';

test.each([
  ['mailto:ada@alpha.test', 'ada@alpha.test', 'mailto:ada@alpha.test'],
  [
    'MAILTO:ada@alpha.test,bo@alpha.test?Subject=Caf%C3%A9+1&attach=/etc/passwd&body=a%0Ab',
    'ada@alpha.test,bo@alpha.test',
    'mailto:ada@alpha.test,bo@alpha.test?subject=Caf%C3%A9%2B1&body=a%0Ab',
  ],
  [
    "mailto:x$(id)`id`';rm -rf ~;'@alpha.test",
    "x$(id)`id`';rm -rf ~;'@alpha.test",
    'mailto:x%24%28id%29%60id%60%27%3Brm%20-rf%20~%3B%27@alpha.test',
  ],
  ['mailto:?subject=Read%20this', '', 'mailto:?subject=Read%20this'],
  ['tel:+49%20(30)%2012-34;ext=5', '+49301234', 'tel:+49301234'],
  ['tel:*21%23', '*21#', 'tel:*21%23'],
])('%s', (given, to, address) => {
  expect(readContact(given)).toMatchObject({ to, address });
});

test.each([
  'https://alpha.test',
  'tel:--help',
  'tel:',
  'sms:123',
  'ssh://host',
  'file:///etc/passwd',
  'javascript:1',
  ' mailto:x',
])('%s opens no program', (address) => {
  expect(readContact(address)).toBeNull();
});
