import { expect, it } from 'vitest'
import { webActionNameTaken } from './page-types'

const named = (guid: string, event?: unknown, more = {}) => ({ _meta: { guid }, type: 'web_action', event, ...more })

it.each<[name: unknown, others: ReturnType<typeof named>[], taken: boolean]>([
  ['save', [named('other', ' save ')], true],
  [' save', [named('other', 'save')], true],
  ['Save', [named('other', 'save')], false],
  ['save', [named('own', 'save')], false],
  ['save', [named('other', 'save', { is_removed: true })], false],
  ['save', [named('other', 'save', { type: 'web_page' })], false],
  [' ', [named('other'), named('another', ' ')], false],
])('%j beside %j: taken is %s', (name, others, taken) => {
  expect(webActionNameTaken(others, named('own'), name)).toBe(taken)
})
