// @vitest-environment happy-dom
import { createEventhub } from '#core/events/eventhub'
import { createApp, nextTick, ref } from 'vue'
import { expect, test, vi } from 'vitest'
import type { ActionRecord, PinDef } from '../model/records'
import { block } from '../ground/test-blocks'
import { EDITOR } from '../use-editor'
import { showVersion } from './pin-help'
import PinTooltip from './PinTooltip.vue'

// The filter for markup has a test of its own, in a real browser.
vi.mock('#core/notices/toast-markup', () => ({ toastMarkup: (body: string) => body.replace(/<[^>]*>/g, '') }))

const isChoosing = ref(false)

function show() {
  const hub = createEventhub()
  const map = new Map(['a', 'b'].map((guid, index) => [guid, block(guid, { position: [100, index * 500] })]))
  const shapes = { follow: () => ({ width: 208, height: 90 }) }
  const page = document.createElement('div')
  const app = createApp(PinTooltip)
  const wiring = { dragged: ref(null) }
  app.provide(EDITOR, { hub, blocks: { map }, shapes, wiring, popups: { isChoosing: () => isChoosing.value } } as never)
  app.mount(page)
  async function open(
    guid: string,
    pin: Partial<PinDef>,
    fields: Partial<ActionRecord> = {},
  ): Promise<HTMLElement | null> {
    const action = { ...map.get(guid)!, ...fields }
    hub.emit('bp-action-tooltip:open', {
      action,
      method: 'in',
      pin: { id: 'flow', type: 'flow', state: 'Flow', ...pin },
    })
    await nextTick()
    return page.querySelector<HTMLElement>('aside')
  }
  return open
}

test('the help stands under the block of the pin that was pressed last', async () => {
  const open = show()
  expect((await open('a', {}))!.style).toMatchObject({ top: '200px', left: '4px', width: '200px' })
  // A pin of the same name on another block.
  expect((await open('b', {}))!.style.left).toBe('504px')
  expect(await open('b', { deprecated: true })).toBeNull()
  expect(await open('b', { state: '' })).toBeNull()
  isChoosing.value = true
  expect(await open('a', {}), 'over an open list').toBeNull()
  isChoosing.value = false
})

test('what a type says about its pins can neither run nor lead anywhere but to the web', async () => {
  const open = show()
  const info = 'Bold<img src=x onerror=alert(1)><a href="javascript:alert(1)">here</a>'
  const help = await open('a', { info, service_documentation: 'javascript:alert(1)', description: '<i>' })
  expect(help!.querySelectorAll('img, a, i')).toHaveLength(0)
  const link = (await open('a', { service_documentation: 'https://docs.example/pins' }))!.querySelector('a')!
  expect([link.href, link.rel]).toEqual(['https://docs.example/pins', 'noopener noreferrer'])
})

test('limits, conditions and badges', async () => {
  const open = show()
  const pin = {
    optional: true,
    max_value: 9,
    min_value: 0,
    hide_when_filled: ['x', 'y'],
    deprecated_from_version: 110300,
  }
  const text = (await open('a', pin, { content_pins: [{ content: 'flow' }] }))!.textContent!.replace(/\s+/g, ' ')
  expect(text).toMatch(
    /optional.*Max\. 9.*Deprecated at v11\.3\.0.*Cannot be used when x, or y is filled.*possible to change/,
  )
  expect(text).not.toMatch(/required|Min\./)
  expect((await open('b', {}))!.textContent).toContain('required')
  expect([200100, 100601, 10203].map(showVersion)).toEqual(['v20.1.0', 'v10.6.1', 'v1.2.3'])
})
