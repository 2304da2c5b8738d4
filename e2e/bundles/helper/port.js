// Opens a line when the page asks for it, speaks twice, hangs up, and notes on the page what it heard.
document.addEventListener('talk', () => {
  const port = chrome.runtime.connect({ name: 'line' });
  const heard = [port.name];
  port.onMessage.addListener((message) => {
    heard.push(message.said);
    if (message.said === 'two') port.disconnect();
  });
  port.onDisconnect.addListener(() => {
    heard.push('end');
    document.documentElement.dataset.talk = heard.join(' ');
  });
  port.postMessage({ said: 'one' });
  port.postMessage({ said: 'two' });
});
