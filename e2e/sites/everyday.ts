/** What real pages are made of, all on a few pages: fields, editing, dragging, files, questions, media. */
import type { Page } from './pages.ts';

/**
 * Builds a record of test pages, keyed by path, that pages.ts spreads into its own table. Each
 * entry holds markup and, with it or instead of it, a script as plain text; nothing here runs on
 * the server once the strings are built. The scripts reach elements through their ids as global
 * names, which works because the script is placed behind the body. Three of the pages write what
 * happens to them into the element "log", so that it can be read from the document afterwards; the
 * one meant for a frame posts its finding to its parent instead.
 */
const LOG = `const heard = []; const tell = (...words) => { heard.push(words.join(' ')); document.getElementById('log').textContent = heard.slice(-12).join('\\n'); };`;

/**
 * In /fields the listeners sit on the window and capture, because "invalid" does not bubble and
 * would not be heard otherwise. Files of a folder are told by their relative path, others by name,
 * as their relative path is empty. The form cancels its submit, or the page would load anew and
 * lose its log. In /editing, cancelling "dragover" is what makes the target accept a drop. Its
 * answer helper starts the work within a promise, so that an error thrown at once is logged like a
 * rejection, and a result of undefined is logged as "done".
 */
export const everyday: Record<string, Page> = {
  '/fields': {
    about: 'Fields of every kind',
    body: `<style>label{display:inline-block;width:300px;margin:4px 0}</style>
      <label>List <select id="list">${Array.from({ length: 40 }, (_, index) => `<option>Choice ${index}`).join('')}</select></label>
      <label>Several <select id="several" multiple size="3"><optgroup label="Fruit"><option>Apple<option>Pear</optgroup><option disabled>None<option>Plum</select></label>
      <label>Date <input id="date" type="date"></label><label>Time <input id="time" type="time"></label>
      <label>Moment <input id="moment" type="datetime-local"></label><label>Month <input id="month" type="month"></label><label>Week <input id="week" type="week"></label>
      <label>Colour <input id="colour" type="color" value="#3366aa"></label><label>Range <input id="range" type="range"></label>
      <label>Number <input id="number" type="number" value="5"></label>
      <label>Town <input id="town" list="towns"><datalist id="towns"><option>Lisbon<option>Ljubljana<option>London<option>Oslo</datalist></label>
      <label>Needed <input id="needed" required form="check"></label><form id="check"><button id="send">Check</button></form>
      <label>File <input id="file" type="file" accept="image/*"></label><label>Files <input id="files" type="file" multiple></label><label>Folder <input id="folder" type="file" webkitdirectory></label>
      <details><summary>More</summary>Less</details><button id="open" popovertarget="pop">Popover</button><div id="pop" popover>Popped</div>
      <button id="modal">Modal</button><dialog id="box"><form method="dialog"><button>Fine</button></form></dialog>
      <pre id="log"></pre>`,
    script: `${LOG} for (const type of ['input', 'change', 'invalid', 'cancel']) addEventListener(type, ({ target }) => tell(type, target.id, target.files ? [...target.files].map((file) => file.webkitRelativePath || file.name) : target.value), true);
      modal.onclick = () => box.showModal(); check.onsubmit = (event) => event.preventDefault();`,
  },
  '/editing': {
    about: 'Text to write, mark, copy, drag and drop',
    body: `<textarea id="text" rows="3" cols="50">Plain words</textarea><div id="rich" contenteditable style="border:1px solid;padding:8px;min-height:60px"><b>Bold</b> and <i>slanted</i> wrods</div>
      <p id="source">Some text to <a id="link" href="/page?title=Dragged">copy</a> from here.</p><img id="picture" src="/icon.svg" width="64" height="64" alt="Square">
      <div id="card" draggable="true" style="display:inline-block;padding:12px;background:#cde">Card</div> <div id="target" style="display:inline-block;padding:20px 60px;background:#eee">Drop here</div>
      <div><button id="write">Write</button> <button id="read">Read</button> <button id="write-picture">Write picture</button> <button id="old">Old copy</button></div><pre id="log"></pre>`,
    script: `${LOG} for (const type of ['compositionstart', 'compositionupdate', 'compositionend', 'copy', 'cut', 'paste', 'beforeinput', 'dragstart', 'dragend']) addEventListener(type, (event) => tell(type, event.target.id ?? '', event.inputType ?? '', event.data ?? '', type === 'paste' ? event.clipboardData.types : ''));
      target.ondragover = (event) => event.preventDefault();
      target.ondrop = (event) => { event.preventDefault(); tell('drop', event.dataTransfer.types, event.dataTransfer.getData('text/plain'), [...event.dataTransfer.files].map((file) => file.name + ':' + file.size)); };
      card.ondragstart = (event) => event.dataTransfer.setData('text/plain', 'the card');
      const answer = (name, work) => { document.getElementById(name).onclick = () => Promise.resolve().then(work).then((value) => tell(name, value ?? 'done'), (error) => tell(name, error.name, error.message)); };
      answer('write', () => navigator.clipboard.writeText('written by a script'));
      answer('read', async () => { const [item] = await navigator.clipboard.read(); return item.types + ' ' + (item.types.includes('text/plain') ? await (await item.getType('text/plain')).text() : ''); });
      answer('write-picture', async () => { const canvas = new OffscreenCanvas(20, 20); canvas.getContext('2d').fillRect(0, 0, 9, 9); await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })]); });
      answer('old', () => { getSelection().selectAllChildren(source); return document.execCommand('copy'); });`,
  },
  '/in-frame': {
    about: 'Tells the page around it which cookies it may keep',
    script: "document.cookie = 'seen=1; Secure; SameSite=None'; parent.postMessage(document.cookie, '*');",
  },
  '/abilities': {
    about: 'Tries what pages can use and says what works',
    body: '<pre id="log"></pre><canvas id="drawing"></canvas>',
    script: `${LOG} const tries = {
      webgl: () => !!drawing.getContext('webgl'), webgl2: () => !!new OffscreenCanvas(1, 1).getContext('webgl2'),
      worker: () => new Promise((yes) => { new Worker(URL.createObjectURL(new Blob(['postMessage("works")']))).onmessage = ({ data }) => yes(data); }),
      shared: () => new Promise((yes, no) => { const worker = new SharedWorker('data:text/javascript,onconnect=({ports:[port]})=>port.postMessage("works")'); worker.port.onmessage = ({ data }) => yes(data); worker.onerror = no; }),
      wasm: async () => (await WebAssembly.instantiate(new Uint8Array([0, 97, 115, 109, 1, 0, 0, 0]))).instance instanceof WebAssembly.Instance,
      database: () => new Promise((yes, no) => { const ask = indexedDB.open('kept', 1); ask.onupgradeneeded = () => ask.result.createObjectStore('things'); ask.onerror = no;
        ask.onsuccess = () => { const things = ask.result.transaction('things', 'readwrite').objectStore('things'); things.get('visits').onsuccess = ({ target }) => { const visits = (target.result ?? 0) + 1; things.put(visits, 'visits'); yes(visits); }; }; }),
      cookie: () => { document.cookie = 'kept=yes; max-age=9999; secure'; return document.cookie; },
      files: async () => !!(await navigator.storage.getDirectory()), caches: async () => !!(await caches.open('one')), locks: () => navigator.locks.request('one', () => 'held'),
      channel: () => new Promise((yes) => { new BroadcastChannel('one').onmessage = ({ data }) => yes(data); new BroadcastChannel('one').postMessage('heard'); }),
      calls: async () => { const [one, two] = [new RTCPeerConnection(), new RTCPeerConnection()]; one.onicecandidate = ({ candidate }) => two.addIceCandidate(candidate); two.onicecandidate = ({ candidate }) => one.addIceCandidate(candidate);
        const channel = one.createDataChannel('talk'); await one.setLocalDescription(); await two.setRemoteDescription(one.localDescription); await two.setLocalDescription(); await one.setRemoteDescription(two.localDescription);
        return new Promise((yes) => { channel.onopen = () => yes('connected'); }); },
      notifications: () => Notification.permission, speech: () => 'speechSynthesis' in window, vibrate: () => typeof navigator.vibrate, share: () => typeof navigator.share,
      estimate: async () => (await navigator.storage.estimate()).quota > 1e6, persist: () => navigator.storage.persist(), wake: async () => !!(await navigator.wakeLock.request('screen')),
      passkeys: () => typeof PublicKeyCredential, printing: () => typeof print, devices: async () => (await navigator.mediaDevices.enumerateDevices()).length,
    };
    globalThis.results = Promise.all(Object.entries(tries).map(async ([name, work]) => [name, await Promise.race([Promise.resolve().then(work).catch((error) => error.name + ': ' + error.message), new Promise((late) => setTimeout(late, 30_000, 'no answer'))])]))
      .then((found) => { document.getElementById('log').textContent = found.map((entry) => entry.join(': ')).join('\\n'); return Object.fromEntries(found); });`,
  },
};
