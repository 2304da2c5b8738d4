import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { startMain } from '../shell/testing/main.ts';
import { writing } from './index.ts';

test('a page that opens before the keyring is unlocked still gets back what was typed there', async () => {
  await using main = startMain();
  const { secrets } = main.platform;
  const url = 'https://alpha.test/letter';
  const fields = [{ called: 'textarea', id: 'note', at: 0, value: 'Dear Ada' }];
  const sealed = Buffer.from(secrets.encrypt(JSON.stringify([['t1', { url, fields }]]))).toString('base64');
  writeFileSync(join(main.userData, 'letters.json'), JSON.stringify({ sealed }));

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
