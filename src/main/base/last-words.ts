/**
 * What the user is told when no window can be shown any more: on standard error or, if the browser was started from a desktop menu, as a
 * notification.
 */
import { connectBus } from '../../platform/desktop/bus.ts';
import { sessionAddress } from '../../platform/desktop/bus-address.ts';
import { createNotifications } from '../../platform/desktop/notifications.ts';
import { appName } from './paths.ts';

/** Never rejects. `detail` goes to standard error only. */
export async function lastWords(message: string, detail = message): Promise<void> {
  process.stderr.write(`${detail}\n`);
  if (process.stderr.isTTY) return;
  try {
    const address = sessionAddress(process.env);
    if (!address) return;
    const notifications = await createNotifications(await connectBus(address), { name: appName(), icon: '' });
    if (notifications.supported) await notifications.show({ title: 'quib-vantle', body: message });
  } catch {
    /* no notice can be shown, so standard error has to do */
  }
}
