// @vitest-environment happy-dom
import { html } from '#core/text/html'
import { createApp, nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import { createHelpTexts } from '../ground/help-texts'
import { createListeners } from '../ground/listeners'
import { EDITOR } from '../use-editor'
import HelpText from './HelpText.vue'

const TIP = html`Press esc`

test('a tip about a field goes when that loses the keyboard, and no other tip does', () => {
  document.body.innerHTML = '<input /><input />'
  const [first, second] = document.querySelectorAll('input')
  const { helptext, setHelpText } = createHelpTexts(localStorage)
  first!.focus()
  setHelpText(TIP, { about: first })
  setHelpText(TIP, { about: second })
  second!.focus()
  expect(helptext.value).toBe(TIP)
  second!.blur()
  expect(helptext.value).toBeNull()
})

test('a tip gives way to the block that it speaks of, also when the canvas brings that under it', async () => {
  document.body.innerHTML = '<div class="item"><input /></div><div id="app"></div>'
  const help = createHelpTexts(localStorage)
  const moved = createListeners<[]>()
  const app = createApp(HelpText)
  app.provide(EDITOR, { ...help, canvas: { camera: { onMove: moved.add } } } as never)
  let top = 100
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function (this: Element) {
    return new DOMRect(0, this.matches('.item') ? top : 600, 200, 60)
  })
  help.setHelpText(TIP, { about: document.querySelector('input') })
  const classes = (app.mount('#app').$el as Element).classList
  await nextTick()
  expect(classes).not.toContain('is-above')
  top = 580
  moved.tell()
  await nextTick()
  expect(classes).toContain('is-above')
})
