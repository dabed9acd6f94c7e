import { md5 } from '@noble/hashes/legacy.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { jsonIn } from '#libs/values'
import type {
  ActionRecord,
  ActionTypeDefinition,
  ComponentAttribute,
  ComponentContent,
  ContentPin,
} from '../../model/records'

/** "?" if the cluster doesn't tell its version. No rule that depends on it applies then. */
export type CoreVersion = number | '?'
export const NAMED_ELEMENTS = 110112
export const CLEAN_MARKUP = 120000
export const isSince = (core: CoreVersion, version: number): boolean => core !== '?' && core >= version

export const zpad = (number: number): string => String(number).padStart(4, '0')
export const copyName = (name: string, number: number): string => `${name}_duplicate_${zpad(number)}`

const EVENTS = ['clickevent', 'inputevent', 'generalevent'] as const

export interface EventMark {
  readonly kind: (typeof EVENTS)[number]
  readonly name: string
  readonly isMain: boolean
}

interface Offered {
  readonly class: boolean
  readonly style: boolean
}

/** The markup of a component block, with the parts from which its pins follow. */
export interface Markup {
  readonly html: string
  /** Elements by name, in the order of the markup. */
  readonly elements: ReadonlyMap<string, Offered>
  /** The element that shows each content. Empty with older clusters, as is `free`. */
  readonly shownBy: ReadonlyMap<string, string>
  /** Names of elements that show no content. */
  readonly free: readonly string[]
  readonly events: readonly EventMark[]
  readonly subOutlets: readonly string[]
}

/** Known hashes by text. They took half the time of a build, and never change. */
const hashes = new Map<string, string>()
const MOST_HASHES = 10_000

function hashOf(text: string): string {
  let hash = hashes.get(text)
  if (hash) return hash
  if (hashes.size >= MOST_HASHES) hashes.clear()
  hashes.set(text, (hash = bytesToHex(md5(utf8ToBytes(text)))))
  return hash
}

/** Whether only some elements have a class and style of their own: those that the definition marks. */
const offersFew = (type: string) =>
  /^component_(custom|translate)_/.test(type) && type !== 'component_custom_input_file'

/** The in-pins that hold something. A content also counts as filled if only one of its further pins holds something. */
function filledPins({ in_pins = [] }: Partial<ActionRecord>): ReadonlySet<string> {
  const ids = in_pins.flatMap(({ in_id }) => in_id ?? [])
  return new Set([...ids, ...ids.map((id) => id.replace(/_extended_\d+/g, ''))])
}

/**
 * Makes the markup of a block. Null if there is no element, or far too many. The markup is never part of a page, so
 * nothing in it runs or is loaded.
 */
export function renderMarkup(
  block: Partial<ActionRecord>,
  { html, contents = [] }: ActionTypeDefinition,
  coreVersion: CoreVersion,
): Markup | null {
  const { type = '', outlet, _meta: { guid } = { guid: '' } } = block
  const namesElements = isSince(coreVersion, NAMED_ELEMENTS)
  const isClean = isSince(coreVersion, CLEAN_MARKUP)
  const isMarked = !isClean && coreVersion !== '?'

  const fragment = fragmentOf((type !== 'uistyle_custom' && html) || '<div bp-element="main"></div>')
  if (!fragment.firstElementChild) return null

  const copies = addCopies(fragment, block.content_pins)
  if (!copies) return null
  const filled = filledPins(block)
  const groups: Groups = new Map()
  const elements = new Map<string, Offered>()
  const subOutlets: string[] = []
  for (const element of marked(fragment, 'element')) {
    const name = nameOf(element)
    const isOffered = (part: string) =>
      !offersFew(type) || Boolean(element.getAttribute(`bp-expose-${part}`)) || filled.has(`${part}-${name}`)
    const offered = { class: isOffered('class'), style: isOffered('style') }
    const group = groups.get(name)
    if (group) group.push(element)
    else groups.set(name, [element])
    elements.set(name, offered)
    const placeholder = `var(--element-${name}-placeholder)`
    if (namesElements && offered.class) addClasses(element, placeholder)
    if (namesElements && offered.style) element.style?.setProperty('content', placeholder)
    if (!outlet || name === 'main') continue
    subOutlets.push(`${outlet}-${name}`)
    element.setAttribute('bp-outlet', hashOf(`${outlet}-${name}`))
  }
  for (const element of groups.get('main') ?? []) {
    if (type === 'uicomponent_rowrender_return' && !element.innerHTML) element.textContent = '{{ content }}'
    if (guid && isMarked) element.setAttribute('bp-guid', guid)
    if (outlet) element.setAttribute('bp-outlet', hashOf(outlet))
  }

  const shownBy = new Map<string, string>()
  const free = new Set(namesElements ? elements.keys() : [])
  for (const { content, element: name = '' } of [...contents, ...copies]) {
    if (free.delete(name)) shownBy.set(content, name)
    for (const element of filled.has(content) ? (groups.get(name) ?? []) : []) {
      element.textContent = `{{ ${content} }}`
      if (isMarked) element.setAttribute('bp-content', content)
    }
  }
  for (const element of marked(fragment, 'translate'))
    element.textContent = `{{ bp-translate-${element.getAttribute('bp-translate')} }}`

  dress(block, groups)
  const events = markEvents(fragment, guid)
  if (isClean) for (const element of marked(fragment, 'element')) element.removeAttribute('bp-element')
  const markup = [...fragment.children].map(({ outerHTML }) => outerHTML).join('')
  return { html: markup, elements, shownBy, free: [...free], events, subOutlets }
}

/** The elements of each name. */
type Groups = Map<string, HTMLElement[]>

const marked = (fragment: DocumentFragment, mark: string) => [...fragment.querySelectorAll<HTMLElement>(`[bp-${mark}]`)]
const nameOf = (element: Element): string => element.getAttribute('bp-element') ?? ''

function fragmentOf(html: string): DocumentFragment {
  const template = document.createElement('template')
  template.innerHTML = html
  return template.content
}

/** The names of the elements in some markup, in their order. */
export const elementNames = (html = ''): string[] => [
  ...new Set(marked(fragmentOf(html), 'element').map(nameOf).filter(Boolean)),
]

/** The largest number of copied elements. Copies of copies soon exceed what any page shows, and block the window. */
const MOST_COPIED = 10_000

/** Adds the copies of elements behind them. Each copy shows a content of its own. Null if there are too many. */
function addCopies(fragment: DocumentFragment, pins: readonly ContentPin[] = []): ComponentContent[] | null {
  let copied = 0
  const contents = pins.flatMap(({ content = '', duplicate_count = 0 }) => {
    const source = duplicate_count > 0 && marked(fragment, 'element').find((element) => nameOf(element) === content)
    if (!source) return []
    copied += duplicate_count * (1 + source.querySelectorAll('*').length)
    if (copied > MOST_COPIED) return []
    const copies = Array.from({ length: duplicate_count }, (_, index) => {
      const copy = source.cloneNode(true) as HTMLElement
      copy.setAttribute('bp-element', copyName(content, index + 1))
      return copy
    })
    source.after(...copies)
    return copies.map(nameOf).map((name) => ({ content: name, element: name }))
  })
  return copied > MOST_COPIED ? null : contents
}

/** Writes the block's attributes and styles on its elements. */
function dress({ attributes = [], styling = [] }: Partial<ActionRecord>, groups: Groups): void {
  const targetsOf = ({ element }: ComponentAttribute) => groups.get(element || 'main') ?? []
  for (const entry of attributes) {
    const name = entry.attribute || entry.key
    const value = attributeValue(entry)
    if (name && value !== null) for (const element of targetsOf(entry)) setAttribute(element, name, value)
  }
  for (const entry of styling) {
    const value = entry.exposed ? placeOfPin('st', entry) : withoutQuotes(String(entry.value ?? ''))
    if (entry.key) for (const { style } of targetsOf(entry)) style?.setProperty(entry.key, value)
  }
}

/** Marks elements on which events can happen. The block's guid tells them apart. */
const markEvents = (fragment: DocumentFragment, guid: string): EventMark[] =>
  EVENTS.flatMap((kind) =>
    marked(fragment, kind).map((element) => {
      const [name, isMain] = [element.getAttribute(`bp-${kind}`) ?? '', nameOf(element) === 'main']
      if (isMain) element.setAttribute('bp-guid', guid)
      else if (!element.hasAttribute('bp-guid'))
        element.setAttribute('bp-guid', `event-${kind}-${name}-${guid.slice(0, 10)}`)
      return { kind, name, isMain }
    }),
  )

const withoutQuotes = (text: string): string => text.replaceAll('"', '')

/** The placeholder for the value that comes through an entry's pin. */
const placeOfPin = (kind: 'at' | 'st', { key, element }: ComponentAttribute): string =>
  `var(--pin-${kind}-${key}-${element})`

/** The text of an attribute. Null if it isn't written. */
function attributeValue(entry: ComponentAttribute): string | null {
  const value = entry.exposed ? placeOfPin('at', entry) : storedValue(entry)
  if (typeof value === 'string') return withoutQuotes(value) || null
  if (!value) return null
  return typeof value === 'number' ? String(value) : ''
}

/** The stored form of a value, which `storedValue` reads again. */
export const holding = (value: unknown): Pick<ComponentAttribute, 'type' | 'value'> =>
  typeof value === 'string' ? { type: 'value', value } : { type: 'stringified', value: JSON.stringify(value) }

export function storedValue({ type, value }: ComponentAttribute): unknown {
  return type === 'stringified' && typeof value === 'string' ? jsonIn(value, value) : value
}

const addClasses = (element: Element, text: string): void => element.classList.add(...text.split(/\s+/).filter(Boolean))

function setAttribute(element: Element, name: string, value: string): void {
  if (name === 'class') return addClasses(element, value)
  try {
    element.setAttribute(name, value)
  } catch {
    // The attribute's name isn't allowed in markup. Anybody can store any name, so it is left out.
  }
}
