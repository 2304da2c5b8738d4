/** What the page and its host say to each other. Hosts may lack some of the functions; the features that need them are then off. */
import type { OlderChromeApi } from '../../shared/older-chrome-api.ts';
import { state } from './state.ts';

declare global {
  var browser: Partial<OlderChromeApi> | undefined;
}

type Named<Prefix extends string> = Extract<keyof OlderChromeApi, `${Prefix}${string}`>;
type Listener = Named<'on'>;
type Action = Exclude<keyof OlderChromeApi, Listener | '__state'>;

/** Sends a request to the host. There is no response to wait for: the results arrive as events. */
export function tell<Name extends Action>(name: Name, ...given: Parameters<OlderChromeApi[Name]>): void {
  const act = globalThis.browser?.[name] as ((...given: unknown[]) => Promise<unknown> | void) | undefined;
  act?.(...given)?.catch(() => {}); // a host need not support every channel
}

export function hear<Name extends Listener>(name: Name, ...given: Parameters<OlderChromeApi[Name]>): void {
  (globalThis.browser?.[name] as ((...given: unknown[]) => void) | undefined)?.(...given);
}

/** An element's position in the window, for what the host opens beside it. */
export function anchorOf(element: Element) {
  const { left, right, bottom } = element.getBoundingClientRect();
  return {
    left: Math.round(left + state.offsetX),
    right: Math.round(right + state.offsetX),
    bottom: Math.round(bottom),
  };
}
