/**
 * Tabs that were opened by a link on their own site. Some servers give their files only to requests that say so, which the engine leaves
 * out when a tab opens by itself.
 */
const links = new Map<string, string>();

export const noteOwnLink = (tabId: string, url: string): void => void links.set(tabId, url);
export const isOwnLink = (tabId: string, url: string): boolean => links.get(tabId) === url;
export const forgetOwnLink = (tabId: string): void => void links.delete(tabId);
