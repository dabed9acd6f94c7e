import { textOf } from '#libs/values'
import { h, type Component, type VNodeChild } from 'vue'
import { markWords } from '../../format/mark-words'
import type { Cell } from './cell'

// The small pieces that several cell kinds are made of.

export type Tone = 'purple' | 'bad' | 'info' | 'ok' | 'warn' | ''

export const badge = (text: string, tone: Tone = '') => h('span', { class: ['badge', tone] }, text)
export const code = (text: string) => h('code', text)
export const faint = (content: VNodeChild) => h('span', { class: 'faint' }, [content])
export const small = (content: VNodeChild) => h('small', { class: 'row-note' }, [content])
export const icon = (shape: Component, props = {}) => h(shape, { class: 'i-sm', 'aria-hidden': true, ...props })

/** The text with the words of the search box marked in it. */
export const marked = ({ table }: Cell, text: string): VNodeChild => markWords(text, table.typed().split(' '))

export interface LinkOptions {
  newWindow?: boolean
  title?: string
  class?: unknown
}

/** `page` is the address behind the host, made with `address`. */
export const link = ({ table }: Cell, page: string, content: VNodeChild, options: LinkOptions = {}) =>
  h(
    'a',
    {
      class: options.class ?? 'row-title',
      href: `/${table.host}${page}`,
      target: options.newWindow ? '_blank' : undefined,
      title: options.title,
    },
    [content],
  )

const BUTTON = 'dt-columns-btn btn btn-quiet btn-small'

/** A link that is an icon, or a few words. */
export const iconLink = (cell: Cell, page: string, shape: Component, label: string, newWindow = false) =>
  h(
    'a',
    {
      class: [BUTTON, 'btn-icon'],
      href: `/${cell.table.host}${page}`,
      target: newWindow ? '_blank' : undefined,
      title: label,
      'aria-label': label,
    },
    [icon(shape)],
  )

/** Runs only for a click without Shift, Alt or Ctrl: those ask for something else. */
export const onPlainClick = (run: (event: MouseEvent) => void) => (event: MouseEvent) => {
  if (event.shiftKey || event.altKey || event.ctrlKey) event.preventDefault()
  else run(event)
}

/** A small button; `content` stands behind its icon. */
export const button = (shape: Component, title: string, run: () => void, content?: VNodeChild, tone = '') =>
  h(
    'button',
    {
      type: 'button',
      class: [BUTTON, tone, { 'btn-icon': content === undefined }],
      title,
      'aria-label': title,
      onClick: onPlainClick(run),
    },
    [icon(shape), content],
  )

/** The three numbers of a block's or tag's colour, for "--kind". */
export const kindColor = (key: unknown): string | undefined => window.type_colors?.[`${textOf(key)}_main`]

export const kindStyle = (key: unknown) => ({ '--kind': kindColor(key) })
