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
// A frame of its own in the page has all of the extension's files.
addEventListener('message', ({ data }) => {
  dataset.panels = (dataset.panels ?? '') + data;
});
const frame = document.createElement('iframe');
frame.src = chrome.runtime.getURL('panel.html');
const box = document.createElement('div');
box.innerHTML = `<iframe src="${chrome.runtime.getURL('panel.html')}"></iframe>`;
document.body.append(frame, box);
void fetch(chrome.runtime.getURL('seen.svg')).then(({ status }) => {
  dataset.fetched = status;
});
