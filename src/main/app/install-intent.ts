/** A download can carry a one-time code for the page that the user was about to use. It is redeemed at the first plain start. */
import { existsSync, readFileSync, rmSync, writeFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Settings } from '../../shared/settings.ts';
import { postJson } from '../base/http.ts';
import { quibDir } from '../base/paths.ts';

export type InstallIntentDeps = {
  readIntentFile(): string | null;
  deleteIntentFile(): void;
  appImagePath(): string | null;
  firstRunDone(): boolean;
  markFirstRunDone(): void;
  consume(code: string): Promise<string | null>;
  isAllowed(url: string): boolean;
};

/** The code is used up before it is sent to the service, so that a failure does not repeat at every start. */
export async function resolveInstallIntent(deps: InstallIntentDeps): Promise<string | null> {
  if (deps.firstRunDone()) return null;
  const code = deps.readIntentFile()?.trim() || parseCodeFromAppImage(deps.appImagePath());
  deps.markFirstRunDone();
  deps.deleteIntentFile();
  if (!code) return null;
  const url = await deps.consume(code);
  return url && deps.isAllowed(url) ? url : null;
}

export function parseCodeFromAppImage(path: string | null): string | null {
  return (
    path
      ?.split('/')
      .at(-1)
      ?.match(/-([a-z2-7]{10})\.AppImage$/)?.[1] ?? null
  );
}

/** Allows the service's host with its subdomains, and the hosts that the settings trust. */
export function isAllowedOpenUrl(address: string, settings: Settings): boolean {
  const url = URL.parse(address);
  if (!url || url.protocol !== 'https:') return false;
  const service = new URL(settings.serviceOrigin).hostname;
  return (
    url.hostname === service ||
    url.hostname.endsWith(`.${service}`) ||
    settings.trustedOrigins.some((origin) => URL.parse(origin)?.hostname === url.hostname)
  );
}

export function installIntentDeps(settings: Settings): InstallIntentDeps {
  const folder = quibDir();
  const intentFile = join(folder, 'install-intent');
  const firstRunFile = join(folder, 'first-run-done');
  const attempt = <T>(run: () => T): T | null => {
    try {
      return run();
    } catch {
      return null;
    }
  };
  return {
    readIntentFile: () => attempt(() => readFileSync(intentFile, 'utf8')),
    deleteIntentFile: () => void attempt(() => rmSync(intentFile, { force: true })),
    appImagePath: () => process.env.APPIMAGE || null,
    firstRunDone: () => existsSync(firstRunFile),
    markFirstRunDone: () =>
      void attempt(() => {
        mkdirSync(folder, { recursive: true });
        writeFileSync(firstRunFile, new Date().toISOString());
      }),
    consume: async (code) => {
      try {
        const reply = await postJson(
          `${settings.serviceOrigin}/api/consumeInstallIntent`,
          { input: { code } },
          { timeoutMs: 5000 },
        );
        const answer = reply.ok ? (reply.json() as { result?: { openUrl?: unknown } } | null) : null;
        return typeof answer?.result?.openUrl === 'string' ? answer.result.openUrl : null;
      } catch {
        return null;
      }
    },
    isAllowed: (url) => isAllowedOpenUrl(url, settings),
  };
}
