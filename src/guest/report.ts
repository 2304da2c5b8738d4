import '../shared/quib-host.ts';
import type { GuestReports } from '../shared/guest-reports.ts';

export function report<Name extends keyof GuestReports>(name: Name, ...details: GuestReports[Name]): void {
  quibHost.send(name, ...details);
}
