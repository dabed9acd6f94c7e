import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { recordingLog, temporaryFolder } from '../../lib/test-tools'
import { createFakeRuntime } from '../../lib/runtime-fake'
import { createShareDoorbell, createShareInbox, resolveShare, resolveShareTarget } from './share'

const NOTHING = 'Nothing was shared.'
const KINDS = 'Only links and text can be shared into the studio.'
const HANDOFF = 'Session handoff links cannot be shared into the studio. Use the button in the web app.'
const SCHEMES = 'Only https links and kelm:// links can be shared into the studio.'

test.each([
  ['https://studio.example/plant.example/blueprints//view/x/?tab=1#y', 'kelm://plant.example/blueprints/view/x?tab=1'],
  ['https://Plant.example/Plant.example', 'kelm://plant.example/'],
  ['https://user@plant.example:8443/home/x?y=1', 'kelm://plant.example/home/x?y=1'],
  ['https://plant.example/report.pdf', 'kelm://report.pdf/'],
  ['https://plant.example', 'kelm://plant.example/'],
  ['kelm://Plant.example/home?x=1', 'kelm://plant.example/home?x=1'],
  ['kelm://share', 'kelm://share/'],
  [' Plant.Example ', 'kelm://plant.example/'],
  ['http://localhost:8000/home', SCHEMES],
  ['file:///etc/passwd', SCHEMES],
  ['kelm://auth/import?payload=x', HANDOFF],
  ['kelm://a_b/', 'That link does not name a cluster.'],
  ['plant', 'That is not a cluster link.'],
  ['two words.example', 'That is not a cluster link.'],
  ['  ', NOTHING],
])('%s', (value, answer) => {
  const decision = resolveShareTarget({ type: 'text', value })
  expect(decision.action === 'deep-link' ? decision.url : decision.reason).toBe(answer)
})

test('of several items the first that leads somewhere counts, else the first refusal', () => {
  const link = (value: string) => ({ type: 'url', value })
  const items = [{ type: 'image', value: 'x' }, link('plant.example'), link('b.example')]
  expect(resolveShare(items)).toEqual({ action: 'deep-link', url: 'kelm://plant.example/' })
  expect(resolveShare([items[0], link('word')])).toEqual({ action: 'refuse', reason: KINDS })
  expect(resolveShare([{ type: 'image', value: '' }])).toEqual({ action: 'refuse', reason: NOTHING })
})

describe('the drop box', () => {
  const items = [{ type: 'url', value: 'a.example', more: 1 }, { type: 'url', value: 5 }, 'x', { value: 'b' }]
  test.each([
    [
      'fresh',
      JSON.stringify({ at: 910, items }),
      [
        { type: 'url', value: 'a.example' },
        { type: '', value: 'b' },
      ],
      [],
    ],
    ['of the future', JSON.stringify({ at: '1010', items: [] }), [], []],
    ['too old', JSON.stringify({ at: 909, items }), [], ['info: dropping a share that is 91s old']],
    ['without a time', JSON.stringify({ items }), [], ['warn: the share manifest had no usable timestamp']],
    ['without items', '{}', [], ['warn: the share manifest had no items']],
    ['broken', '{', [], ['warn: the share manifest was not readable JSON']],
  ])('%s: read once and gone', (_, manifest, taken, lines) => {
    const folder = join(temporaryFolder(), 'pending-share')
    mkdirSync(folder)
    writeFileSync(join(folder, 'share.json'), manifest)
    const log = recordingLog()
    const inbox = createShareInbox({ folder, log, now: () => 1000 })
    expect(inbox.take()).toEqual(taken)
    expect(log.lines).toEqual(lines)
    expect(existsSync(folder)).toBe(false)
    expect(inbox.take()).toEqual([])
  })
})

test('what was shared is opened, or the window in front says why not', () => {
  const { runtime, boxes } = createFakeRuntime()
  const main = runtime.windows.create({})
  const openLink = vi.fn()
  let shared = [{ type: 'text', value: 'plant.example' }]
  const ring = createShareDoorbell({
    inbox: { take: () => shared },
    manager: { getMainWindow: () => main },
    dialogs: runtime.dialogs,
    openLink,
    log: recordingLog(),
  })
  ring()
  expect(openLink.mock.calls).toEqual([['kelm://plant.example/']])
  shared = []
  ring()
  expect(boxes).toEqual([{ kind: 'info', message: 'Nothing to open', detail: NOTHING, buttons: ['OK'] }])
  expect(main.focused()).toBe(true)
})
