/**
 * Loads call.js into the extension's background page, answers messages and stores the name of an
 * alarm that rings.
 */
const script = document.createElement('script');
script.src = '/call.js';
document.body.append(script);

let count = 0;
chrome.runtime.onMessage.addListener((message, sender, answer) => {
  count++;
  if (message === 'fault') throw new Error('nobody catches this');
  if (message === 'count') return answer({ count, from: sender.url });
  if (message !== 'never') void call(message).then(answer);
  // Returning true keeps the channel open for a later answer; for "never" none comes.
  return true;
});
chrome.alarms.onAlarm.addListener(({ name }) => chrome.storage.local.set({ rang: name }));
