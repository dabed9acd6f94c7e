/** The shell page stands even when the studio's own files are missing, so it carries the few rules that it needs. */
export const SHELL_STYLE = `
@font-face { font-family: "Studio"; font-weight: 100 700; src: url(font.woff2); }
:root {
  color-scheme: dark;
  --float: #222427; --line: rgb(255 255 255 / .13); --text: #e8e9eb; --soft: #b3b7bd; --off: #6a6f77;
  --press: rgb(255 255 255 / .08); --focus: #6ba5ff;
}
html, body { height: 100%; margin: 0; }
body {
  display: flex; flex-direction: column; overflow: hidden; background: #030303; color: var(--text);
  font: 13px/20px "Studio", "Segoe UI", "Noto Sans", system-ui, sans-serif; user-select: none;
}
button { font: inherit; color: inherit; border: 0; background: none; }

#stage { position: relative; flex: 1; min-height: 0; }
#menu { display: flex; flex: none; height: 28px; padding: 0 4px; background: #101113; }
#menu[hidden] { display: none; }
#menu .title { padding: 0 8px; border-radius: 4px; color: var(--soft); }
#menu .title:focus-visible { outline-offset: -2px; }
#menu .title[aria-expanded=true] { outline: 0; }
#menu:not(:has([aria-expanded=true])) .title:hover, #menu .title[aria-expanded=true] {
  background: var(--press); color: var(--text);
}
#cover { position: fixed; inset: 28px 0 0; z-index: 1; }

.menu {
  position: fixed; z-index: 2; min-width: 200px; max-height: calc(100vh - 8px); overflow: auto; padding: 4px;
  box-sizing: border-box; border-radius: 8px; background: var(--float);
  box-shadow: 0 0 0 1px var(--line), 0 10px 28px rgb(0 0 0 / .42);
}
.menu hr { height: 1px; margin: 4px 0; border: 0; background: rgb(255 255 255 / .075); }
.row {
  display: flex; align-items: center; gap: 8px; width: 100%; height: 28px; padding: 0 8px 0 4px; border-radius: 4px;
  text-align: left; white-space: pre;
}
.row:focus:enabled, .row[aria-expanded=true] { background: var(--press); outline: 0; }
.row:disabled { color: var(--off); }
.mark { width: 16px; text-align: center; }
.mark img { vertical-align: -1px; }
.label { flex: 1; max-width: 400px; overflow: hidden; text-overflow: ellipsis; }
.keys { margin-left: 24px; color: var(--soft); font-size: 12px; }

dialog {
  width: 420px; max-width: calc(100vw - 48px); box-sizing: border-box; padding: 20px; border: 0; border-radius: 12px;
  background: var(--float); color: var(--text); box-shadow: 0 0 0 1px var(--line), 0 24px 72px rgb(0 0 0 / .58);
}
dialog[open] { display: flex; flex-direction: column; }
dialog > * { flex: none; }
dialog::backdrop { background: rgb(6 7 8 / .62); }
dialog h1 { margin: 0; font-size: 14px; font-weight: 600; overflow-wrap: anywhere; }
dialog h2 { margin: 0 0 4px; font-size: 12px; font-weight: 400; color: var(--soft); }
dialog p {
  flex: 0 1 auto; margin: 8px 0 0; overflow: auto; color: var(--soft); white-space: pre-wrap; overflow-wrap: anywhere;
  user-select: text;
}
dialog label { display: flex; align-items: center; gap: 8px; margin-top: 12px; }
dialog footer { display: flex; justify-content: flex-end; flex-wrap: wrap; gap: 8px; margin-top: 20px; }
dialog footer button { height: 28px; padding: 0 12px; border-radius: 6px; box-shadow: inset 0 0 0 1px var(--line); }
dialog footer button:hover { background: var(--press); }
dialog[aria-disabled=true] footer button { opacity: .6; }
dialog footer .default { background: #dfe1e5; color: #151618; }
dialog footer .default:hover { background: #fff; }
:focus-visible { outline: 2px solid var(--focus); outline-offset: 1px; }
`
