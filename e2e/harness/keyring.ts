/** The application with a keyring of its own, which saved logins and passkeys need. */
import { installed, startPrivateBus } from '../../src/platform/desktop/testing/private-bus.ts';
import { type App, type AppOptions, startApp } from './app.ts';

const missing = ['dbus-daemon', 'gnome-keyring-daemon'].filter((program) => !installed(program));
/** Appended to the names of tests that are skipped because a program is missing; empty if they can run. */
export const noKeyring = missing.length ? ` (skipped: ${missing} not installed)` : '';

export async function startWithKeyring(cleanup: AsyncDisposableStack, options: AppOptions = {}): Promise<App> {
  const desktop = cleanup.adopt(await startPrivateBus(), (bus) => bus.stop());
  await desktop.startKeyring();
  return cleanup.use(
    await startApp({ ...options, env: { DBUS_SESSION_BUS_ADDRESS: desktop.address, ...options.env } }),
  );
}
