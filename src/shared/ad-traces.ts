/** A page asks on this channel what of it is to be hidden. */
export const AD_TRACES = 'quib:ad-traces';

/** What could tell an ad: names and links in the page, and where pictures and frames come from that may have been refused. */
export type AdTraces = {
  classes: string[];
  ids: string[];
  links: string[];
  sources: AdSource[];
};
export type AdSource = { url: string; type: 'image' | 'sub_frame' };

/** `styles` is what to add to the page, `refused` whose boxes are empty. Null: ads are let in here. */
export type AdAnswer = { styles: string; refused: string[] } | null;

/** Ads are told by how an address begins. Rules take longer the longer it is, and pages may ask for millions of letters. */
export const judgedPart = (url: string): string => url.slice(0, 2000);
