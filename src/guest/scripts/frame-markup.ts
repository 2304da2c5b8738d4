/** The markup of a frame's document as it is now, with its pictures and style sheets, so that it needs nothing from elsewhere. */
import type { PageScripts } from '../../shared/page-scripts.ts';

const run: PageScripts['frame-markup'] = (files) => {
  const at = (address: string, base = document.baseURI) => files[URL.parse(address, base)?.href ?? ''];
  const withFiles = (css: string) =>
    css.replace(/url\(\s*(["']?)(.*?)\1\s*\)/g, (all, _quote, address: string) => {
      const file = at(address);
      return file ? `url("${file}")` : all;
    });
  const copy = document.documentElement.cloneNode(true) as HTMLElement;
  const pictures = copy.querySelectorAll('img');
  for (const [index, { currentSrc, src }] of [...document.images].entries()) {
    const picture = pictures[index];
    if (!picture) continue;
    for (const name of ['srcset', 'loading']) picture.removeAttribute(name);
    picture.src = at(currentSrc || src) ?? '';
  }
  for (const sheet of copy.querySelectorAll<HTMLLinkElement>('link[rel~=stylesheet]'))
    sheet.href = at(sheet.href) ?? '';
  for (const style of copy.querySelectorAll('style')) style.textContent = withFiles(style.textContent);
  for (const styled of copy.querySelectorAll('[style]'))
    styled.setAttribute('style', withFiles(styled.getAttribute('style')!));
  for (const gone of copy.querySelectorAll('script, iframe, frame, object, embed, picture > source, meta, base'))
    gone.remove();
  return copy.outerHTML;
};
export default run;
