/** Sites whose request was denied. They can ask again once someone has clicked or typed in one of their pages. */
import type { Contents } from '../../platform/index.ts';
import type { Caller } from '../calls/index.ts';

const refused = new Set<string>();
const heard = new WeakSet<Contents>();

export function mayAsk(caller: Caller): boolean {
  if (caller.kind === 'page') waitForUser(caller.page, caller.origin);
  return !refused.has(caller.origin);
}

export function wasToldNo({ origin }: Caller): void {
  refused.add(origin);
}

function waitForUser(page: Contents, origin: string): void {
  if (heard.has(page)) return;
  heard.add(page);
  const stop = page.on('input', () => {
    refused.delete(origin);
    heard.delete(page);
    stop();
  });
}
