/** Filter lists in a form that answers within microseconds. Windows load this file separately, and only once blocking is on. */
import { FiltersEngine, Request } from '@ghostery/adblocker';
import { judgedPart } from '../../shared/ad-traces.ts';
import type { FilteredRequest, FilterVerdict } from '../../shared/page-scripts.ts';

export type Match = (request: FilteredRequest) => FilterVerdict;

export function openRules(bytes: Uint8Array): Match {
  const engine = FiltersEngine.deserialize(bytes);
  return ({ url, type, frameUrl, pageUrl }) => {
    const { match, redirect } = engine.match(
      Request.fromRawDetails({
        url: judgedPart(url),
        sourceUrl: type === 'sub-frame' ? pageUrl : frameUrl || pageUrl,
        type: type.replaceAll('-', '_') as 'sub_frame',
      }),
    );
    if (redirect) return { redirect: redirect.dataUrl };
    return match ? 'block' : undefined;
  };
}
