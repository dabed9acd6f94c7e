// The markup that templates begin with. The marks in it are filled in when a page or mail is made.

const page = (head: string, body: string) => `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    ${head}
  </head>
  <body>
    ${body}
  </body>
</html>
`

const form = (title: string, inner: string) =>
  page(
    `<title>${title}</title>`,
    `<form method="post">
      \${ nonce }
      ${inner}
    </form>`,
  )
const mail = (inner: string) => page('<title>{{header_title}}</title>', `{{logo_block}}\n    ${inner}`)

/** The markup of a page that is built in the browser. */
export const STATE_PAGE = page(
  '<title>{{inpins.title}}</title>',
  `<main id="root">{{{inpins.content}}}</main>
    {{{bind}}}`,
)

export const DEFAULT_HTML: Readonly<Record<string, string>> = {
  ui: page('<title>Components</title>\n    ${ tags }', '${ body }'),
  login: form(
    'Sign in',
    `<input name="username" data-system="inputUsername" autocomplete="username">
      <input name="password" data-system="inputPassword" type="password" autocomplete="current-password">
      <button type="submit" data-system="btnLogin">Sign in</button>`,
  ),
  security: form('Confirm it is you', '<input name="code" inputmode="numeric"> <button type="submit">Confirm</button>'),
  passwordreset: form('New password', '<input name="password" type="password"> <button type="submit">Save</button>'),
  email: mail('<p>{{greeting}}</p>\n    <p>{{intro_text}}</p>\n    {{action_button}}'),
  passwordresetemail: mail('<p>{{greeting}}</p>\n    {{action_button}}'),
}
