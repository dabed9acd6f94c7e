import { expect, test } from 'vitest'
import { createStore, DAY } from './store'

const START = Date.parse('2026-05-01T12:00:00Z')

interface Setting {
  label?: string
  value?: unknown
  is_secure?: boolean
}

function open(now = () => START) {
  const store = createStore({ seed: 'test', now })
  const settings = store.collection<Setting>('settings', {
    revisions: true,
    secrets: (setting) => (setting.is_secure ? ['value'] : []),
  })
  const first = settings.seed({ label: 'currency', value: 'EUR' }, { created: store.ago(3 * DAY) })
  return { store, settings, first, guid: first._meta.guid }
}

const set = (key: string, value?: unknown) => [{ type: 'set.field', key, value }]

test('first data has the same guids and hashes at every start, what is made later never', () => {
  const [a, b] = [open(), open()]
  expect(a.first._meta).toEqual({
    guid: expect.stringMatching(/^[a-f0-9]{64}[a-z][0-9]{2}$/),
    created: START / 1000 - 3 * DAY,
    updated: START / 1000 - 3 * DAY,
    removed: 0,
    update_hash: expect.stringMatching(/^[a-f0-9]{32}$/),
    entity: 1,
    storage: 'settings',
  })
  expect(b.first).toEqual(a.first)
  expect(a.settings.create({})._meta.guid).not.toBe(b.settings.create({})._meta.guid)
  expect(a.store.random('x').guid()).toBe(b.store.random('x').guid())
  expect(a.store.random('x').guid()).not.toBe(a.store.random('y').guid())
})

test('a write moves hash and time, keeps unknown fields and its place, and leaves the old record alone', () => {
  let now = START
  const { settings, first, guid } = open(() => now)
  settings.create({ label: 'later' })
  now += 5000
  const written = settings.update(guid, [...set('value', 'USD'), ...set('label'), ...set('color', 'red')])
  expect(written).toEqual({ value: 'USD', color: 'red', _meta: expect.anything() })
  expect(written._meta).toMatchObject({ guid, created: first._meta.created, updated: START / 1000 + 5 })
  expect(first.value).toBe('EUR')
  expect(settings.all()[0]).toBe(written)

  const again = settings.replace(guid, { ...written, _meta: { guid: 'other' } } as Setting)
  expect(again._meta.guid).toBe(guid)
  expect(new Set([first, written, again].map((record) => record._meta.update_hash)).size).toBe(3)
})

test.each([
  ['not a list', { value: 'x' }],
  ['another kind of mutation', [{ type: 'push.field', key: 'value', value: 'x' }]],
  ['the envelope', set('_meta', {})],
  ['no mutation', [null]],
])('refuses %s as an update and changes nothing', (_, mutations) => {
  const { settings, first, guid } = open()
  expect(() => settings.update(guid, mutations)).toThrow('INVALID_BODY')
  expect(settings.get(guid)).toBe(first)
})

test('an unknown guid is refused by every call', () => {
  const { settings } = open()
  const calls = [settings.get, settings.remove, settings.forget, settings.revisions]
  for (const call of calls) expect(() => call('nobody')).toThrow('DOCUMENT_NOT_FOUND')
  expect(() => settings.replace('nobody', {})).toThrow('DOCUMENT_NOT_FOUND')
})

test('a removed record is gone, or marked where the collection says so', () => {
  const { store, settings, guid } = open()
  settings.remove(guid)
  expect(settings.all()).toEqual([])

  const hints = store.collection('hints', { marksRemoved: true })
  const hint = hints.create({ text: 'x' })._meta.guid
  hints.remove(hint)
  expect(hints.search({})).toEqual([])
  expect(hints.get(hint)._meta.removed).toBe(START / 1000)
  hints.replace(hint, { text: 'back' }, { removed: 0 })
  expect(hints.search({ count: true })).toBe(1)
})

test('revisions tell who changed what, newest first, and never a secret value', () => {
  let now = START
  const { settings, guid } = open(() => now)
  settings.addRevision(guid, { executed: START - 1000, patch: '- old' })
  settings.update(guid, set('value', 'USD'), { by: { firstname: 'Ines' } })
  settings.update(guid, set('value', 'USD'))
  now += 1000
  // A value that becomes secret, and the one it replaces, are both kept out.
  settings.update(guid, [...set('is_secure', true), ...set('value', 'hush')])

  const [secret, plain, old, ...none] = settings.revisions(guid)
  expect(none).toEqual([])
  expect(secret!.changes_json).not.toMatch(/hush|USD/)
  expect(plain).toMatchObject({ executed: START, user: { firstname: 'Ines' }, changes_count: 1 })
  expect(JSON.parse(plain!.changes_json!)).toEqual({ value: { old: 'EUR', new: 'USD' } })
  expect(old!.patch).toBe('- old')
})

test('a snapshot brings everything back after a restart; what it lacks stays as seeded', () => {
  const before = open()
  before.settings.update(before.guid, set('value', 'USD'))
  const made = before.settings.create({ label: 'new' })
  const text = JSON.stringify(before.store.snapshot())

  const after = open()
  const added = after.store.collection('added later')
  added.seed({ a: 1 })
  expect(after.store.load(JSON.parse(text))).toBe(true)
  expect(after.settings.all()).toEqual(before.settings.all())
  expect(after.settings.get(made._meta.guid)).toEqual(made)
  expect(after.settings.revisions(after.guid)).toEqual(before.settings.revisions(before.guid))
  expect(added.all()).toHaveLength(1)

  for (const broken of [null, 'x', {}, { collections: { settings: { records: 5 } } }]) {
    expect(after.store.load(broken)).toBe(false)
  }
  expect(after.settings.all()).toHaveLength(2)
})
