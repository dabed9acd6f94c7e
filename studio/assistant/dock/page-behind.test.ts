// @vitest-environment happy-dom
import { eventhub } from '#core/events/eventhub'
import { createLifetime } from '#core/events/lifetime'
import { expect, test } from 'vitest'
import { nextTick, reactive, shallowRef } from 'vue'
import { createPageBehind } from './page-behind'

const CONTEXT = {
  host: 'a.example',
  blueprint: 'bp',
  blueprintTitle: 'Order intake',
  selection: ['1', '2'],
  draft: null,
}

/**
 * The spread of `of` comes before `blueprint`, so the ref takes the place of the plain string. The
 * route is reactive because a change of its path is what the page behind watches.
 */
function open(of: { blueprint?: string; isWindowed?: boolean }) {
  document.title = 'Users · a.example · Kelm Studio'
  const route = reactive({ path: '/a.example/users', name: 'users' })
  const blueprint = shallowRef(of.blueprint ?? null)
  const lifetime = createLifetime()
  const page = createPageBehind({ cluster: 'a.example', isWindowed: false, ...of, blueprint, route, lifetime })
  return { ...page, route, labels: () => page.parts.value.map(({ label }) => label) }
}

test('a message tells of the page what its chips say, until the operator goes to another page', async () => {
  const { context, includeAll, labels, leaveOut, route } = open({ blueprint: 'bp' })
  expect(labels()).toEqual(['This flow'])
  // Neither event gives the flow a title. The first is of this cluster but of a blueprint other
  // than the address's, so no canvas comes of it; the second is dropped for its host.
  eventhub.emit('assistant:canvas-context', { ...CONTEXT, blueprint: 'another' })
  eventhub.emit('assistant:canvas-context', { ...CONTEXT, host: 'b.example' })
  expect(labels()).toEqual(['This flow'])
  eventhub.emit('assistant:canvas-context', CONTEXT)
  expect(labels()).toEqual(['Order intake', '2 selected blocks'])
  expect(context()).toEqual({ page: 'Users', blueprint: 'bp', blueprintTitle: 'Order intake', selection: ['1', '2'] })

  // The page's name goes with the blueprint, since both hang on the first chip. Only the selection
  // is left.
  leaveOut('blueprint')
  expect(context()).toEqual({ selection: ['1', '2'] })
  leaveOut('selection')
  expect([labels(), context()]).toEqual([[], {}])
  includeAll()
  expect(labels()).toHaveLength(2)

  leaveOut('blueprint')
  // The new path clears both the canvas and what was left out, but in a watcher, so the labels are
  // read a tick later. Without a canvas the flow has no title.
  route.path = '/a.example/elsewhere'
  await nextTick()
  expect(labels()).toEqual(['This flow'])
})

test('a page without a canvas is told by its title, and a window of its own tells of none', async () => {
  const { context, labels } = open({})
  expect([labels(), context()]).toEqual([['Users'], { page: 'Users' }])
  const alone = open({ isWindowed: true })
  expect([alone.labels(), alone.context()]).toEqual([[], {}])
})
