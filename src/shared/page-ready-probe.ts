/**
 * Answers once a page looks ready: everything in view has been drawn and stands still. The text is also used in phone apps, inside
 * string literals of their languages, so it contains no character with a meaning there: no dollar, backtick, or backslash.
 */
export const PAGE_READY_CAP_MS = 7000;

export const PAGE_READY_PROBE_JS = `new Promise(function (resolve) {
  var resolved = false;
  function signal() {
    if (resolved) return;
    resolved = true;
    try {
      if (window.QuibAndroid && window.QuibAndroid.invoke) window.QuibAndroid.invoke('navready', 'nav.ready', '{}');
    } catch (error) {}
    resolve(true);
  }
  setTimeout(signal, 7000);

  function visibleImages() {
    var width = window.innerWidth || 0;
    var height = window.innerHeight || 0;
    return Array.prototype.filter.call(document.images, function (image) {
      var box = image.getBoundingClientRect();
      return box.width > 0 && box.height > 0 && box.top < height && box.bottom > 0 && box.left < width && box.right > 0;
    });
  }

  var quiet = 0;
  var finishing = false;
  function settle() {
    if (finishing || resolved) return;
    var pending = visibleImages().filter(function (image) { return !image.complete; });
    if (pending.length === 0) {
      quiet += 1;
      if (quiet >= 3) finish();
      else setTimeout(settle, 150);
      return;
    }
    quiet = 0;
    var left = pending.length;
    pending.forEach(function (image) {
      function done() {
        image.removeEventListener('load', done);
        image.removeEventListener('error', done);
        left -= 1;
        if (left === 0) settle();
      }
      image.addEventListener('load', done);
      image.addEventListener('error', done);
    });
  }

  function finish() {
    finishing = true;
    Promise.resolve(document.fonts && document.fonts.ready).catch(function () {}).then(function () {
      return Promise.all(visibleImages().map(function (image) {
        try {
          return image.decode().catch(function () {});
        } catch (error) {}
      }));
    }).then(stand);
  }

  function stand() {
    var need = 2;
    var budget = 40;
    var moved = false;
    var width = window.innerWidth;
    var height = window.innerHeight;
    var observer = null;
    try {
      observer = new MutationObserver(function () { moved = true; });
      observer.observe(document, { childList: true, subtree: true, attributes: true, characterData: true });
    } catch (error) {}
    function end() {
      if (observer) observer.disconnect();
      signal();
    }
    function frame() {
      if (resolved) return end();
      budget -= 1;
      if (moved || width !== window.innerWidth || height !== window.innerHeight) {
        moved = false;
        width = window.innerWidth;
        height = window.innerHeight;
        need = 2;
      } else need -= 1;
      if (need === 0 || budget <= 0) end();
      else requestAnimationFrame(frame);
    }
    requestAnimationFrame(frame);
  }

  function start() { requestAnimationFrame(settle); }
  var root = document.getElementById('root');
  if (root && root.children.length === 0) {
    var filling = new MutationObserver(function () {
      if (root.children.length === 0) return;
      filling.disconnect();
      start();
    });
    filling.observe(root, { childList: true });
  } else if (document.readyState === 'complete') start();
  else addEventListener('load', start, { once: true });
})`;
