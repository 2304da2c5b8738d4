/** Whether the user's other devices may work here, and what they call this one. */
import { hostname } from 'node:os';
import { join } from 'node:path';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { quibDir } from '../base/paths.ts';

export type ProxyPrefs = { hostEnabled: boolean; deviceLabel?: string };

const file = () => join(quibDir(), 'proxy-settings.json');

export function loadProxyPrefs(): ProxyPrefs {
  const stored = readJson(file(), (value) => value as Partial<Record<keyof ProxyPrefs, unknown>> | null);
  return { hostEnabled: stored?.hostEnabled !== false, ...labelled(stored?.deviceLabel) };
}

export const saveProxyPrefs = ({ hostEnabled, deviceLabel }: ProxyPrefs): void =>
  writeJsonAtomic(file(), { hostEnabled, ...labelled(deviceLabel) });

export const proxyDeviceLabel = (): string => loadProxyPrefs().deviceLabel ?? hostname();

function labelled(label: unknown): { deviceLabel?: string } {
  const text = typeof label === 'string' ? label.trim() : '';
  return text ? { deviceLabel: text } : {};
}
