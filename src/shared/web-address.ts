/** Questions about addresses that both the chrome page and the main process ask. */

/** No scope covers everything. The path counts as plain text, so "/app" also covers "/apple". */
export function isInScope(address: string, scope: string | null | undefined): boolean {
  if (!scope) return true;
  const url = URL.parse(address);
  const root = URL.parse(scope);
  return !!url && !!root && url.origin === root.origin && url.pathname.startsWith(root.pathname);
}

export function navigationLeavesApp(address: string, scope: string | null | undefined): boolean {
  return !isInScope(address, scope);
}

/** An address for the eye: without its scheme and a trailing slash. */
export function prettyUrl(address: string): string {
  return address.replace(/^[a-z][a-z0-9+.-]*:\/\//i, '').replace(/\/$/, '');
}

/** The address that a typed text stands for: itself, a host, or a search. */
export function normalizeOmni(typed: string, searchQueryUrl: string): string {
  const text = typed.trim();
  if (/^[a-z]+:\/\//i.test(text)) return text;
  if (/^\S+\.\S{2,}$/.test(text)) return `https://${text}`;
  return searchQueryUrl + encodeURIComponent(text);
}
