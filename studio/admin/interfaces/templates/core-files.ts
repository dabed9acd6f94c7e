import { Refused } from '#components/form/refusal'
import { Atom, Braces, FileCode2, Palette } from '@lucide/vue'
import type { Component } from 'vue'

export type CoreFileKey = 'html' | 'reactroot' | 'script' | 'stylesheet'

interface CoreFile {
  key: CoreFileKey
  name: string
  description: string
  icon: Component
  lang: string
}

/** Templates of pages that are built in the browser. */
export const STATE_TYPES = ['state', 'uistate']

const FILES: readonly CoreFile[] = [
  { key: 'html', name: 'template.html', description: 'Default template HTML', icon: FileCode2, lang: 'html' },
  { key: 'reactroot', name: 'react-root.jsx', description: 'Default React Root component', icon: Atom, lang: 'jsx' },
  { key: 'script', name: 'script.js', description: 'Default JavaScript', icon: Braces, lang: 'javascript' },
  { key: 'stylesheet', name: 'style.css', description: 'Default CSS Stylesheet', icon: Palette, lang: 'css' },
]
/** The texts that each template of the type has. */
export const coreFiles = (type: string): readonly CoreFile[] =>
  FILES.filter(({ key }) => key !== 'reactroot' || type === 'uistate')
export const languageOfCore = (key: CoreFileKey): string => FILES.find((file) => file.key === key)!.lang

export const DEFAULT_ROOT = `// const { useState } = React
export default function KelmRoot({ children }) {
  return children
}
`

/** The parts that a text can't do without, each with the message for when it is missing. */
const NEEDS: Readonly<Record<string, readonly (readonly [needed: string, missing: string])[]>> = {
  reactroot: [
    ['return ', 'a react return seem to be missing!'],
    ['export default', 'expot default seem to be missing!'],
    ['children', 'children seem to be missing!'],
  ],
  'html uistate': ['{{{inpins.content}}}', '{{{bind}}}', '{{inpins.title}}'].map((mark) => [mark, `${mark} missing!`]),
  'html ui': ['${ tags }', '${ body }'].map((mark) => [mark, `${mark} tags are required!`]),
  'html login': [
    ['${ nonce }', '${ nonce } missing!'],
    ['data-system="inputUsername"', 'inputUsername is missing, without the username input we cannot login!'],
    ['data-system="inputPassword"', 'inputPassword is missing, without the password input we cannot login!'],
    ['data-system="btnLogin"', 'btnLogin is missing, without the login button we cannot login!'],
    [
      'type="submit"',
      'submit button missing, without the type="submit" on your login button, the login will not work!',
    ],
  ],
}

/** Refuses a text that would leave pages empty, or nobody able to sign in. */
export function checkCore(key: CoreFileKey, type: string, text: string): void {
  const needs = NEEDS[key] ?? NEEDS[`${key} ${type}`] ?? []
  const [, message] = needs.find(([needed]) => !text.includes(needed)) ?? []
  if (message) throw new Refused('Errors', undefined, undefined, [message])
}
