export const CHOOSER_BODY = `
<nav id="places" aria-label="Places"></nav>
<form id="chooser">
  <div class="path"><button type="button" id="up" aria-label="Parent folder" title="Parent folder"><svg viewBox="0 0 24 24"><path d="M12 19V5M6 11l6-6 6 6"/></svg></button>
    <div id="crumbs"></div></div>
  <div id="list" role="listbox" tabindex="0" aria-label="Files"></div>
  <p id="problem" role="alert"></p>
  <div class="fields"><label for="name">Name</label><input id="name" autocomplete="off" spellcheck="false"><select id="filter" aria-label="Kind of file"></select></div>
  <div class="answers"><label class="check"><input type="checkbox" id="hidden">Hidden files</label><button type="button" class="button" id="cancel">Cancel</button><button class="button primary" id="take"></button></div>
</form>
<div id="ask" hidden role="alertdialog" aria-labelledby="question"><div><h2 id="question"></h2><p>The file that is there now will be lost.</p>
  <div class="answers"><button type="button" class="button" id="keep">Cancel</button><button type="button" class="button" id="replace">Replace</button></div></div></div>`;

export const CHOOSER_STYLE = `
main { display: flex; position: relative; }
#places { flex: none; width: 168px; padding: 4px 8px 16px 12px; overflow: auto; }
#places button { display: block; width: 100%; height: 30px; padding: 0 8px; border: 0; background: none; text-align: left; color: var(--dim); overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
#places button:hover { background: var(--sunk); }
#places button[aria-current] { background: var(--sunk); box-shadow: inset 2px 0 0 var(--orange); color: var(--ink); font-weight: 500; }
#places button:focus-visible, #crumbs button:focus-visible, #up:focus-visible { outline-offset: -2px; }
#chooser { flex: 1; min-width: 0; display: flex; flex-direction: column; padding: 0 20px 20px 8px; }
.path { flex: none; display: flex; height: 30px; margin: 4px 0 8px; }
#up { width: 30px; height: 30px; padding: 0; display: grid; place-items: center; border: 0; background: none; color: var(--dim); }
#up:hover, #crumbs button:hover { background: var(--sunk); }
svg { width: 15px; height: 15px; fill: none; stroke: currentColor; stroke-width: 1.6; stroke-linecap: square; flex: none; }
#crumbs { flex: 1; min-width: 0; display: flex; justify-content: flex-start; overflow: hidden; }
#crumbs button { flex: none; max-width: 220px; height: 30px; padding: 0 6px; border: 0; background: none; color: var(--dim); overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
#crumbs button:last-child { color: var(--ink); font-weight: 500; }
#crumbs span { align-self: center; color: var(--faint); }
#list { flex: 1; min-height: 0; overflow: auto; border: 1px solid var(--line2); }
#list:focus-visible { outline: 0; border-color: var(--orange); }
#list [role="option"] { display: flex; align-items: center; gap: 10px; height: 28px; padding: 0 10px; content-visibility: auto; contain-intrinsic-height: 28px; }
#list [role="option"] svg { color: var(--dim); }
#list [role="option"]:hover { background: var(--sunk); }
#list [aria-selected="true"] { background: var(--orange-soft); box-shadow: inset 2px 0 0 var(--orange); }
#list .name { flex: 1; min-width: 0; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
#list .size, #list .date { flex: none; color: var(--faint); font-size: 11px; text-align: right; white-space: pre; }
#list .size { width: 64px; }
#list .date { width: 92px; }
#list .empty { padding: 40px 20px; text-align: center; color: var(--faint); }
#problem { flex: none; min-height: 0; color: var(--red); }
#problem:not(:empty) { padding-top: 8px; }
.fields { flex: none; display: flex; align-items: center; gap: 10px; margin-top: 12px; }
.fields label { color: var(--dim); }
#name { flex: 1; min-width: 0; }
#filter { flex: none; width: 190px; padding-right: 26px; cursor: default; text-overflow: ellipsis; background: var(--sunk) no-repeat right 9px center / 10px url('data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 10 10"><path d="M1.5 3.5 5 7l3.5-3.5" fill="none" stroke="%23888" stroke-width="1.4"/></svg>'); }
#filter option { background: var(--raise); }
.answers { flex: none; display: flex; align-items: center; justify-content: flex-end; gap: 8px; margin-top: 16px; }
.answers .button { min-width: 84px; }
.check { margin-right: auto; display: flex; align-items: center; gap: 8px; color: var(--dim); }
.check input { width: 14px; height: 14px; border: 1px solid var(--line2); background: var(--sunk); }
.check input:checked { border-color: var(--fill); background: var(--fill) center / 10px url('data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 10 10"><path d="m1.5 5 2.5 2.5 4.5-5" fill="none" stroke="white" stroke-width="1.6"/></svg>'); }
#ask { position: absolute; inset: 0; display: grid; place-items: center; background: color-mix(in srgb, var(--raise) 60%, transparent); }
#ask[hidden] { display: none; }
#ask > div { width: 400px; padding: 20px; border: 1px solid var(--line2); background: var(--raise); box-shadow: 0 12px 32px -8px rgb(0 0 0 / .4); }
#ask h2 { font: 500 13px/20px "IBM Plex Mono", monospace; overflow-wrap: anywhere; }
#ask p { margin-top: 6px; color: var(--dim); }
`;
