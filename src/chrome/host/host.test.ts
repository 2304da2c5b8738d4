import { host } from '#host';
import { expect, test } from 'vitest';
import { host as phone } from './phone/index.ts';

test('the host is chosen at build time, and host-specific calls do not compile without a check', () => {
  expect([host.phone, phone.desktop]).toEqual([null, null]);
  const unseen = () => [
    // @ts-expect-error a phone's app keeps no pictures of the frame
    host.tell('keep-picture', { html: '' }),
    // @ts-expect-error it may be a phone
    host.desktop.tell('keep-picture', { html: '' }),
    // @ts-expect-error and a phone's app is told of its reader, not the main process
    host.desktop?.tell('reader-toggle'),
  ];
  expect(unseen).toBeTypeOf('function');
});
