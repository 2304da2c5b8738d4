note('idle');

// What the manifest lets pages have, and what it does not name.
const { dataset } = document.documentElement;
for (const [name, note] of [
  ['seen', 'picture'],
  ['hidden', 'hidden'],
]) {
  const picture = new Image();
  picture.onload = picture.onerror = ({ type }) => {
    dataset[note] = type;
  };
  picture.src = chrome.runtime.getURL(`${name}.svg`);
}
void fetch(chrome.runtime.getURL('seen.svg')).then(({ status }) => {
  dataset.fetched = status;
});
