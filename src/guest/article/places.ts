/** Links that lead to another place of the same article: notes, and the way back from them. */

const TITLES = 'h1, h2, h3, h4, h5, h6';
const BOXES = 'div, section, article, main, header';

/** Returns a function that makes links work in the article made from the copy. If the article lacks their target, they lead to the page. */
export function markPlaces(copy: Document): (article: Element) => void {
  const page = location.href.split('#')[0]!;
  const links = [...copy.querySelectorAll<HTMLAnchorElement>('a[href*="#"]')].flatMap((link) => {
    const address = URL.parse(link.getAttribute('href')!, document.baseURI);
    const name = address?.href.startsWith(`${page}#`) && decoded(address.hash.slice(1));
    return name
      ? { link, address: address!, target: copy.getElementById(name) ?? copy.getElementsByName(name)[0] }
      : [];
  });
  links.forEach(({ link, address, target }, index) => {
    const title = link.closest(TITLES);
    if (title && target && (target.contains(title) || title.contains(target))) {
      // A heading that links to itself. As an ordinary link, it would cost the article its title and text.
      if (/[\p{L}\p{N}]/u.test(link.textContent)) link.replaceWith(...link.childNodes);
      else link.remove();
      return;
    }
    link.dataset.to = String(index);
    link.setAttribute('href', address.hash);
    // The box itself may be removed, but the heading or paragraph in it stays.
    const inside = target?.matches(BOXES) && target.querySelector(`${TITLES}, p, li, dt, dd, td, pre`);
    const place = inside || target?.closest(TITLES) || target;
    place?.setAttribute('data-places', `${place.getAttribute('data-places') ?? ''} ${index}`);
  });
  return (article) => {
    const places = new Map<string, string>();
    article.querySelectorAll('[data-places]').forEach((place, index) => {
      place.setAttribute('data-place', String(index));
      for (const link of place.getAttribute('data-places')!.trim().split(' ')) places.set(link, String(index));
    });
    for (const link of article.querySelectorAll<HTMLElement>('a[data-to]')) {
      const place = places.get(link.dataset.to!);
      link.setAttribute('href', place ? `#${place}` : links[Number(link.dataset.to)]!.address.href);
    }
  };
}

function decoded(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}
