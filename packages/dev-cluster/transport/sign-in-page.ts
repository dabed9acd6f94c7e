import type { Stored } from '../store'
import type { User } from '../resources/users'
import { fullName } from '../rights'

const STYLE = `
:root { color-scheme: dark; font: 13px/20px "IBM Plex Sans", "Segoe UI", "Noto Sans", system-ui, sans-serif }
* { box-sizing: border-box }
body { margin: 0; min-height: 100vh; display: grid; place-items: center; padding: 24px;
  background: #060708; color: #e8e9eb }
main { width: 100%; max-width: 400px; padding: 32px; border-radius: 12px; background: #1b1d1f;
  box-shadow: 0 0 0 1px rgb(255 255 255 / .13), 0 24px 72px rgb(0 0 0 / .58) }
header { display: flex; align-items: end; justify-content: space-between; margin-bottom: 28px; color: #b3b7bd }
header svg { color: #e8e9eb }
header span::before { content: ""; display: inline-block; width: 8px; height: 8px; margin-right: 8px;
  border-radius: 50%; background: var(--cluster) }
h1 { margin: 0 0 8px; font-size: 20px; line-height: 28px; font-weight: 600 }
h2 { margin: 28px 0 4px; font-size: 12px; line-height: 16px; font-weight: 400; color: #b3b7bd }
p { margin: 0; color: #b3b7bd }
label { display: block; margin: 16px 0 4px; font-weight: 500; color: #b3b7bd }
input, button { width: 100%; height: 36px; padding: 0 12px; border-radius: 6px; font: inherit; font-size: 14px }
input { border: 1px solid rgb(255 255 255 / .17); background: #101113; color: inherit }
button { margin-top: 20px; border: 0; background: #dfe1e5; color: #151618; font-weight: 500; cursor: pointer }
button:hover { background: #fff }
:focus-visible { outline: 2px solid #6ba5ff; outline-offset: 1px }
ul { display: grid; grid-template-columns: 1fr 1fr; margin: 0 -10px; padding: 0; list-style: none }
li a { display: block; padding: 6px 10px; border-radius: 6px; color: inherit; text-decoration: none }
li a:hover { background: rgb(255 255 255 / .045) }
.refused { margin-top: 16px; padding: 8px 12px; border-radius: 6px; background: rgb(235 87 87 / .14); color: #f59089 }
`
const WORDMARK = `<svg height="28" viewBox="0 0 68 26" fill="none" stroke="currentColor" stroke-width="2.7" \
stroke-linecap="round" stroke-linejoin="round" role="img" aria-label="Kelm"><path d="M2.5 2.5v20M2.5 15.5c5 0 5.5-7 \
10.5-7M2.5 15.5c5 0 5.5 7 10.5 7"/><path d="M18.5 15.5h11.3a6 7 0 1 0-2 5.2"/><path d="M36 2.5v20"/><path d="M42.5 \
22.5v-14M42.5 13.5c0-3.3 1.8-5 4.5-5s4.5 1.7 4.5 5v9M51.5 13.5c0-3.3 1.8-5 4.5-5s4.5 1.7 4.5 5v9"/></svg>`

export interface PageFrame {
  cluster: string
  color: string
}

export interface SignInPage extends PageFrame {
  /** The query of the page's own address: it says where the sign-in returns to. */
  query: URLSearchParams
  users: readonly Stored<User>[]
  username: string
  refused?: string
}

export function signInPage({ query, users, username, refused, ...frame }: SignInPage): string {
  const address = (extra: Record<string, string> = {}) =>
    escape(`/login?${new URLSearchParams({ ...Object.fromEntries(query), ...extra })}`)
  const links = users.map((user) => {
    const link = address({ user: user.username })
    return `<li><a href="${link}" title="${escape(user.username)}">${escape(fullName(user))}</a></li>`
  })
  return page('Sign in', frame, [
    `<form method="post" action="${address()}">`,
    '<label for="username">User name</label>',
    `<input id="username" name="username" value="${escape(username)}" autocomplete="username" required>`,
    '<label for="password">Password</label>',
    '<input id="password" name="password" type="password" autocomplete="current-password" autofocus>',
    refused ? `<p class="refused" role="alert">${escape(refused)}</p>` : '',
    '<button>Sign in</button></form>',
    `<h2>Or sign in as</h2><ul>${links.join('')}</ul>`,
  ])
}

export const notePage = (title: string, text: string, frame: PageFrame): string =>
  page(title, frame, [`<p>${escape(text)}</p>`])

/** A question whose answers lead on, each to an address of its own. */
export const choicePage = (title: string, text: string, answers: Record<string, string>, frame: PageFrame): string =>
  page(title, frame, [
    `<p>${escape(text)}</p><ul>`,
    ...Object.entries(answers).map(([name, address]) => `<li><a href="${escape(address)}">${escape(name)}</a></li>`),
    '</ul>',
  ])

function page(title: string, { cluster, color }: PageFrame, content: readonly string[]): string {
  return `<!doctype html>
<html lang="en" style="--cluster: ${escape(color)}">
<head><meta charset="utf-8"><link rel="icon" href="data:,"><meta name="viewport" content="width=device-width">
<title>${escape(title)} · ${escape(cluster)}</title>
<style>${STYLE}</style></head>
<body><main><header>${WORDMARK}<span>${escape(cluster)}</span></header><h1>${escape(title)}</h1>
${content.join('\n')}
</main></body></html>`
}

const escape = (text: string): string => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`)
