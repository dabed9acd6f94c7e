// @vitest-environment happy-dom
import { ClusterRest, NoAnswerError } from '#core/cluster/cluster-rest'
import { afterEach, beforeEach, expect, it, test, vi } from 'vitest'
import { createApp, nextTick } from 'vue'
import { integrationErrorText } from './error-text'
import { fieldSections, isComplete, payloadOf, typedFrom } from './integration-form'
import { HELD, type IntegrationDefinition, type IntegrationField } from './integrations'
import { integrationsService } from './integrations-service'
import { createPreviewWrites } from './preview-writes'
import { useIntegrationDialog } from './use-integration-dialog'

test.each<[unknown, string]>([
  [
    new SyntaxError(`Unexpected token '<', "<!DOCTYPE "... is not valid JSON`),
    'This node answered with something other',
  ],
  [new Error('INVALID_ACCESS_TOKEN'), 'Your session expired.'],
  [new NoAnswerError(), 'Could not reach this node at all.'],
  [new Error(' HOMEASSIST_NOT_AVAILABLE '), 'This node is not running home automation.'],
  [new Error('HOMEASSIST_INTEGRATION_NOT_FOUND: zigbee: gone'), 'Zigbee: gone'],
  [new Error('dial tcp: no route'), 'dial tcp: no route'],
  ['HOMEASSIST_2: odd', 'HOMEASSIST_2: odd'],
])('says about %s what it means', (error, sentence) => {
  expect(integrationErrorText(error)).toContain(sentence)
})

const field = (id: string, type: IntegrationField['type'], more: Partial<IntegrationField> = {}) => ({
  id,
  type,
  label: id,
  ...more,
})
const BRIDGE: IntegrationDefinition = {
  type: 'hue',
  label: 'Light bridge',
  blurb: '',
  auth: 'fields',
  sections: [
    { id: 'more', label: 'More' },
    { id: 'unused', label: 'Unused' },
  ],
  fields: [
    field('wifi', 'bool', { section: 'more' }),
    field('host', 'host', { required: true }),
    field('key', 'secret', { required: true }),
    field('port', 'number', { section: 'unknown' }),
  ],
}

it('sends what was typed, no held secret, and every check box', () => {
  const typed = typedFrom(BRIDGE, { host: ' hub ', key: HELD, port: 80 })
  expect([isComplete(BRIDGE, typed), payloadOf(BRIDGE, typed)]).toEqual([
    true,
    { wifi: false, host: ' hub ', port: 80 },
  ])
  const replaced = { values: { ...typed.values, port: ' ' }, held: new Set<string>() }
  expect([isComplete(BRIDGE, replaced), payloadOf(BRIDGE, replaced)]).toEqual([false, { wifi: false, host: ' hub ' }])
  const groups = fieldSections(BRIDGE).map(({ label, isOptional, fields }) => [label, isOptional, fields.length])
  expect(groups).toEqual([
    [undefined, false, 2],
    ['More', true, 1],
    [undefined, true, 1],
  ])
})

it('asks for nothing where the cluster describes nothing', async () => {
  const answer = { catalog: [null, { type: 'hue' }], integrations: [null, { type: 'hue', config: null }] }
  vi.spyOn(ClusterRest, 'request').mockResolvedValue(answer)
  const [kinds, connected] = [await integrationsService.catalog(), await integrationsService.list()]
  expect([kinds.length, connected.length]).toEqual([1, 1])
  const typed = typedFrom(kinds[0]!, connected[0]!.config)
  expect([fieldSections(kinds[0]!), payloadOf(kinds[0]!, typed)]).toEqual([[], {}])
})

const writes = () => createPreviewWrites(async () => {})
const refusals: [string, (of: ReturnType<typeof writes>) => Promise<unknown>, string][] = [
  ['one key for both', (of) => of.create('unifi', '', { access_key: 'a', protect_key: 'a' }), 'The console refused'],
  ['an address out of reach', (of) => of.create('hue', '', { host: '10.0.0.9' }), 'Dial tcp 10.0.0.9:443'],
  ['what the file defines', (of) => of.remove('zigbee-cfg'), 'This one comes from config.toml'],
  ['a test of one that fails', (of) => of.test('hue-1'), 'Dial tcp'],
  ['one that it does not know', (of) => of.update('x', { name: '', config: {} }), 'no longer on this node'],
]
it.each(refusals)('refuses %s', async (_, act, sentence) => {
  const refused = await act(writes()).catch(integrationErrorText)
  expect(refused).toContain(sentence)
})

it('keeps what it is given to itself, and hands out copies', async () => {
  const own = writes()
  const made = await own.create('hue', '', { host: 'hub' })
  expect(made).toMatchObject({ id: 'hue-new-1', name: 'Philips Hue bridge', status: 'connected', device_count: 3 })
  Object.assign(made, { name: 'changed by the caller' })
  await own.update(made.id, { name: 'Hall', config: { app_key: 'b' } })
  expect(await own.get(made.id)).toMatchObject({ name: 'Hall', config: { host: 'hub', app_key: 'b' } })
  await own.remove(made.id)
  await expect(own.get(made.id)).rejects.toThrow('NOT_FOUND')
  expect(await own.create('lamp', '', {})).toMatchObject({ id: 'lamp-new-2', name: 'lamp' })
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('waits for the provider, and stops asking when the dialog is closed', async () => {
  const account: IntegrationDefinition = { ...BRIDGE, type: 'daikin_cloud', auth: 'oauth', fields: [] }
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  const service = { ...writes(), catalog: async () => [account] }
  const get = vi.spyOn(service, 'get')
  const saved = vi.fn()
  let dialog!: ReturnType<typeof useIntegrationDialog>
  const app = createApp({
    setup() {
      dialog = useIntegrationDialog({ saved, service })
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  await nextTick()

  dialog.choose(account)
  await dialog.submit()
  expect([dialog.stage.value, open.mock.calls.length]).toEqual(['oauth', 1])
  await vi.advanceTimersByTimeAsync(6_000)
  expect([dialog.stage.value, saved.mock.calls.length]).toEqual(['oauth', 1])
  await vi.advanceTimersByTimeAsync(60_000)
  expect([dialog.stage.value, saved.mock.calls.length, get.mock.calls.length]).toEqual(['done', 2, 4])

  dialog.choose(account)
  await dialog.submit()
  app.unmount()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(get).toHaveBeenCalledTimes(4)
})
