/** Scrollbars that lie over the page like the rest of the frame does. With forced colors, the engine's own are easier to see. */
const STYLE = `@media (forced-colors: none) {
::-webkit-scrollbar { width: 12px; height: 12px; background: transparent; }
::-webkit-scrollbar-track, ::-webkit-scrollbar-track-piece, ::-webkit-scrollbar-corner { background: transparent; }
::-webkit-scrollbar-thumb { background: rgb(128 128 128 / 45%); background-clip: padding-box; border: 3px solid transparent; border-radius: 8px; }
::-webkit-scrollbar-thumb:hover { background-color: rgb(128 128 128 / 70%); }
}`;

export function styleScrollbars(): void {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(STYLE);
  document.adoptedStyleSheets.push(sheet);
}
