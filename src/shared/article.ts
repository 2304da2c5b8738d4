/**
 * What an article can contain when it is shown in our own page. Its text comes from some site, so it is cleaned twice by these rules: in
 * that site's page, and again where it is shown. Classes, ids, and styles are removed, so nothing in it can look like a part of ours.
 */
export const ARTICLE_RULES = {
  ALLOWED_TAGS: [
    ...['h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'p', 'div', 'section', 'article', 'aside', 'main', 'header', 'footer'],
    ...['blockquote', 'pre', 'hr', 'br', 'wbr', 'ul', 'ol', 'li', 'dl', 'dt', 'dd', 'details', 'summary', 'address'],
    ...['figure', 'figcaption', 'picture', 'img'],
    ...['table', 'caption', 'colgroup', 'col', 'thead', 'tbody', 'tfoot', 'tr', 'th', 'td'],
    ...['a', 'abbr', 'b', 'bdi', 'bdo', 'cite', 'code', 'data', 'del', 'dfn', 'em', 'i', 'ins', 'kbd', 'mark', 'q'],
    ...['rp', 'rt', 'ruby', 's', 'samp', 'small', 'span', 'strong', 'sub', 'sup', 'time', 'u', 'var'],
    ...['math', 'mrow', 'mi', 'mn', 'mo', 'ms', 'mtext', 'mspace', 'mfrac', 'msqrt', 'mroot', 'mstyle', 'mpadded'],
    ...['msub', 'msup', 'msubsup', 'munder', 'mover', 'munderover', 'mmultiscripts', 'mprescripts', 'mphantom'],
    ...['mtable', 'mtr', 'mtd', 'merror', 'semantics'],
  ],
  ALLOWED_ATTR: [
    ...['href', 'src', 'alt', 'title', 'lang', 'dir', 'width', 'height', 'datetime', 'start', 'reversed', 'value'],
    ...['colspan', 'rowspan', 'headers', 'scope', 'span', 'open', 'display', 'mathvariant', 'stretchy', 'accent'],
    'data-place', // the target of a link within the article
  ],
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
  /** Allows web and mail addresses, and anything that is no address at all. */
  ALLOWED_URI_REGEXP: /^(?:https?:|mailto:|[^a-z]|[a-z+.-]+(?:[^a-z+.\-:]|$))/i,
};

/** Minimum length of an embedded image; blank placeholders are shorter. */
const LEAST_DATA = 400;
export const isDataPicture = (address: string): boolean =>
  /^data:image\//i.test(address) && address.length > LEAST_DATA;

/** Larger images are left out of the article. */
export const MOST_PICTURE_BYTES = 8 * 1024 * 1024;
