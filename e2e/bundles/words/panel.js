// Tells the embedding page that this panel has run.
parent.postMessage('panel ', '*');
