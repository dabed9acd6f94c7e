import { expect, it } from 'vitest'
import type { VNode } from 'vue'
import { block } from '../../ground/test-blocks'
import { withFields } from '../block-change'
import { rowsOf } from '../choice/rows-of'
import { changeContent, CONTENT_POPUPS, contentsFor } from './content-counts'
import { iconClass, iconPicks, readIcon } from './icon-picks'

const pin = (content: string, more = {}) => ({ content, state: content, ...more })
const title = (element: string) => ({ element, key: 'title', value: 'Hi' })

it.each([
  ['AddContentPin', {}, { extended_pins: 1 }],
  ['RemoveContentPin', { extended_pins: 2 }, { extended_pins: 1 }],
  ['RemoveContentPin', { extended_pins: 1, duplicate_count: 1 }, { duplicate_count: 1 }],
  ['RemoveContentPin', {}, {}],
  ['AddDuplicateContent', { duplicate_count: 1 }, { duplicate_count: 2 }],
])('%s makes %j to %j', (popup, before, after) => {
  const own = block('a', { content_pins: [pin('menu'), pin('body', before)] })
  const fields = changeContent(own, CONTENT_POPUPS[`uicomponents${popup}`]!, 'body')
  expect(withFields(own, fields).content_pins).toEqual([pin('menu'), pin('body', after)])
})

it('the last copy takes along what was set on its elements, and no other does', () => {
  const popup = CONTENT_POPUPS.uicomponentsRemoveDuplicateContent!
  const own = block('a', {
    content_pins: [pin('menu'), pin('body', { duplicate_count: 3 })],
    attributes: ['body', 'body_duplicate_0002', 'body_duplicate_0003'].map(title),
    styling: [title('body_duplicate_0003')],
  })
  expect(contentsFor(own, popup)).toEqual(['body'])
  const left = withFields(own, changeContent(own, popup, 'body'))
  expect([left.attributes, 'styling' in left]).toEqual([['body', 'body_duplicate_0002'].map(title), false])
})

it.each([
  ['far fa-user', 'far', 'user'],
  ['fa-spin fas user', 'fas', 'user'],
  [undefined, 'fas', ''],
])('of the class "%s" the style is %s and the icon "%s"', (value, style, name) =>
  expect(readIcon(value)).toEqual({ style, name }),
)

it.each([
  ['', '', ['circle-user', 'tree', 'user', 'user-plus']],
  ['', 'far fa-user', ['> far fa-user ✓', 'circle-user', 'tree', 'user ✓', 'user-plus']],
  ['user', 'far fa-user', ['> user ✓', 'user-plus', 'circle-user']],
  ['use', '', ['> use', 'user', 'user-plus', 'circle-user']],
  ['User', '', ['> User']],
])('typing "%s" where "%s" is chosen: %j', (text, value, rows) => {
  const names = ['circle-user', 'tree', 'user', 'user-plus']
  expect(
    rowsOf(
      iconPicks(names, text, { value, style: 'fas' }, () => {}),
      'nothing',
    ),
  ).toEqual(rows)
  expect([iconClass('fas', 'user'), iconClass('fas', 'fa-user')]).toEqual(['fas fa-user', 'fas fa-user'])
})

it.each([
  ['far', 'far fa-tree'],
  ['fal', 'far fa-tree'],
  ['fad', 'fas fa-tree'],
  ['fab', ''],
])('an icon of the style %s is drawn as "%s"', (style, drawn) => {
  const [row] = iconPicks(['tree'], '', { value: '', style }, () => {})
  expect((row!.icon as () => VNode)().props!.class).toBe(`icon ${drawn}`.trim())
})
