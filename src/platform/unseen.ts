/** Pages that nobody sees, in a separate engine: if something hangs, crashes, or floods there, nothing of the user's is affected. */
import type { PageScripts } from '../shared/page-scripts.ts';
import type { Cookie, CookieToSet } from './session.ts';

/** The page could not be shown. `address` is where it failed, possibly after a redirect. */
export class UnseenLoadError extends Error {
  override name = 'UnseenLoadError';
  readonly address: string;
  constructor(address: string, reason: string) {
    super(`${reason} (${address})`);
    this.address = address;
  }
}

export interface UnseenPage {
  /** Aborts when the page has crashed or closed. Pending calls then fail. */
  readonly gone: AbortSignal;
  address(): Promise<{ url: string; title: string }>;
  /** Resolves when everything in it is loaded. Rejects with an `UnseenLoadError`. */
  load(url: string): Promise<void>;
  stopLoading(): void;
  /** Runs in the world of the page's own scripts. Promises are awaited. */
  run(expression: string): Promise<unknown>;
  /** Runs one of our scripts in a world that the page can't see. */
  call<Name extends keyof PageScripts>(
    name: Name,
    ...given: Parameters<PageScripts[Name]>
  ): Promise<Awaited<ReturnType<PageScripts[Name]>>>;
  /** A screenshot of the page, as a PNG file in Base64. */
  capture(): Promise<string>;
  close(): void;
}

/**
 * An engine without windows. All its pages share cookies, which are deleted when it ends. It shows no dialogs, opens no windows, and keeps
 * no downloads.
 */
export interface UnseenBrowser {
  readonly ended: Promise<string>;
  /** `apart`: with its own cookies and storage, deleted when it closes. */
  open(options?: { width: number; height: number; apart: boolean }): Promise<UnseenPage>;
  cookies(): Promise<Cookie[]>;
  /** An expired cookie deletes the one with its name. */
  setCookies(cookies: CookieToSet[]): Promise<void>;
  stop(): Promise<void>;
}

/** `proxy` is the port on this machine that all traffic goes through; null: pages connect directly, also to this machine. */
export type OpenUnseen = (options: { proxy: number | null }) => Promise<UnseenBrowser>;
