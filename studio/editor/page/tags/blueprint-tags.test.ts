import { expect, it } from 'vitest'
import { shallowReactive } from 'vue'
import { createBlueprintTags, type BlueprintTag } from './blueprint-tags'

const tag = (name: string, more = {}): BlueprintTag => ({ _meta: { guid: name }, name, ...more })
const [old, mine, theirs] = [tag('old'), tag('mine'), tag('theirs')]

/** Opens a page whose copy of the blueprint is older than the cluster's. */
function open({ refuses = '', takenBack = 0, saving = () => {} } = {}) {
  const stored = { _meta: { guid: 'bp' }, tags: [old, theirs] }
  const state = shallowReactive({ blueprint: { _meta: { guid: 'bp' }, tags: [old] } })
  const sent: string[] = []
  async function request(method: string, path: string, { body }: { body?: unknown } = {}) {
    if (method === refuses) throw new Error('INSUFFICIENT_PERMISSIONS')
    if (method !== 'GET') sent.push(method)
    if (method === 'PUT') saving()
    if (path.startsWith('blueprints/apply') && takenBack-- <= 0)
      stored.tags = (body as { value: BlueprintTag[] }[])[0]!.value as never
    if (path === 'blueprints/search') return 2
    return path.startsWith('blueprints/') ? stored : body
  }
  const tags = createBlueprintTags({ cluster: { request }, state } as never)
  const names = (list: readonly BlueprintTag[]) => list.map(({ name }) => name).join(' ')
  return { tags, sent, onPage: () => names(tags.own()), onCluster: () => names(stored.tags) }
}

it.each([
  ['put on', mine, 'old theirs mine'],
  ['taken off', old, 'theirs'],
])('a tag is %s the list as the cluster has it now', async (_, changed, after) => {
  const { tags, onPage, onCluster } = open()
  await tags.toggle(changed)
  expect([onPage(), onCluster()]).toEqual([after, after])
})

it('a tag stays on when a colleague saves the list from before at the same moment', async () => {
  const { tags, onPage, onCluster } = open({ takenBack: 1 })
  await tags.toggle(mine)
  expect(onCluster()).toBe('old theirs')
  await expect.poll(onCluster).toBe('old theirs mine')
  expect(onPage()).toBe('old theirs mine')
})

it('a tag that is put on while another is being saved shows from then on, and is saved', async () => {
  let second: Promise<void> | undefined
  const { tags, onPage, onCluster } = open({ saving: () => void (second ??= tags.toggle(tag('second'))) })
  await tags.toggle(mine)
  expect(onPage()).toBe('old theirs mine second')
  await second
  expect(onCluster()).toBe('old theirs mine second')
})

it('a tag whose own save fails stays on when the next one takes it along', async () => {
  let saves = 0
  function saving(): void {
    if (!saves++) throw new Error('INTERNAL_ERROR')
  }
  const { tags, onPage, onCluster } = open({ saving })
  await Promise.all([mine, tag('second')].map(tags.toggle))
  expect([onPage(), onCluster()]).toEqual(['old theirs mine second', 'old theirs mine second'])
})

it('refused changes leave the page as it was, and say so', async () => {
  const { tags, onPage } = open({ refuses: 'PUT' })
  const writes = [mine, theirs].map(tags.toggle)
  expect(onPage()).toBe('old mine theirs')
  for (const write of writes) await expect(write).rejects.toThrow('INSUFFICIENT_PERMISSIONS')
  expect(onPage()).toBe('old')
})

it('a tag that blueprints use stays', async () => {
  const { tags, sent } = open()
  await expect(tags.remove(mine)).rejects.toThrow('Cannot delete "mine", 2 blueprint(s) are using this tag.')
  expect(sent).not.toContain('DELETE')
})

it('of more tags than are listed, the one of just that name is there', async () => {
  const longer = Array.from({ length: 50 }, (_, at) => tag(`new ${at}`))
  const request = async (_method: string, _path: string, { body }: { body?: unknown } = {}) =>
    JSON.stringify(body).includes('{"name.keyword":{"value":"new"}}') ? [tag('new')] : longer
  const found = await createBlueprintTags({
    cluster: { request },
    state: { blueprint: { _meta: { guid: 'bp' } } },
  } as never).find('New')
  expect(found.map(({ name }) => name)).toContain('new')
})
