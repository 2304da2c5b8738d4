import { useSyncExternalStore } from 'react';
import { prettyUrl, shownSite, type SiteName } from '../../shared/web-address.ts';
import { useStore } from '../state/store-context.ts';
import './site-address.css';
import { areNamesExact, onSiteNames, siteName } from './site-names.ts';

export function useSiteName(address: string): SiteName | null {
  useSyncExternalStore(onSiteNames, areNamesExact);
  return siteName(address);
}

/** An address in one piece. That of an extension's page says nothing to people, so its name stands there instead. */
export function useAddressText(address: string): string {
  const id = /^quib-ext:\/\/([^/?#]+)/i.exec(address)?.[1];
  const extension = useStore(({ extensions }) => id && extensions.installed.find((one) => one.id === id)?.name);
  return extension ? `Extension · ${extension}` : prettyUrl(address);
}

export const AddressText = ({ url }: { url: string }) => useAddressText(url);

/** An address whose registered domain is highlighted and never cut off, however little room there is. */
export function SiteAddress({ url }: { url: string }) {
  const name = useSiteName(url);
  const text = useAddressText(url);
  if (!name || /^quib-ext:/i.test(url)) return <span className="cut">{text}</span>;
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
