/** What another device of the user and this one say to each other: JSON objects, one for each message of their channel. */

export type HubInboundFrame =
  | { t: 'req'; id: string; channel: string; payload?: unknown }
  | { t: 'sub'; id: string; channel: string; payload?: unknown }
  | { t: 'unsub'; id: string };

export type HubOutboundFrame =
  | { t: 'res'; id: string; ok: true; result?: unknown }
  | { t: 'res'; id: string; ok: false; error: string }
  | { t: 'evt'; event: string; data?: unknown };

export function isInboundFrame(value: unknown): value is HubInboundFrame {
  const { t, id, channel } = (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>;
  if (typeof id !== 'string') return false;
  return t === 'unsub' || ((t === 'req' || t === 'sub') && typeof channel === 'string');
}

/** Null for anything that is not a valid message. */
export function parseInboundFrame(message: string | Uint8Array): HubInboundFrame | null {
  try {
    const frame: unknown = JSON.parse(typeof message === 'string' ? message : new TextDecoder().decode(message));
    return isInboundFrame(frame) ? frame : null;
  } catch {
    return null;
  }
}

export const errorMessage = (error: unknown): string =>
  error instanceof Error ? error.message : typeof error === 'string' ? error : 'unknown error';
