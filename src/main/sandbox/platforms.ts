/** Picks the accounts for the system that we run on. */
import { type SandboxBackend, unsupportedBackend } from './backend.ts';
import { LinuxBackend, type Surroundings } from './linux-backend.ts';
import { MacosBackend } from './macos.ts';
import type { ProjectRecords } from './records.ts';
import { WindowsBackend } from './windows.ts';

/**
 * Only the Linux backend needs the surroundings and the records. Any system other than these
 * three, such as FreeBSD, gets the shared `unsupportedBackend` instead of an error, so callers
 * receive a backend in every case.
 */
export function pickPlatform(
  surroundings: Surroundings,
  records: ProjectRecords,
  platform: NodeJS.Platform = process.platform,
): SandboxBackend {
  if (platform === 'linux') return new LinuxBackend(surroundings, records);
  if (platform === 'darwin') return new MacosBackend();
  return platform === 'win32' ? new WindowsBackend() : unsupportedBackend;
}
