import { css } from '@codemirror/lang-css'
import { html } from '@codemirror/lang-html'
import { javascript } from '@codemirror/lang-javascript'
import type { Extension } from '@codemirror/state'
import { endTags } from './end-tags'

const LANGUAGES: Readonly<Record<string, () => Extension>> = {
  html: () => [endTags, html()],
  css,
  typescript: () => [endTags, javascript({ jsx: true, typescript: true })],
  script: () => javascript(),
  text: () => [],
}

/** The language for "html", "css", "typescript", "script" (without markup) or "text"; else a script with markup. */
export const languageOf = (name: string): Extension =>
  Object.hasOwn(LANGUAGES, name) ? LANGUAGES[name]!() : [endTags, javascript({ jsx: true })]
