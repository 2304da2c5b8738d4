/** A page asks on this channel what of it is to be hidden. */
export const AD_TRACES = 'quib:ad-traces';

/** What could identify an ad: names and links in the page, and the sources of images and frames that may have been blocked. */
export type AdTraces = {
  classes: string[];
  ids: string[];
  links: string[];
  sources: AdSource[];
};
export type AdSource = { url: string; type: 'image' | 'sub_frame' };

/** `styles` is the CSS to add to the page, `refused` the sources whose boxes are empty. Null: ads are allowed here. */
export type AdAnswer = { styles: string; refused: string[] } | null;

/**
 * Ads are identified by the start of an address. Rules take longer on long addresses, and pages may request ones with millions of
 * characters.
 */
export const judgedPart = (url: string): string => url.slice(0, 2000);
