import { createHash } from 'node:crypto'
import type { Browser, Page } from 'playwright-core'
import { rolldown } from 'rolldown'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { launchBrowser } from '../../../../runtime/testing'
import type { ActionRecord, ActionTypeDefinition } from '../../model/records'
import type * as Build from './build'
import type { CoreVersion } from './markup'

// The tests run in a real browser, since only that writes markup and styles as the cluster gets them.

type Fields = Partial<ActionRecord>
declare const build: typeof Build

let browser: Browser
let page: Page
beforeAll(async () => {
  const bundle = await rolldown({ input: 'studio/editor/ground/component-blocks/build.ts', logLevel: 'silent' })
  const { output } = await bundle.generate({ format: 'iife', name: 'build' })
  browser = await launchBrowser()
  page = await browser.newPage()
  await page.addScriptTag({ content: `${output[0].code}; window.build = build` })
}, 60_000)
afterAll(() => browser?.close())

/** Builds a block. Fails if building the result again changes it. */
async function built(action: Fields, component: ActionTypeDefinition, coreVersion: CoreVersion = 200401) {
  const [block, isSettled] = await page.evaluate(
    ([action, component, coreVersion]) => {
      const once = build.selectComponentFallback(action, component, coreVersion)
      return [once, once && build.selectComponentFallback(once, component, coreVersion) === once] as const
    },
    [action, component, coreVersion] as const,
  )
  expect(isSettled).toBe(true)
  return block!
}

/** Sorts the attributes in markup, which browsers write in different orders. */
const inOrder = (html = '') =>
  html.replaceAll(/<(\w+)((?: [\w-]+="[^"]*")+)>/g, (_, tag: string, attributes: string) => {
    const sorted = attributes.match(/ [\w-]+="[^"]*"/g)!.toSorted()
    return `<${tag}${sorted.join('')}>`
  })

const GUID = '0123456789abcdef'
const md5 = (text: string) => createHash('md5').update(text).digest('hex')
const idsOf = ({ custom_pins = [] }: Fields) => custom_pins.map(({ id }) => id)
const wired = (...ids: string[]) => ids.map((in_id) => ({ in_id, value: 1 }))

const CARD: ActionTypeDefinition = {
  type: 'component_card',
  name: 'Card',
  html: '<tr bp-element="main"><td bp-element="title">Old&nbsp;</td><td bp-element="note" bp-clickevent="open"></td></tr>',
  contents: [{ content: 'title', state: 'Title', type: 'value', element: 'title' }],
}
const card: Fields = {
  _meta: { guid: GUID },
  type: 'component_card',
  sub_type: 'component_card',
  outlet: 'ö',
  in_pins: wired('title_extended_0001'),
  elements: ['left'],
  outlet_fallback: 'left',
}
const OUTLET = (name = '') => `bp-outlet="${md5(`ö${name}`)}"`
const OFFERED = (name: string) =>
  `class="var(--element-${name}-placeholder)" style="content: var(--element-${name}-placeholder);"`
const NOTE = `bp-clickevent="open" `
const EVENT = `bp-guid="event-clickevent-open-0123456789"`

test.each<[version: CoreVersion, html: string, elements: string[], pins: string[]]>([
  [
    110111,
    `<tr bp-element="main" bp-guid="${GUID}" ${OUTLET()}><td bp-element="title" ${OUTLET('-title')} bp-content="title">{{ title }}</td>` +
      `<td bp-element="note" ${NOTE}${OUTLET('-note')} ${EVENT}></td></tr>`,
    ['left'],
    ['event-clickevent-open', 'title'],
  ],
  [
    110112,
    `<tr bp-element="main" ${OFFERED('main')} bp-guid="${GUID}" ${OUTLET()}>` +
      `<td bp-element="title" ${OFFERED('title')} ${OUTLET('-title')} bp-content="title">{{ title }}</td>` +
      `<td bp-element="note" ${NOTE}${OFFERED('note')} ${OUTLET('-note')} ${EVENT}></td></tr>`,
    ['main', 'title', 'note'],
    [
      'event-clickevent-open',
      'class-main',
      'style-main',
      'class-note',
      'style-note',
      'title',
      'class-title',
      'style-title',
    ],
  ],
  [
    120000,
    `<tr ${OFFERED('main')} ${OUTLET()}><td ${OFFERED('title')} ${OUTLET('-title')}>{{ title }}</td>` +
      `<td ${NOTE}${OFFERED('note')} ${OUTLET('-note')} ${EVENT}></td></tr>`,
    ['main', 'title', 'note'],
    [
      'event-clickevent-open',
      'class-main',
      'style-main',
      'class-note',
      'style-note',
      'title',
      'class-title',
      'style-title',
    ],
  ],
  [
    '?',
    `<tr bp-element="main" ${OUTLET()}><td bp-element="title" ${OUTLET('-title')}>{{ title }}</td>` +
      `<td bp-element="note" ${NOTE}${OUTLET('-note')} ${EVENT}></td></tr>`,
    ['left'],
    ['event-clickevent-open', 'title'],
  ],
])('a component as core %s has it', async (version, html, elements, pins) => {
  const block = await built(card, CARD, version)
  expect(inOrder(block.html)).toBe(inOrder(html))
  expect(block).toMatchObject({ elements, sub_outlets: ['ö-title', 'ö-note'] })
  expect(idsOf(block)).toEqual(pins)
  expect('outlet_fallback' in block).toBe(version !== 120000)
})

const COLUMNS: ActionTypeDefinition = {
  type: 'component_grid',
  html: '<div bp-element="main"><i bp-element="column"></i></div>',
  contents: [{ content: 'column', state: 'Column', type: 'array', element: 'column' }],
}
const CUSTOM: ActionTypeDefinition = {
  type: 'component_custom_a',
  html:
    '<p bp-element="main" bp-expose-class="">{{ bp-value-size }}{{ BP-value-no }}{{bp-number-size}}{{ bp-value-size }}</p>' +
    '<i bp-element="a" bp-expose-class="1"></i><i bp-element="b" bp-translate="hi">old</i>',
  contents: [{ content: 'a', element: 'a' }],
}
const text = (key: string, value: unknown, more: object = {}) => ({
  element: 'main',
  key,
  type: 'value',
  value,
  ...more,
})
const json = (key: string, value: unknown) => text(key, JSON.stringify(value), { type: 'stringified' })

const cases: [name: string, action: Fields, component: ActionTypeDefinition, html: string | null, pins: string[]][] = [
  [
    'copies of what it shows, in their order, with pins of their own',
    {
      sub_type: 'component_grid',
      content_pins: [{ content: 'column', type: 'array', duplicate_count: 2, extended_pins: 1 }],
    },
    COLUMNS,
    null,
    [
      'class-main',
      'style-main',
      'column',
      'class-column',
      'style-column',
      'column_extended_0000',
      'column_duplicate_0001',
      'class-column_duplicate_0001',
      'style-column_duplicate_0001',
      'column_duplicate_0002',
      'class-column_duplicate_0002',
      'style-column_duplicate_0002',
    ],
  ],
  [
    'no pins for what a custom component keeps to itself, unless they are wired',
    { type: 'component_custom_a', in_pins: wired('style-b') },
    CUSTOM,
    null,
    ['bp-value-size', 'bp-number-size', 'style-b', 'a', 'class-a'],
  ],
  [
    'attributes and styles as they were set, and none that markup does not take',
    {
      type: 'component_x',
      attributes: [
        json('hidden', true),
        json('disabled', false),
        json('size', 3),
        text('title', 'a "b" & c'),
        text('a b', 'c'),
        text('class', ' one  two '),
        text('lang', '', { exposed: true }),
        text('dir', ''),
        text('id', '{', { type: 'stringified' }),
      ],
      styling: [
        text('color', 'red'),
        text('margin', 'wide'),
        text('colour', 'red'),
        text('top', '', { exposed: true }),
      ],
    },
    { type: 'component_x', html: '<b bp-element="main" style="left: 0px"></b>text<!-- -->' },
    '<b style="left: 0px; content: var(--element-main-placeholder); color: red; top: var(--pin-st-top-main);"' +
      ' class="var(--element-main-placeholder) one two" hidden="" size="3" title="a b &amp; c"' +
      ' lang="var(--pin-at-lang-main)" id="{"></b>',
    ['class-main', 'style-main', 'at-lang-main', 'st-top-main'],
  ],
  [
    'styles without an element',
    { type: 'uistyle_custom', styling: [{ key: 'color', exposed: true, custom: true }] },
    { type: 'uistyle_custom', html: '<i></i>' },
    '<div style="content: var(--element-main-placeholder); color: var(--pin-st-color-undefined);"' +
      ' class="var(--element-main-placeholder)"></div>',
    ['st-color-undefined'],
  ],
  [
    'a pin for each column of a row, and its own for what translations need',
    {
      type: 'uicomponent_rowrender_return',
      sub_type: 'component_row',
      bp_fields: [{ field: 'total', type: 'number' }],
      custom_pins: [
        { id: 'old', type: 'value' },
        { id: 'template-name', type: 'value' },
      ],
    },
    { type: 'component_row', html: '<tr bp-element="main"></tr>' },
    null,
    ['template-name', 'class-main', 'style-main', 'total'],
  ],
  [
    'no pins but those of its attributes where it is a modal',
    { type: 'uicomponent_modal', sub_type: 'uicomponent_modal', attributes: [text('title', '', { exposed: true })] },
    { type: 'uicomponent_modal', contents: [{ content: 'a', type: 'array' }] },
    null,
    ['at-title-main'],
  ],
  [
    'pins of a known type, whatever its definition says',
    { type: 'component_x', attributes: [text('title', '', { exposed: true })] },
    { type: 'component_x', attributes: [text('title', '', { type: 'constructor' })] },
    null,
    ['class-main', 'style-main', 'at-title-main'],
  ],
]
test.each(cases)('a component has %s', async (_, action, component, html, pins) => {
  const block = await built(action, component)
  expect(idsOf(block)).toEqual(pins)
  expect(block.custom_pins?.filter(({ type }) => typeof type !== 'string')).toEqual([])
  if (html) expect(inOrder(block.html)).toBe(inOrder(html))
})

test('a new block begins with what its component gives it, and one of another component begins anew', async () => {
  const definition: ActionTypeDefinition = {
    ...CARD,
    attributes: [text('title', 'Hi'), text('size', 2), text('name', null), { ...text('lang', 0), exposed: true }],
  }
  const fresh = await built({}, definition)
  expect(fresh).toMatchObject({
    type: 'component_card',
    sub_type: 'component_card',
    component_name: 'Card',
    styling: [],
    attributes: [
      { key: 'title', type: 'value', value: 'Hi' },
      { key: 'size', type: 'stringified', value: '2' },
      { key: 'lang', type: 'value', value: '', exposed: true },
    ],
    content_pins: [{ content: 'title', state: 'Title', type: 'value' }],
  })
  const other = await built({ ...fresh, outlet: 'main', in_pins: wired('title') }, COLUMNS)
  expect(other).toMatchObject({ sub_type: 'component_grid', attributes: [], in_pins: wired('title') })
  expect([other.outlet, other.custom_out_pins?.[0]?.id]).toEqual([undefined, 'foreach-column'])
})

test('a row that names no component yet keeps what was set in it', async () => {
  const custom_pins = [{ id: 'template-name', type: 'value' }]
  const set = { outlet: 'rows', attributes: [text('id', 'a')], custom_pins }
  const row = await built({ type: 'uicomponent_rowrender_return', ...set }, { ...COLUMNS, styling: [text('top', '0')] })
  expect(row).toMatchObject({
    ...set,
    custom_pins: expect.arrayContaining(custom_pins),
    sub_type: 'component_grid',
    styling: [{ key: 'top' }],
  })
})

test('copies of copies that no page could show are not made', async () => {
  const names = ['c', 'b', 'a']
  const html = '<i bp-element="a"><i bp-element="b"><i bp-element="c"></i></i></i>'
  const content_pins = names.map((content) => ({ content, duplicate_count: 1000 }))
  const made = await page.evaluate((args) => build.selectComponentFallback(...args), [
    { type: 'component_x', content_pins },
    { type: 'component_x', html },
    200401,
  ] as const)
  expect(made).toBeNull()
})
