import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { startMain } from '../shell/testing/main.ts';
import { writing } from './index.ts';

const url = 'https://alpha.test/letter';
const fields = [{ called: 'textarea', id: 'note', at: 0, value: 'Dear Ada' }];

function keepLetter({ platform, userData }: ReturnType<typeof startMain>, more = {}): void {
  const letters = JSON.stringify([['t1', { url, fields, ...more }]]);
  const sealed = Buffer.from(platform.secrets.encrypt(letters)).toString('base64');
  writeFileSync(join(userData, 'letters.json'), JSON.stringify({ sealed }));
}

test('a page that opens before the keyring is unlocked still gets back what was typed there', async () => {
  await using main = startMain();
  const { secrets } = main.platform;
  keepLetter(main);
  const { promise: opened, resolve } = Promise.withResolvers<void>();
  Object.assign(secrets, { available: false, opened });
  await writing.start!(main.shell, {} as never);
  const window = await main.open();
  const page = main.platform.guest(window);
  const call = vi.spyOn(page, 'call').mockResolvedValue(true as never);
  await page.load(url);
  await main.ask(window, 'tab-page', { tabId: 't1', webContentsId: page.id });
  Object.assign(secrets, { available: true });
  resolve();
  await vi.waitFor(() => expect(call).toHaveBeenCalledWith('keep-writing', [fields], expect.anything()));
});

test('what was typed in the response to a form waits for the one about the same customer', async () => {
  await using main = startMain();
  keepLetter(main, { title: 'Ann' });
  await writing.start!(main.shell, {} as never);
  const window = await main.open();
  const page = main.platform.guest(window);
  const call = vi.spyOn(page, 'call').mockResolvedValue(true as never);
  Object.assign(page, { posted: true, title: 'Bob' });
  await page.load(url);
  await main.ask(window, 'tab-page', { tabId: 't1', webContentsId: page.id });
  await page.load(url);
  expect(call).not.toHaveBeenCalledWith('keep-writing', [fields], expect.anything());
  page.title = 'Ann';
  await page.load(url);
  await vi.waitFor(() => expect(call).toHaveBeenCalledWith('keep-writing', [fields], expect.anything()));
});
