// Notes on the page itself when each script ran, and whether the page had run a script of its own by then.
// biome-ignore lint/correctness/noUnusedVariables: for the scripts after it
const note = (moment) => {
  const root = document.documentElement;
  root.dataset.words = `${root.dataset.words ?? ''}${moment}:${document.readyState}:${root.dataset.page ?? 'new'} `;
};
