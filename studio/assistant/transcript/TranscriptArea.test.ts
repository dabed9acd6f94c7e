// @vitest-environment happy-dom
import { updatesOf } from '#core/blueprints/blueprint-channel'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import type { CanvasContext } from '#core/events/canvas-context'
import { eventhub } from '#core/events/eventhub'
import type { Approval } from '#libs/assistant/approvals'
import type { NewEvent } from '#libs/assistant/events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { computed, createApp, h, provide, ref, type App } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { createScriptedBridge, refusals } from '../../../tests/support/scripted-bridge'
import { createDock } from '../dock/create-dock'
import { DOCK, type Dock } from '../dock/dock'
import type { Item } from './items'
import TranscriptArea from './TranscriptArea.vue'

let app: App
let dock: Dock & { leave(): void }
const guid = `${'a'.repeat(64)}b01`
/** Of the canvas behind the panel. */
const blueprint = ref<string | null>(null)

beforeEach(() => {
  // Comes before the app is mounted, so that timers started while it is set up run on the fake
  // clock too.
  vi.useFakeTimers()
  blueprint.value = null
  document.body.innerHTML = '<div></div>'
  app = createApp({
    setup() {
      const none = computed(() => null)
      const shown = computed(() => blueprint.value)
      // The dock is kept in the outer variable as well, so that tests can feed and spy on the one
      // that the area uses. `shown` follows the `blueprint` ref, so a test can open a blueprint
      // after mounting.
      dock = createDock({ cluster: 'a.example', isWindowed: false, accent: none, blueprint: shown, isOpen: ref(true) })
      provide(DOCK, dock)
      return () => h(TranscriptArea)
    },
  })
  app.use(createRouter({ history: createMemoryHistory(), routes: [{ path: '/', component: {} }] }))
  app.mount('div')
})
// The real clock comes back after the app and the dock are gone, so that they can clear their
// timers on the clock that started them.
afterEach(() => {
  app.unmount()
  dock.leave()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/**
 * Feeds events past the bridge, straight into the shown conversation. They carry no number `n`, so
 * `hear` of the reading never takes them for ones it has had already. The record is plain and
 * notifies nobody, hence the call of `changed`; the 50 ms let the frame that it asks for run.
 */
async function hear(...events: NewEvent[]): Promise<void> {
  for (const event of events) dock.thread.talk.value.reading.hear(event)
  dock.thread.changed()
  await vi.advanceTimersByTimeAsync(50)
}
const user = (text: string): NewEvent => ({ type: 'user-message', id: null, text, queued: false })
const rows = () => Array.from(document.querySelectorAll<HTMLElement>('.entry'), (row) => row.innerText.trim())

test('begins with what can be asked, and sends it at once', async () => {
  // Stubbed, so the press is seen without a message going out.
  const send = vi.spyOn(dock.messages, 'send').mockResolvedValue()
  const starters = Array.from(document.querySelectorAll('button'))
  expect(starters.map((button) => button.textContent)).toContain('Build a new flow')
  starters[0]!.click()
  expect(send.mock.calls[0]).toContain('Show me what is on this cluster')
})

test('only the row whose item has changed is drawn again', async () => {
  // The last answer is left in the middle of a word, so that the next text event continues its
  // item and adds no row.
  await hear(user('one'), { type: 'text', text: 'First.' }, user('two'), { type: 'text', text: 'Sec' })
  const changed = new Set<string>()
  const observer = new MutationObserver((records) => {
    // When text changes, the target is the text node itself, which has no `closest`; the search
    // for its row then begins at its parent.
    for (const { target } of records)
      changed.add(
        (target instanceof Element ? target : target.parentElement!).closest<HTMLElement>('.entry')!.dataset.key!,
      )
  })
  observer.observe(document.querySelector('.thread')!, { subtree: true, childList: true, characterData: true })
  await hear({ type: 'text', text: 'ond.' })
  // The two text events have become "Second.", and of the four rows just the last one was touched.
  expect([rows(), [...changed]]).toEqual([['one', 'First.', 'two', 'Second.'], ['3']])
})

test("a row that can't be drawn says so and leaves the others alone", async () => {
  await hear(user('one'), { type: 'text', text: 'Answer' })
  // A work item without its log, which drawing it needs.
  const broken = { kind: 'work', key: 'x', revision: 0 } as Item
  // Put between two good rows, so that the test shows that those before and after it are still
  // drawn, and that the last one goes on growing.
  dock.thread.talk.value.transcript.items.splice(1, 0, broken)
  await hear({ type: 'text', text: ' goes on' })
  expect(rows()).toEqual(['one', "This part of the conversation can't be shown.", 'Answer goes on'])
})

test('an answer adds nothing but text, and links lead to this cluster only', async () => {
  const open = vi.spyOn(dock, 'openBlueprint').mockReturnValue()
  const path = `blueprints/view/${'a'.repeat(64)}b01`
  await hear({
    type: 'text',
    text: `<img src=x onerror=alert(1)> [here](/a.example/${path}?a=abcd) [there](/b.example/${path})`,
  })
  // The tag is shown as the text it is. The link to this cluster has become a button and lost its
  // brackets, while the one to the other cluster stays as it was written.
  expect(rows()[0]).toMatch(/^<img src=x onerror=alert\(1\)> here \[there\]/)
  document.querySelector<HTMLElement>('.entry button')!.click()
  // The guid from the path and the value of `a` from the query both reach the dock.
  expect(open.mock.calls).toEqual([[`${'a'.repeat(64)}b01`, 'abcd']])
})

test('the draft of a helper is shown on the canvas behind the panel, if that has its blueprint open', async () => {
  const [open, show] = [vi.spyOn(dock, 'openDraft').mockReturnValue(), vi.fn()]
  eventhub.on('assistant:show-draft', show)
  const lane = { id: 'conv-helper001', title: 'Orders', badge: '1', shared: false, blueprints: [guid] }
  const changed = [{ guid, created: 1, updated: 0, removed: 0 }]
  const end = { helper: lane.id, changed, tested: false, published: [], answer: '' }
  await hear({ type: 'helpers-started', batch: 'one', lanes: [lane] }, { type: 'lane-ended', state: 'changed', ...end })
  // Presses the first button of the lane and returns how often each way was taken so far. These
  // are running totals, not the effect of one press.
  const view = () => {
    document.querySelector<HTMLElement>('.lane-do button')!.click()
    return [open.mock.calls.length, show.mock.calls.length]
  }
  // No blueprint is open behind the panel, so the dock has to open the draft.
  expect(view()).toEqual([1, 0])
  blueprint.value = guid
  // The canvas also has to report that it shows this blueprint on this cluster.
  eventhub.emit('assistant:canvas-context', { host: 'a.example', blueprint: guid } as CanvasContext)
  // The first count stays at 1: this press went to the canvas and opened nothing anew.
  expect(view()).toEqual([1, 1])
  // The hub outlives the app of this test, so its listener has to be taken off by hand.
  eventhub.off('assistant:show-draft', show)
})

test('a message that was not sent goes back to the box with its files', async () => {
  const files = [{ id: 'att-1', name: 'a.pdf', size: 1, kind: 'pdf' as const }]
  // Kept under the id of the message, which is how its row finds the files again.
  dock.thread.talk.value.unsentFiles.set('m', files)
  const add = vi.spyOn(dock.composer, 'add')
  // The message waits in the queue, and clearing the queue marks it as not sent. Its row then
  // offers the button pressed below.
  await hear({ ...user('again'), id: 'm', queued: true } as NewEvent, { type: 'queue-cleared', ids: ['m'] })
  document.querySelector<HTMLElement>('.entry button')!.click()
  expect(add.mock.calls).toEqual([['again', files]])
})

test('only the newest failure offers to try again', async () => {
  const failed: NewEvent[] = [
    { type: 'error', code: 'engine-new-tool' },
    { type: 'turn-done', ok: false, stopped: false },
  ]
  // One number for each row, in order: the buttons it has.
  const offers = () => Array.from(document.querySelectorAll('.entry'), (row) => row.querySelectorAll('button').length)
  await hear(user('one'), ...failed)
  expect(offers()).toEqual([0, 1])
  await hear(user('two'), ...failed)
  // The second failure takes the offer over from the first, which has none left.
  expect(offers()).toEqual([0, 0, 0, 1])
  await hear(user('three'), { type: 'text', text: 'Done.' }, { type: 'turn-done', ok: true, stopped: false })
  // An answer that went well ends the offer, though both failures are still among the six rows.
  expect(offers()).toEqual([0, 0, 0, 0, 0, 0])
})

test('tells what is going on, when that takes long, and offers to stop it', async () => {
  vi.spyOn(dock.messages, 'stop').mockResolvedValue()
  const line = () => document.querySelector<HTMLElement>('.doing')?.innerText ?? ''
  await hear(user('one'))
  expect(line()).toBe('Thinking')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(line()).toBe('Thinking, this is taking a while')
  // Now 31 seconds have passed since the message, and the line has a button to stop.
  await vi.advanceTimersByTimeAsync(21_000)
  document.querySelector<HTMLElement>('.doing button')!.click()
  expect(dock.messages.stop).toHaveBeenCalled()
  // Work tells it on its own row.
  const step = { id: '1', tool: 'get_flow' }
  await hear({ type: 'tool-started', ...step })
  // Once there is a work row, the separate line must be gone, or the same would be told twice.
  expect([line(), rows().at(-1)]).toEqual(['', expect.stringContaining('Reading the flow')])
  const approval = { id: 'x', kind: 'publish' } as Approval
  // The turn still runs while its question is open, so the work row says that it waits, and goes
  // back to "Thinking" once the question is settled.
  await hear({ type: 'tool-finished', ...step, ok: true }, { type: 'approval-needed', approval })
  expect([line(), rows().at(-1)]).toEqual(['', expect.stringContaining('Asking you before its next step')])
  await hear({ type: 'approval-settled', id: 'x', decision: 'declined' })
  expect([line(), rows().at(-1)]).toEqual(['', expect.stringContaining('Thinking')])
})

/** A turn that has used this tool on a blueprint. */
async function use(tool: string) {
  vi.spyOn(ClusterSocket, 'subscribe').mockResolvedValue()
  const request = vi.spyOn(ClusterSocket, 'request').mockResolvedValue({} as never)
  // `push` sends events as the host process would, and `script` lets a test change the answers
  // later, while the card is already drawn.
  const { bridge, push, script } = createScriptedBridge({ refusals })
  // In place before the first event, since the card asks the host process as soon as it is drawn.
  vi.stubGlobal('kelmDesktop', bridge)
  const step = { id: '1', tool, blueprint: guid }
  await hear(
    user('one'),
    { type: 'tool-started', ...step },
    { type: 'tool-finished', ...step, ok: true, ms: 1 },
    { type: 'turn-done', ok: true, stopped: false },
  )
  return { push, request, script }
}
/**
 * Empty when there is no footer, so "offers nothing" and "has no card" look the same. The tests
 * therefore check first that the offer is there.
 */
const offers = () => document.querySelector('.bp-card footer')?.textContent ?? ''

test.each([
  ['a draft that a colleague has ended is not offered to be published', 'stage_flow', 'Discard', false],
  ['nor is one behind the panel, though other drafts are left there', 'stage_flow', 'Discard', true],
  ['a publish is not offered to be undone once its blueprint was removed', 'publish_staged', 'Undo', false],
])('%s', async (_, tool, offer, isHere) => {
  // The blueprint is open on the canvas, with two staged changes of one's own. The card must still
  // not offer a draft that was ended.
  if (isHere) {
    blueprint.value = guid
    const canvas = { host: 'a.example', blueprint: guid, draft: { count: 2, own: true } } as CanvasContext
    eventhub.emit('assistant:canvas-context', canvas)
  }
  const { request, script } = await use(tool)
  expect(offers()).toContain(offer)
  // From now on the draft belongs to somebody else, and the blueprint can't be found. Neither is
  // noticed before something makes the card ask again.
  script.answers.assistantDraftTaker = 'others'
  request.mockRejectedValue(new Error('DOCUMENT_NOT_FOUND'))
  // The news that a blueprint has changed comes over its own channel. This is the signal on which
  // the card asks anew, and the second after it leaves time for the answers.
  eventhub.emit('broadcast', { channel_id: updatesOf(guid), event: 'deploy' })
  await vi.advanceTimersByTimeAsync(1000)
  expect(offers()).toBe('')
})

test('a draft that has to wait for a helper says so, until that lets go of the blueprint', async () => {
  const { push, script } = await use('stage_flow')
  const why = "A helper's work on this blueprint comes first."
  const card = () => document.querySelector('.bp-card')!.textContent
  // First a helper holds the blueprint, then nobody. The second round shows that the card recovers
  // by itself.
  for (const taker of ['helper', null] as const) {
    script.answers.assistantDraftTaker = taker
    // The event belongs to another conversation, yet the card has to take it as a reason to ask
    // who holds the draft.
    push('onAssistantEvent', { type: 'lanes-published', results: [], conversation: 'other', at: 0, n: 1 })
    await vi.advanceTimersByTimeAsync(1000)
    // The reason and the Discard button exclude each other: [true, false] while the helper has the
    // blueprint, [false, true] after it.
    expect([card().includes(why), offers().includes('Discard')]).toEqual([taker !== null, taker === null])
  }
})
