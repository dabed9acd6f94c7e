// @vitest-environment happy-dom
import { afterEach, expect, it } from 'vitest'
import { createApp, nextTick } from 'vue'
import { ask } from './question'
import QuestionDialog from './QuestionDialog.vue'

document.body.innerHTML = '<input><div></div>'
const field = document.querySelector('input')!
const app = createApp(QuestionDialog)
app.mount('div')
afterEach(() => app.unmount())

const press = async (text: string) => {
  const buttons = [...document.querySelectorAll('button')]
  buttons.find(({ textContent }) => textContent === text)!.click()
  await nextTick()
}
const focused = () => document.activeElement?.textContent

it('asks one question after the other and gives the keyboard back', async () => {
  field.focus()
  const link = ask({ title: 'Open a.example?', text: '', yes: 'Open', unexpected: true })
  const leave = ask({ title: 'Leave?', text: '', yes: 'Leave' })
  await nextTick()
  expect([document.querySelector('h2')!.textContent, focused()]).toEqual(['Open a.example?', 'Cancel'])
  await press('Open')
  expect([document.querySelector('h2')!.textContent, focused()]).toEqual(['Leave?', 'Leave'])
  await press('Cancel')
  expect([await link, await leave, document.activeElement]).toEqual([true, false, field])
})
