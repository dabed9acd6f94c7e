// @vitest-environment happy-dom
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { Auth } from '#core/session/auth'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, nextTick, shallowReactive } from 'vue'
import AssistantBlueprintCard from './AssistantBlueprintCard.vue'

beforeEach(() => void vi.spyOn(Auth, 'hasAccessTo').mockReturnValue(true))
afterEach(() => void vi.useRealTimers())

const guid = `${'a'.repeat(64)}b01`

async function draw(props: object) {
  // Each request of the card gets this answer, so no cluster is needed to draw it.
  vi.spyOn(ClusterSocket, 'request').mockResolvedValue({ title: 'Order intake' } as never)
  document.body.innerHTML = '<div></div>'
  // The props are spread inside the render function, so a reactive object that a test passes is
  // read again for each drawing. They come after the defaults and can replace the guid.
  createApp(() => h(AssistantBlueprintCard, { cluster: 'a.example', guid, ...props })).mount('div')
  // Two ticks: the mocked answer arrives as a promise, and what it changes is drawn after that.
  await nextTick()
  await nextTick()
  return document.querySelector<HTMLElement>('.bp-card')!
}

test("only the preview's own frame is heard, and gets the token", async () => {
  // An empty document in place of the preview, which can't be loaded here.
  vi.spyOn(HTMLIFrameElement.prototype, 'getAttribute').mockReturnValue('')
  vi.spyOn(Auth, 'getAccesstoken').mockReturnValue('1-secret')
  const card = await draw({ expanded: true })
  const frame = card.querySelector('iframe')!
  // Stands for the window of the preview. Messages are told apart by their `source`, so the very
  // same object has to be the frame's `contentWindow` and the sender.
  const framed = { postMessage: vi.fn() }
  Object.defineProperty(frame, 'contentWindow', { value: framed })
  // The source is put on the finished event, as `framed` is a plain object and no real window.
  // Without a third argument the message comes from the page's own origin.
  const say = async (type: string, source: unknown, origin = location.origin) => {
    window.dispatchEvent(Object.assign(new MessageEvent('message', { data: { type }, origin }), { source }))
    await nextTick()
  }
  // Each pair gets one thing wrong: first another window with the right origin, then the right
  // window with a foreign origin. Either one must be enough to be ignored.
  for (const [source, origin] of [[window], [framed, 'https://b.example']] as const) {
    await say('kelm-embed-ready', source, origin)
    await say('kelm-embed-failed', source, origin)
  }
  // No token went out, and the frame is still the same element, so the false "failed" message
  // didn't close the preview either.
  expect([framed.postMessage.mock.calls, card.querySelector('iframe')]).toEqual([[], frame])
  await say('kelm-embed-ready', framed)
  // The token is posted with the page's origin as its target, so the browser would withhold it if
  // the frame had moved to another origin.
  expect(framed.postMessage.mock.calls).toEqual([[{ type: 'kelm-embed-token', token: '1-secret' }, location.origin]])
  await say('kelm-embed-failed', framed)
  expect(card.querySelector('.preview')!.textContent).toContain('This flow could not be opened here.')
})

// An empty string stands for a button without text. "No address" has a guid that isn't one, so
// even an expanded card must do without a frame.
test.each<[string, object, string[]]>([
  ['elsewhere', {}, ['Preview', '']],
  ['no address', { guid: 'x', expanded: true }, ['Preview', '']],
  ['behind the panel', { here: true, expanded: true }, []],
  ['a draft behind the panel', { here: true, draft: { count: 1, own: true } }, ['Show changes']],
  ['left as a draft', { actions: true, published: true }, ['Preview', '', 'Discard', 'Publish']],
  ['left as a draft, and saved by hand since', { here: true, actions: true }, []],
  ['published', { here: true, published: true }, ['Undo']],
])('offers what can be done: %s', async (_name, props, expected) => {
  const card = await draw(props)
  expect(Array.from(card.querySelectorAll('button'), (button) => button.textContent!.trim())).toEqual(expected)
  expect(card.querySelector('iframe')).toBeNull()
})

test('who may not save blueprints is not offered to publish one', async () => {
  vi.spyOn(Auth, 'hasAccessTo').mockReturnValue(false)
  const card = await draw({ actions: true })
  // Discarding stays possible without the right to save.
  expect(Array.from(card.querySelectorAll('footer button'), (button) => button.textContent)).toEqual(['Discard'])
})

test('a press just before the buttons came up is not for them', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const onPublish = vi.fn()
  // Reactive, because the buttons have to come up after the card was drawn: the wait counts from
  // that moment.
  const props = shallowReactive({ actions: false, onPublish })
  const card = await draw(props)
  props.actions = true
  await nextTick()
  // Looks the button up for each press, as a redraw may have replaced it. A `detail` of 1 makes it
  // a press of the mouse.
  const press = () => card.querySelector('.btn-primary')!.dispatchEvent(new MouseEvent('click', { detail: 1 }))
  press()
  expect(onPublish).not.toHaveBeenCalled()
  vi.setSystemTime(Date.now() + 500)
  press()
  expect(onPublish).toHaveBeenCalledOnce()
})
