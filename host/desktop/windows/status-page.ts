/*
 * Turns a few texts into a self-contained HTML document and loads it into a page as a data:
 * address. showStatusPage renders, encodes and loads it; showsStatus later recognises such a page
 * by the scheme of its address alone, so no list of these pages has to be kept. Rendering needs no
 * page, which lets its result be checked as a plain string.
 */
import type { Page } from '#runtime/types'

export interface StatusPageContent {
  /** The studio is expected soon: a blue badge "Waiting" and a spinner. */
  waiting?: boolean
  /**
   * Has no effect while waiting is set; a failure without a badge says "Failed to load".
   */
  badge?: string
  title: string
  hint: string
  details?: string[]
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }
/**
 * One pass over the text replaces the ampersand along with the other signs, so no entity is
 * escaped a second time: a<b becomes a&lt;b.
 */
const escaped = (value: unknown): string => String(value).replace(/[&<>"]/g, (sign) => ENTITIES[sign]!)

/** Takes the place of a studio page that can't be shown. It loads and runs nothing, so what broke can't break it. */
export async function showStatusPage(page: Page, content: StatusPageContent): Promise<void> {
  // The encoding is needed because a bare #, as in the colours of the style, would start the
  // fragment and cut the document off there.
  if (!page.destroyed) await page.load(`data:text/html;charset=utf-8,${encodeURIComponent(renderStatusHtml(content))}`)
}

/** Such a page leads nowhere by itself. */
export const showsStatus = ({ page }: { page: Page }): boolean => page.url().startsWith('data:')

export function renderStatusHtml({ waiting = false, badge, title, hint, details = [] }: StatusPageContent): string {
  const label = waiting ? 'Waiting' : (badge ?? 'Failed to load')
  // Without details this is an empty string, and the template then prints that in place of a list.
  const lines = details.map((line) => `<li>${escaped(line)}</li>`).join('')
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Kelm Studio</title>
<style>${STYLE}</style>
<body class="${waiting ? 'waiting' : 'failed'}">
<div class="drag"></div>
<main>
<span class="badge">${escaped(label)}</span>
<h1>${waiting ? '<i class="spinner"></i>' : ''}${escaped(title)}</h1>
<p>${escaped(hint)}</p>
${lines && `<ul>${lines}</ul>`}
</main>
</body>
</html>`
}

/**
 * The tint is a bare triple of numbers so that rgb() and rgba() can both take it, each with its
 * own opacity.
 */
const STYLE = `
html, body { height: 100%; margin: 0 }
body {
  --tint: 220, 38, 38;
  display: grid; place-items: center;
  background: #030303; color: #e5e9f0;
  font: 15px/1.55 system-ui, sans-serif;
  user-select: none; cursor: default;
}
body.waiting { --tint: 59, 130, 246 }
.drag { position: fixed; inset: 0 0 auto; height: 40px; -webkit-app-region: drag }
main { box-sizing: border-box; width: min(620px, 100% - 48px); -webkit-app-region: no-drag }
.badge {
  padding: 3px 10px; border-radius: 999px; font-size: 12px; font-weight: 600;
  color: rgb(var(--tint)); background: rgba(var(--tint), .16); filter: brightness(1.35);
}
h1 { display: flex; align-items: center; gap: 12px; margin: 18px 0 8px; font-size: 24px; font-weight: 600 }
p { margin: 0; color: #a3adbd }
ul { margin: 22px 0 0; padding: 14px 16px; list-style: none; border-radius: 8px; background: #0d1117 }
li {
  font: 12.5px/1.7 ui-monospace, monospace; color: #c3ccd9; overflow-wrap: anywhere;
  user-select: text; cursor: text;
}
.spinner {
  width: 16px; height: 16px; border-radius: 50%;
  border: 2px solid rgba(var(--tint), .3); border-top-color: rgb(var(--tint));
  animation: turn .9s linear infinite;
}
@keyframes turn { to { transform: rotate(1turn) } }
`
