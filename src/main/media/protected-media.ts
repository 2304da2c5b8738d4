/**
 * Whether copy-protected videos can play, for the log, so that nobody who reports a problem has to be asked. They need a module that the
 * engine loads itself and, on two systems, a signature next to the engine.
 */
import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { appRoot, isPackaged } from '../base/paths.ts';
import { log } from '../base/ulog.ts';

const WIDEVINE_COMPONENT_ID = 'oimompecagnajdejgnnjijobebaeigek';
const BAD_STATUSES = ['not-installed', 'notinstalled', 'error', 'failed', 'failure', 'unavailable', 'disabled'];
const ENGINE = 'Chromium Framework';

type Reason =
  'status-unreadable' | 'no-components' | 'widevine-missing' | 'widevine-bad-status' | 'widevine-no-version' | 'ok';
export type CdmHealth = { ok: boolean; reason: Reason; version: string | null; status: string | null };

export async function logProtectedMedia(components: () => Promise<unknown>): Promise<void> {
  try {
    const found = await components();
    const health = classifyCdmStatus(found);
    // Most systems ship the engine without the module, which is not an error that its makers could fix.
    if (health.ok || health.reason === 'no-components') log(drmHealthMessage(health));
    else console.error(drmHealthMessage(health), JSON.stringify(found));
  } catch (error) {
    console.error(
      `[drm] CDM unavailable — DRM playback disabled: ${error instanceof Error ? error.message : String(error)}`,
    );
  }
  const { ok, reason, checked } = checkVmpSignature({
    platform: process.platform,
    appRoot: appRoot(),
    exeName: basename(process.execPath),
    isPackaged: isPackaged(),
    exists: existsSync,
  });
  if (ok) log(`[drm] VMP signature present (${reason})`);
  else
    console.error(
      `[drm] VMP SIGNATURE MISSING — this build was not Widevine-signed, commercial DRM services will refuse licences: reason=${reason} checked=${checked.join(', ')}`,
    );
}

/** Based on what the engine reports about its modules, by id. */
export function classifyCdmStatus(raw: unknown): CdmHealth {
  const unhealthy = (reason: Reason) => ({ ok: false, reason, version: null, status: null });
  if (!isRecord(raw)) return unhealthy('status-unreadable');
  if (Object.keys(raw).length === 0) return unhealthy('no-components');
  const entry = Object.hasOwn(raw, WIDEVINE_COMPONENT_ID)
    ? raw[WIDEVINE_COMPONENT_ID]
    : Object.values(raw).find((one) => isRecord(one) && /widevine/i.test(text(one.title) ?? ''));
  if (!isRecord(entry)) return unhealthy('widevine-missing');
  const [status, version] = [text(entry.status), text(entry.version)];
  const reason = BAD_STATUSES.includes(status?.toLowerCase() ?? '')
    ? 'widevine-bad-status'
    : /^\s*$|^0(\.0)*$/.test(version ?? '')
      ? 'widevine-no-version'
      : 'ok';
  return { ok: reason === 'ok', reason, version, status };
}

export function drmHealthMessage({ ok, reason, version, status }: CdmHealth): string {
  if (ok) return `[drm] CDM ready — Widevine ${version} (${status ?? 'no status'})`;
  const details = [`reason=${reason}`, status && `status=${status}`, version && `version=${version}`];
  return `[drm] CDM UNHEALTHY — DRM playback will fail: ${details.filter(Boolean).join(' ')}`;
}

type Place = {
  platform: string;
  appRoot: string;
  exeName: string;
  isPackaged: boolean;
  exists: (path: string) => boolean;
};

export function checkVmpSignature({ platform, appRoot, exeName, isPackaged, exists }: Place) {
  const names: Record<string, string> = {
    darwin: `Frameworks/${ENGINE}.framework/Versions/A/Resources/${ENGINE}.sig`,
    win32: `${exeName}.sig`,
  };
  const name = names[platform];
  if (!name) return { ok: true, reason: 'not-applicable', checked: [] };
  if (!isPackaged) return { ok: true, reason: 'not-packaged', checked: [] };
  const checked = [`${appRoot}/${name}`];
  const ok = checked.some(exists);
  return { ok, reason: ok ? 'ok' : 'signature-missing', checked };
}

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;
const text = (value: unknown): string | null => (typeof value === 'string' ? value : null);
