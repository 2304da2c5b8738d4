/** Pages that nobody sees, in a separate engine: if something hangs, crashes, or floods there, nothing of the user's is affected. */
import type { PageScripts } from '../shared/page-scripts.ts';
import type { Cookie, CookieToSet } from './session.ts';

/** The page could not be shown. `address` is where it went wrong, which a redirect may have led to. */
export class UnseenLoadError extends Error {
  override name = 'UnseenLoadError';
  readonly address: string;
  constructor(address: string, reason: string) {
    super(`${reason} (${address})`);
    this.address = address;
  }
}

export interface UnseenPage {
  /** Aborted when it has crashed or closed. What still waits for it fails then. */
  readonly gone: AbortSignal;
  address(): Promise<{ url: string; title: string }>;
  /** Resolves when everything in it is loaded. Rejects with an `UnseenLoadError`. */
  load(url: string): Promise<void>;
  stopLoading(): void;
  /** Among the page's own scripts. A promise is waited for. */
  run(expression: string): Promise<unknown>;
  /** Runs one of our scripts in a world that the page does not see. */
  call<Name extends keyof PageScripts>(
    name: Name,
    ...given: Parameters<PageScripts[Name]>
  ): Promise<Awaited<ReturnType<PageScripts[Name]>>>;
  /** A picture of the page, a PNG file in Base64. */
  capture(): Promise<string>;
  close(): void;
}

/**
 * An engine without windows. All its pages have the same cookies, which end with it. It shows no boxes, opens no windows and keeps no
 * downloads.
 */
export interface UnseenBrowser {
  readonly ended: Promise<string>;
  /** `apart`: with cookies and storage of its own, which end with it. */
  open(options?: { width: number; height: number; apart: boolean }): Promise<UnseenPage>;
  cookies(): Promise<Cookie[]>;
  /** A cookie that has expired takes away the one of its name. */
  setCookies(cookies: CookieToSet[]): Promise<void>;
  stop(): Promise<void>;
}

/** `proxy` is the port on this machine through which everything goes; null: its pages go where they like, this machine included. */
export type OpenUnseen = (options: { proxy: number | null }) => Promise<UnseenBrowser>;
