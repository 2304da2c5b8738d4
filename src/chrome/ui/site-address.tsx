import { useSyncExternalStore } from 'react';
import { prettyUrl, shownSite, type SiteName } from '../../shared/web-address.ts';
import { useStore } from '../state/store-context.ts';
import './site-address.css';
import { areNamesExact, onSiteNames, siteName } from './site-names.ts';

export function useSiteName(address: string): SiteName | null {
  useSyncExternalStore(onSiteNames, areNamesExact);
  return siteName(address);
}

/** The name of the extension that the page belongs to. Its address says nothing to people. */
function useExtensionName(address: string): string | undefined {
  const id = /^quib-ext:\/\/([^/?#]+)/i.exec(address)?.[1];
  return useStore(({ extensions }) => id && extensions.installed.find((one) => one.id === id)?.name);
}

/** An address whose registered domain is highlighted and never cut off, however little room there is. */
export function SiteAddress({ url }: { url: string }) {
  const name = useSiteName(url);
  const extension = useExtensionName(url);
  const text = extension ? `Extension · ${extension}` : prettyUrl(url);
  if (!name) return <span className="cut">{text}</span>;
  const { before, domain, after } = shownSite(name);
  const host = before + domain + after;
  const rest = text.startsWith(host) ? text.slice(host.length) : '';
  return (
    <span className="site" dir="ltr">
      {before ? (
        <span className="site-before">
          <bdi>{before}</bdi>
        </span>
      ) : null}
      <span className="site-domain">
        {domain}
        {after}
      </span>
      {rest ? <span className="site-rest cut">{rest}</span> : null}
    </span>
  );
}
