import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, test, vi } from 'vitest'
import { createActionTypes } from './action-types'

const HOST = 'Cluster.example'

interface Asked {
  types?: string[]
  bool?: { must: [{ terms: { 'type.keyword': string[] } }] }
}

/** A cluster whose definitions have the given versions, and a browser that visits it repeatedly. */
function setUp(definitions: Record<string, number>) {
  const stored = new Map<string, string>()
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  }
  const asked: string[] = []
  const request = vi.fn(async (_method: string, path: string, { body }: { body: Asked }) => {
    const isSearch = path.endsWith('/search')
    const names = body.types ?? body.bool!.must[0].terms['type.keyword']
    if (!isSearch) asked.push(names.join(' '))
    return names.flatMap((type) => {
      const version = definitions[type]
      return version
        ? [{ type, _meta: { update_hash: `${version}` }, ...(!isSearch && { text: `${type} ${version}` }) }]
        : []
    })
  })
  return {
    asked,
    request,
    stored,
    visit: () => createActionTypes({ request } as never, { host: HOST, storage }),
  }
}

beforeEach(() => void vi.stubGlobal('indexedDB', new IDBFactory()))
/** Waits until the next visit finds the type, since nothing else waits until types are stored. */
const written = (browser: ReturnType<typeof setUp>) =>
  vi.waitFor(async () => {
    const { ensureRegistryLoaded, types } = browser.visit()
    await ensureRegistryLoaded()
    expect(types).toHaveProperty('storage')
  })

test('only definitions that changed since the last visit travel again', async () => {
  const definitions: Record<string, number> = { storage: 1, value_default: 1, comment_warning: 1 }
  const browser = setUp(definitions)
  await browser.visit().loadTypesFromCache(['storage', 'value_default', 'storage', 'unknown'])
  expect(browser.request).toHaveBeenCalledOnce()
  await written(browser)

  definitions.storage = 2
  const second = browser.visit()
  await second.ensureRegistryLoaded()
  expect(second.types.storage?.text).toBe('storage 1')
  const changed = vi.fn()
  second.onChange(changed)
  await second.loadTypesFromCache(['storage', 'value_default'])
  expect(browser.asked).toEqual(['storage value_default unknown', 'storage'])
  expect(changed).toHaveBeenCalledExactlyOnceWith(['storage'])
  expect(second.types.storage?.text).toBe('storage 2')

  browser.request.mockClear()
  await second.loadTypesFromCache(['storage'])
  expect(await second.getType('storage', '2')).toBe(second.types.storage)
  expect(browser.request).not.toHaveBeenCalled()
})

test('a cluster of another version describes its types anew', async () => {
  const browser = setUp({ storage: 1 })
  const first = browser.visit()
  await first.refresh(200100)
  await first.getType('storage')
  await written(browser)

  const known = async (version: number | '?') => {
    const types = browser.visit()
    await types.refresh(version)
    return [...types.getAllTypeValues().keys()]
  }
  expect(await known(200100)).toEqual(['storage'])
  expect(await known(200200)).toEqual([])
  expect(await known(200200)).toEqual([])
})

test('types that clusters no longer describe are still drawn, also when the cluster cannot be asked', async () => {
  const browser = setUp({ condition_empty: 3 })
  const types = browser.visit()
  browser.request.mockRejectedValueOnce(new Error('NO_ANSWER'))
  expect(await types.getType('condition_and_not')).toMatchObject({ deprecated: true, text: 'AND NOT' })
  expect(await types.getType('unheard_of')).toBeNull()
  expect(types.types.condition_empty?.text).toBe('is empty')
  await types.getType('condition_empty')
  expect(types.types.condition_empty?.text).toBe('condition_empty 3')
})

test('definitions of an earlier version of the studio are taken over, and leave its storage', async () => {
  const browser = setUp({})
  await browser.visit().refresh(1)
  for (const [type, json] of [
    ['storage', '{"text":"old"}'],
    ['broken', '{'],
  ] as const) {
    browser.stored.set(`action_type:${type}:json`, json)
    browser.stored.set(`action_type:${type}:hash`, '7')
  }
  browser.stored.set('action_types', 'broken;;storage')
  const types = browser.visit()
  await types.refresh(1)
  expect(types.types.storage).toMatchObject({ text: 'old', _meta: { update_hash: '7' } })
  expect([...browser.stored.keys()].filter((key) => key.includes('storage') || key === 'action_types')).toEqual([])
})

test('a visit that ends leaves no database open behind it', async () => {
  const browser = setUp({ storage: 1 })
  const closed = vi.spyOn(IDBDatabase.prototype, 'close')
  const visit = browser.visit()
  await visit.loadTypesFromCache(['storage'])
  await written(browser)
  visit.dispose()
  await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce())
})
