// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, nextTick, reactive, type App, type Component } from 'vue'
import CountryFlag from './CountryFlag.vue'
import DefaultPageTitle from './DefaultPageTitle.vue'
import FloatingSaveBar from './FloatingSaveBar.vue'
import JsonViewer from './JsonViewer.vue'

let app: App
const $ = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)

function mount(component: Component, props: object): void {
  app = createApp(() => h(component, { ...props }))
  app.mount('#app')
}
beforeEach(() => void (document.body.innerHTML = '<div id="app"></div><main id="card"></main><footer></footer>'))
afterEach(() => app.unmount())

test('the large header is the default', () => {
  mount(DefaultPageTitle, { title: 'Users', subtitle: '<b>', description: 'All' })
  expect($('.nk-block-head.nk-block-head-lg h1.page-title')!.textContent!.trim()).toBe('Users <b>')
  app.unmount()
  mount(DefaultPageTitle, { title: 'Users', showLgClass: false })
  expect($('#app > div')!.className).toBe('')
})

test('the save bar stands over its anchor while changes wait and the own buttons are out of view', async () => {
  const watched: Element[] = []
  const stopped = vi.fn()
  let see: (entries: { isIntersecting: boolean }[]) => void = () => {}
  class Observer {
    constructor(callback: never) {
      see = callback
    }
    observe = (element: Element) => void watched.push(element)
    disconnect = stopped
  }
  vi.stubGlobal('ResizeObserver', Observer)
  vi.stubGlobal('IntersectionObserver', Observer) // made last: `see` is its callback
  const card = $('#card')!
  card.getBoundingClientRect = () => new DOMRect(272, 0, 880, 100)
  const save = vi.fn()
  const around = { anchorSelector: '#card', footerSelector: 'footer' }
  const props = reactive({ isDirty: false, isSaving: false, onSave: save, ...around })
  mount(FloatingSaveBar, props)
  await nextTick()
  await nextTick()
  expect(watched).toEqual([card, $('footer')])
  expect($('.save-bar')).toBeNull()

  props.isDirty = true
  await nextTick()
  const bar = $('.save-bar')!
  expect([bar.style.left, bar.style.width, bar.textContent!.trim()]).toEqual([
    '272px',
    '880px',
    'You have unsaved changesSave Changes',
  ])
  props.isSaving = true
  await nextTick()
  const button = $('.save-bar button')!
  expect(button.textContent!.trim()).toBe('Saving...')
  button.click()
  expect(save).toHaveBeenCalledOnce()

  $('footer')!.innerHTML = '<button>Cancel</button><button class="btn-primary">Save</button>'
  button.focus()
  see([{ isIntersecting: true }])
  expect(document.activeElement!.textContent).toBe('Save')
  await vi.waitFor(() => expect($('.save-bar')).toBeNull())
  see([{ isIntersecting: false }])
  await nextTick()
  expect($('.save-bar')).not.toBeNull()
  app.unmount()
  expect(stopped).toHaveBeenCalledTimes(2)
  vi.unstubAllGlobals()
})

test('JSON is coloured and stays text', async () => {
  const props = reactive({ value: '{"a": "<img>"}' })
  mount(JsonViewer, props)
  expect([$('pre')!.textContent, $('pre')!.style.maxHeight, $('img')]).toEqual(['{"a": "<img>"}', '600px', null])
  props.value = '[1]'
  await nextTick()
  expect($('.json-number')!.textContent).toBe('1')
  const long = JSON.stringify(Array.from({ length: 450 }), null, 1)
  props.value = long
  await nextTick()
  expect($('pre')!.textContent).toBe(long)
})

test.each([
  ['gb-eng', 'gb-eng.svg', 'GB-ENG'],
  [undefined, 'unknown.svg', 'Unknown'],
  ['../x', '..%2Fx.svg', '../X'],
])('the flag of %s', (countryCode, file, name) => {
  mount(CountryFlag, { countryCode })
  const flag = $<HTMLImageElement>('img')!
  expect([flag.src.split('/').at(-1), flag.alt, flag.title]).toEqual([file, name, name])
})

test('a flag without a picture shows its letters, and only a clickable one reports clicks', async () => {
  const click = vi.fn()
  const props = reactive({ countryCode: 'nl', clickable: false, onClick: click })
  mount(CountryFlag, props)
  $('img')!.click()
  expect(click).not.toHaveBeenCalled()
  props.clickable = true
  $('img')!.dispatchEvent(new Event('error'))
  await nextTick()
  expect($('img')).toBeNull()
  const letters = $('.flag')!
  expect([letters.textContent!.trim(), letters.title]).toEqual(['NL', 'NL'])
  letters.click()
  expect(click.mock.calls).toEqual([['nl']])
})
