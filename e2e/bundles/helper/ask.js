// The page asks by an event, since it shares nothing else with this script.
document.addEventListener('ask', async ({ detail }) => {
  const answer = await call(JSON.parse(detail));
  document.dispatchEvent(new CustomEvent('told', { detail: JSON.stringify(answer) }));
});
document.documentElement.dataset.helper = `${typeof note} ${chrome.runtime.getManifest().name}`;
