/** A page that the user hands to the chat as a draft. */
export type ChatShare = {
  id: string;
  title: string;
  url: string;
  excerpt?: string;
  screenshot?: { dataUrl: string; name: string };
};
type Input = { title?: string; url?: string; excerpt?: string; screenshot?: { dataUrl?: string; name?: string } };

export const CHAT_SHARE_CHANNEL = 'quib-browser:share';
export const CHAT_SHARE_ACK_CHANNEL = 'quib-browser:share-accepted';
export const MAX_TITLE_LENGTH = 200;
export const MAX_URL_LENGTH = 2048;
export const MAX_EXCERPT_LENGTH = 1200;
export const MAX_CHAT_SCREENSHOT_LENGTH = 220 * 1024;

/** Null for anything that is not a web page. */
export function createChatShare(
  input: Input,
  id = `${Date.now()}-${Math.random().toString(36).slice(2)}`,
): ChatShare | null {
  const address = input.url?.trim() ?? '';
  const url = address.length <= MAX_URL_LENGTH ? URL.parse(address) : null;
  if (!url || (url.protocol !== 'http:' && url.protocol !== 'https:')) return null;
  const excerpt = input.excerpt?.trim().slice(0, MAX_EXCERPT_LENGTH);
  const screenshot = safeScreenshot(input.screenshot);
  return {
    id,
    title: (input.title?.trim() || url.hostname).slice(0, MAX_TITLE_LENGTH),
    url: url.href,
    ...(excerpt && { excerpt }),
    ...(screenshot && { screenshot }),
  };
}

export function safeScreenshot(value: { dataUrl?: string; name?: string } | null | undefined): ChatShare['screenshot'] {
  const dataUrl = value?.dataUrl;
  if (!dataUrl?.startsWith('data:image/jpeg;base64,') || dataUrl.length > MAX_CHAT_SCREENSHOT_LENGTH) return undefined;
  return { dataUrl, name: (value?.name?.trim() || 'browser-page.jpg').slice(0, 120) };
}

/** The address that opens the chat in a phone's app with the shared page attached. Images don't fit into an address. */
export function mobileChatShareUrl({ id, title, url, excerpt }: ChatShare, chatUrl: string): string {
  return `${chatUrl}#quib-browser-share?${new URLSearchParams({ id, title, url, ...(excerpt && { excerpt }) })}`;
}
