// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { createLifetime } from '#core/events/lifetime'
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createScriptedBridge, refusals, type BridgeScript } from '../../../tests/support/scripted-bridge'
import { locked, stubLocks } from '../../editor/ground/test-locks'
import { nameOf, refusalOf, sizeText } from './attachments'
import { createComposer } from './composer'
import { createTalk } from './talk'
import { createThread } from './thread'

// A new database for each test keeps its words from the next one. Several calls of `open` within
// one test share it, as windows of one browser do.
beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  stubLocks()
})
const ends: (() => void)[] = []
afterEach(() => {
  // `splice(0)` empties the list as it hands it over. The lifetimes end while the bridge is still
  // stubbed, because they remove files through it.
  for (const end of ends.splice(0)) end()
  vi.unstubAllGlobals()
})

/**
 * A composer with a real thread and real attachments. Only the sending is a mock, so the tests see
 * what would go out, and when. `script` can be changed while a test runs.
 */
function open(script: Partial<BridgeScript> = {}) {
  const { bridge, calls, script: played } = createScriptedBridge({ refusals, script })
  vi.stubGlobal('kelmDesktop', bridge)
  const lifetime = createLifetime()
  ends.push(lifetime.dispose)
  const thread = createThread()
  const send = vi.fn<(text: string, files?: readonly { name: string }[]) => Promise<void>>(async () => {})
  const composer = createComposer({ cluster: 'a.example', thread, messages: { send, stop: async () => {} }, lifetime })
  return {
    ...composer,
    leave: lifetime.dispose,
    script: played,
    show: (id: string | null) => thread.show(createTalk(id)),
    thread,
    // One entry for each message: its text, followed by the names of its files.
    sent: () => send.mock.calls.map(([text, files = []]) => [text, ...files.map(({ name }) => name)]),
    removed: () => calls.filter(({ name }) => name === 'assistantAttachRemove').length,
  }
}
const picture = (name = 'a.png') => new File(['...'], name, { type: 'image/png' })

test('a message waits for its files, and whoever goes on typing writes the next one', async () => {
  const { attachments, text, send, sent } = open({ manners: { assistantAttachData: 30 } })
  void attachments.attach(picture())
  text.value = 'What is this?'
  send()
  expect([sent(), text.value]).toEqual([[], 'What is this?'])
  // What was typed after `send` is cut off from the message. The space in front of it goes too, so
  // "And" is left.
  text.value += ' And'
  await vi.waitFor(() => expect(sent()).toEqual([['What is this?', 'a.png']]))
  expect(text.value).toBe('And')
})

test('a message whose file was refused, or whose conversation was left, stays in the box', async () => {
  const { attachments, text, send, sent, script, show } = open()
  // `send` counted one file on its way. The refusal leaves none in `files`, so the count falls
  // short and the message is not sent.
  script.answers.assistantAttachData = { ok: false, reason: 'type', name: 'a.mov' }
  void attachments.attach(picture())
  text.value = 'What is this?'
  send()
  await vi.waitFor(() => expect(attachments.note.value).toMatch(/^"a.mov" was not attached: only images/))

  script.answers.assistantAttachData = { ok: true, ticket: { id: 'att-1', name: 'a.png', size: 3, kind: 'image' } }
  void attachments.attach(picture())
  send()
  // Now the file does arrive, but another conversation is shown than the one in which `send` was
  // called. Text and file both stay.
  show('elsewhere')
  await vi.waitFor(() => expect(attachments.files.value).toHaveLength(1))
  expect([sent(), text.value]).toEqual([[], 'What is this?'])
})

test('a message waits for the history of its conversation', async () => {
  const { text, send, sent, thread } = open()
  const talk = createTalk('a')
  let loaded = () => {}
  // A `held` that is not null marks a history that is still being read, and `whenLoaded` is what
  // the message waits for.
  Object.assign(talk, { held: [], whenLoaded: new Promise<void>((resolve) => (loaded = resolve)) })
  thread.show(talk)
  text.value = 'Go on'
  send()
  expect(sent()).toEqual([])
  // Has to come before `loaded()`: the composer looks at `held` when the promise resolves, and
  // would not try again.
  talk.held = null
  loaded()
  await vi.waitFor(() => expect(sent()).toEqual([['Go on']]))
})

test('files are removed at the host process with their message, also those still on their way', async () => {
  const { attachments, clear, leave, removed } = open({ manners: { assistantAttachData: 20 } })
  // The first file is waited for and so lies in `files`, the second is still on its way. `clear`
  // removes the first at once and the second when its ticket comes, which makes two.
  await attachments.attach(picture())
  void attachments.attach(picture())
  clear()
  await vi.waitFor(() => expect(removed()).toBe(2))
  void attachments.attach(picture())
  // Leaving has the same effect as `clear` on a file that is on its way, so the count rises to
  // three.
  leave()
  await vi.waitFor(() => expect(removed()).toBe(3))
})

test('words that were put away are back with their conversation, and never replace others', async () => {
  const { text, clear, show } = open()
  show('a')
  text.value = 'for a'
  clear()
  show(null)
  expect(text.value).toBe('')
  text.value = 'new'
  // There are words kept for this conversation, but the box isn't empty, so they stay put away.
  show('a')
  await Promise.resolve()
  expect(text.value).toBe('new')
  // With an empty box, coming back to the conversation brings its words.
  text.value = ''
  show('b')
  show('a')
  await vi.waitFor(() => expect(text.value).toBe('for a'))
})

test('words for a conversation go with it, those in the box stay', async () => {
  const { text, clear, forget, show } = open()
  show('a')
  text.value = 'for a'
  clear()
  show('b')
  text.value = 'for b'
  // The words typed for `b` are still in the box when `b` is forgotten. What is kept is deleted,
  // what the operator sees is not.
  show(null)
  forget('a')
  forget('b')
  // Nothing announces that words did not come back, so the test gives them time to.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(text.value).toBe('for b')
  text.value = ''
  for (const gone of ['a', 'b']) {
    show(gone)
    await new Promise((resolve) => setTimeout(resolve, 20))
    expect(text.value).toBe('')
  }
})

test('words of closed windows go with their conversation', async () => {
  // Two windows, each closed with words for its own conversation, leave two entries behind.
  for (const place of ['a', 'b']) {
    const { show, text, leave } = open()
    show(place)
    text.value = `for ${place}`
    leave()
  }
  const later = open()
  // Only `a` is reported as gone, so the words for `b` must outlive the tidying.
  await later.tidyUp(async (id) => id === 'a')
  later.show('a')
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(later.text.value).toBe('')
  later.show('b')
  await vi.waitFor(() => expect(later.text.value).toBe('for b'))
})

test.each(['crash', 'other cluster'])('%s: typed words are back, and sent ones are not', async (end) => {
  const before = open()
  before.show('a')
  before.text.value = 'typed'
  if (end === 'crash') {
    // A crashed window has no chance to dispose of its lifetime. The words have to be written on
    // `pagehide` already.
    window.dispatchEvent(new Event('pagehide'))
    // It reads all that is kept, and so after what was written.
    await before.tidyUp(async () => false)
    // The old window was not disposed of, so its locks are dropped by hand, as a browser does when
    // a window is gone.
    locked.clear()
  } else before.leave()

  const { text, show, send } = open()
  // A new window shows a new conversation first, and words for `a` must not turn up there.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(text.value).toBe('')
  show('a')
  await vi.waitFor(() => expect(text.value).toBe('typed'))
  send()
  await new Promise((resolve) => setTimeout(resolve, 50))
  // The second window ends without being disposed of as well. If sending had left the words in the
  // database, the third would bring them back.
  locked.clear()
  const next = open()
  next.show('a')
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(next.text.value).toBe('')
})

test('what is added comes below what is typed, with at most eight files', () => {
  const { add, attachments, text } = open()
  // Nine files, numbered from 0 to 8, of which the first two are added twice. They count once, as
  // they are the same objects, so just the ninth is too many.
  const files = Array.from({ length: 9 }, (_, n) => ({ id: `${n}`, name: `${n}.png`, size: 1, kind: 'image' as const }))
  // The line break at the end is trimmed before joining, so no empty line comes between the texts.
  text.value = 'typed\n'
  add('again', files.slice(0, 2))
  add('once more', files)
  expect(text.value).toBe('typed\nagain\nonce more')
  expect(attachments.files.value).toEqual(files.slice(0, 8))
  expect(attachments.note.value).toBe('"8.png" was not attached: a message takes eight files at most.')
})

test('files are named, measured and refused in plain words', () => {
  expect(nameOf({ name: '', type: 'image/jpeg' })).toBe('pasted image.jpg')
  expect(nameOf({ name: '', type: '' })).toBe('pasted image.png')
  // 1535 bytes are 1.499 KB and round down, while a single byte is raised to 1 KB rather than
  // shown as 0.
  expect([0, 1, 1535, 2.5 * 1024 * 1024].map(sizeText)).toEqual(['', '1 KB', '1 KB', '2.5 MB'])
  expect(refusalOf('', 'toString')).toBe('That file could not be attached.')
})
