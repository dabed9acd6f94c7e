// @vitest-environment happy-dom
import { afterAll, expect, it, vi } from 'vitest'
import { createApp, nextTick, ref } from 'vue'
import { ask, askToLeave } from './question'
import QuestionDialog from './QuestionDialog.vue'

document.body.innerHTML = '<input><div></div>'
const field = document.querySelector('input')!
const app = createApp(QuestionDialog)
app.mount('div')
afterAll(() => app.unmount())

const buttonOf = (text: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === text)!
const type = (key: string) =>
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
const press = async (text: string) => {
  const button = buttonOf(text)
  button.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  button.click()
  await nextTick()
}
const focused = () => document.activeElement?.textContent?.trim()

it('asks one question after the other and gives the keyboard back', async () => {
  vi.useFakeTimers()
  field.focus()
  const link = ask({ title: 'Open a.example?', text: '', yes: 'Open', unexpected: true })
  const leave = ask({ title: 'Leave?', text: '', yes: 'Leave' })
  await nextTick()
  expect([document.querySelector('h2')!.textContent, focused()]).toEqual(['Open a.example?', 'Cancel'])
  // Clicks in quick succession are meant for something else and agree to nothing.
  for (let clicks = 0; clicks < 5; clicks++) {
    await press('Open')
    vi.advanceTimersByTime(300)
  }
  // Typing agrees to nothing either: Tab leads to "Open", and a letter leads back from there.
  buttonOf('Open').focus()
  type('h')
  expect(focused()).toBe('Cancel')
  buttonOf('Open').focus()
  type('Enter')
  buttonOf('Open').click()
  vi.advanceTimersByTime(600)
  await press('Open')
  expect([document.querySelector('h2')!.textContent, focused()]).toEqual(['Leave?', 'Leave'])
  await press('Cancel')
  expect([await link, await leave, document.activeElement]).toEqual([true, false, field])
})

it('Tab and Enter agree to a question that has stood for a moment, however quickly they follow each other', async () => {
  const open = ask({ title: 'Open a.example?', text: '', yes: 'Open', unexpected: true })
  await nextTick()
  vi.advanceTimersByTime(600)
  type('Tab')
  buttonOf('Open').focus()
  type('Enter')
  buttonOf('Open').click()
  await nextTick()
  expect(document.querySelector('h2')).toBeNull()
  expect(await open).toBe(true)
})

it('warns of changes only until they are saved', async () => {
  const hasChanges = ref(true)
  const leave = askToLeave('', 'Close this file?', () => hasChanges.value)
  await nextTick()
  expect(document.querySelector('h2')!.textContent).toBe('Close this file?')
  hasChanges.value = false
  expect(await leave).toBe(true)
  await nextTick()
  expect(document.querySelector('h2')).toBeNull()
})
