import { expect, it } from 'vitest'
import { block } from '../../ground/test-blocks'
import { rowsOf, type CallerGroup } from './caller'
import { findBlocks } from './find-blocks'
import { byBlueprint } from './use-block-groups'

it('blocks stand by blueprint, in the order of their first', () => {
  const blocks = ['b', 'a', undefined, 'b'].map((blueprint_guid, at) => block(`${at}`, { blueprint_guid }))
  const groups = [...byBlueprint(blocks)].map(([guid, group]) => [guid, ...group.map(({ _meta }) => _meta.guid)])
  expect(groups).toEqual([
    ['b', '0', '3'],
    ['a', '1'],
    ['', '2'],
  ])
})

it('a folded group has only its heading', () => {
  const group = (key: string): CallerGroup => ({
    key,
    title: () => key,
    callers: [{ key: `block of ${key}`, look: () => ({}) as never, go: () => true }],
  })
  const rows = rowsOf([group('a'), group('b')], new Set(['a']))
  expect(rows.map(({ key }) => key)).toEqual(['group a', 'group b', 'block of b'])
})

it('an answer that is no list says nothing about callers', async () => {
  const answers = [[{ _meta: { guid: 'a' }, type: 'x', blueprint_guid: 'bp', unsaved: { type: 'y' } }], null]
  const cluster = { request: async () => answers.shift() as never }
  expect(await findBlocks(cluster, {})).toMatchObject([{ type: 'y', blueprint_guid: 'bp' }])
  await expect(findBlocks(cluster, {})).rejects.toThrow()
})
