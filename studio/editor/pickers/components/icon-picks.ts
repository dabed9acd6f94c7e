import { textOf } from '#libs/values'
import { h, type FunctionalComponent } from 'vue'
import type { Pick } from '../choice/pick'

/** The styles in which icons are drawn. All have the same names, except "fab", which has its own. */
export const ICON_STYLES = ['fal', 'far', 'fas', 'fad', 'fab']
const USUAL = 'fas'

const wordsIn = (value: unknown): string[] => textOf(value).split(' ').filter(Boolean)

/** The style and name of the icon in a block's class text, such as "fas fa-user". */
export function readIcon(value: unknown): { readonly style: string; readonly name: string } {
  const words = wordsIn(value)
  const isStyle = (word: string) => ICON_STYLES.includes(word)
  return {
    style: words.findLast(isStyle) ?? USUAL,
    name: words.findLast((word) => !isStyle(word))?.replace(/^fa-/, '') ?? '',
  }
}

export const iconClass = (style: string, name: string): string =>
  `${style} ${name.startsWith('fa-') ? name : `fa-${name}`}`

/** Styles that the studio's free icons lack, and the nearest ones in which they are drawn instead. */
const NEAREST: Readonly<Record<string, string>> = { fal: 'far', fad: 'fas' }

const lookOf =
  (style: string, name: string): FunctionalComponent =>
  () =>
    h('i', { class: ['icon', name && iconClass(NEAREST[style] ?? style, name)], 'aria-hidden': true })

const MOST = 30

/** Rows to choose an icon from. `choose` gets no name if the icon is to be removed. */
export function iconPicks(
  names: readonly string[],
  text: string,
  { value, style }: { readonly value: unknown; readonly style: string },
  choose: (name: string) => unknown,
): Pick[] {
  const held = wordsIn(value).map((word) => word.replace(/^fa[^-]*-/, ''))
  const row = (name: string): Pick => ({
    key: name,
    icon: lookOf(style, style === 'fab' && names.includes(name) ? '' : name),
    name,
    choose: () => choose(name),
    isChosen: held.includes(name),
    takesEnter: name === text,
  })
  const found = names.filter((name) => name.includes(text))
  const [first, others] = [true, false].map((begins) => found.filter((name) => name.startsWith(text) === begins))
  const rows = [...first!, ...others!].slice(0, MOST).map(row)
  if (names.includes(text)) return rows
  if (text)
    return [
      {
        ...row(text),
        key: 'typed',
        kind: 'offer',
        verb: 'use',
        text: rows.length ? 'Use this name.' : "Sorry, couldn't find icon in list. Hit enter to use it all the same.",
      },
      ...rows,
    ]
  const own = readIcon(value)
  const active: Pick = {
    ...row(''),
    key: 'none',
    kind: 'held',
    icon: lookOf(own.style, own.name),
    name: textOf(value),
    isChosen: true,
    verb: 'remove',
    text: 'This icon is currently active. Tap to remove.',
    part: '',
  }
  return held.length ? [active, ...rows] : rows
}
