// @vitest-environment happy-dom
import { NoAnswerError } from '#core/cluster/cluster-rest'
import { eventhub } from '#core/events/eventhub'
import { questions } from '#core/dialogs/question'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, defineComponent, h, nextTick, type App } from 'vue'
import { createMemoryHistory, createRouter, RouterView, type Router } from 'vue-router'
import FormField from './FormField.vue'
import FormPage from './FormPage.vue'
import FormSwitch from './FormSwitch.vue'
import { useLeaveQuestion } from './leave-question'
import { useForm, type Form } from './use-form'

interface Group {
  name: string
  note?: string
}

let app: App
let router: Router
let form: Form<Group>
const read = vi.fn<() => Promise<Group>>()
const write = vi.fn<(changed: Partial<Group>, before: Group) => Promise<unknown>>()
const saved = vi.fn()

const settle = () => new Promise((resolve) => setTimeout(resolve))
const $ = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)
const text = (selector: string) => $(selector)?.textContent?.trim()
const alerts = () => [...document.querySelectorAll('[role=alert]')].map(({ textContent }) => textContent!.trim())
const button = (label: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent!.trim() === label)

async function press(label: string): Promise<void> {
  button(label)!.click()
  await settle()
}

async function type(value: string): Promise<void> {
  const input = $<HTMLInputElement>('input[name=name]')!
  input.value = value
  input.dispatchEvent(new Event('input', { bubbles: true }))
  await nextTick()
}

beforeEach(async () => {
  for (const mock of [read, write, saved]) mock.mockReset()
  read.mockImplementation(async () => ({ name: 'Order desk' }))
  class Observer {
    observe() {}
    disconnect() {}
  }
  vi.stubGlobal('ResizeObserver', Observer)
  vi.stubGlobal('IntersectionObserver', Observer)
  document.body.innerHTML = '<div id="app"></div>'
  const input = (group: Group) =>
    h('input', {
      name: 'name',
      value: group.name,
      'aria-invalid': form.isInvalid('name'),
      onInput: (event: Event) => (group.name = (event.target as HTMLInputElement).value),
    })
  const page = defineComponent({
    setup() {
      const check = ({ name }: Group) => (name ? [] : ['name'])
      form = useForm({ read, check, write, saved, collect: ({ name, note }) => ({ name, note }) })
      const field = (group: Group) => h(FormField, { name: 'name', label: 'Name' }, () => input(group))
      const fields = { default: ({ draft }: { draft: object }) => field(draft as Group) }
      const props = { title: 'Group', form: form as never, right: 'manage_usergroups' }
      return () => h(FormPage, { ...props, onCancel: () => router.push('/') }, fields)
    },
  })
  const routes = [
    { path: '/group/:guid', component: page },
    { path: '/', component: { render: () => null } },
  ]
  router = createRouter({ history: createMemoryHistory(), routes })
  app = createApp(RouterView).use(router)
  await router.push('/group/1')
  app.mount('#app')
})
afterEach(() => app.unmount())

test('nothing can be saved before the record was read, and a failed read is asked for again', async () => {
  read.mockRejectedValueOnce(new Error('INTERNAL_ERROR'))
  void form.load()
  expect([$('[role=status]') !== null, button('Save')]).toEqual([true, undefined])
  await settle()
  expect([text('[role=alert]'), button('Save')]).toEqual(['INTERNAL_ERROR', undefined])
  await form.save()
  expect(write).not.toHaveBeenCalled()
  eventhub.emit('site:online')
  await settle()
  expect($<HTMLInputElement>('input')!.value).toBe('Order desk')
})

test('a refused save keeps what was typed, says why and can be tried again', async () => {
  await form.load()
  await type('Desk')
  expect($('.save-bar')).not.toBeNull()

  write.mockRejectedValueOnce(Object.assign(new Error('INSUFFICIENT_PERMISSIONS'), { fields: ['name'] }))
  await press('Save')
  expect(alerts()).toEqual(['Your account may not change this. INSUFFICIENT_PERMISSIONS'])
  const input = $<HTMLInputElement>('input')!
  expect([input.value, input.ariaInvalid ?? input.getAttribute('aria-invalid')]).toEqual(['Desk', 'true'])
  expect(document.activeElement).toBe(input)

  write.mockRejectedValueOnce(new NoAnswerError())
  await press('Save Changes')
  expect(text('[role=alert]')).toMatch(/^The cluster did not answer\./)

  let answer: (reply?: unknown) => void = () => {}
  write.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  await press('Save')
  button('Saving...')!.click()
  answer()
  await settle()
  expect([write.mock.calls.length, saved.mock.calls.length]).toEqual([3, 1])
  expect([$('[role=alert]'), form.changed.length]).toEqual([null, 0])
})

test('that the session has ended is said until the next sign-in, any other refusal until the next save', async () => {
  await form.load()
  await type('Desk')
  for (const [code, left] of [
    ['TOKEN_EXPIRED', 0],
    ['INVALID_BODY', 1],
  ] as const) {
    write.mockRejectedValueOnce(new Error(code))
    await press('Save')
    expect(text('[role=alert]')).toContain(code)
    eventhub.emit('user', {})
    await nextTick()
    expect(document.querySelectorAll('[role=alert]').length, code).toBe(left)
  }
})

test('only what differs from the record is written, and a form that stays open says so', async () => {
  read.mockResolvedValueOnce({ name: 'Order desk', note: 'By phone' })
  await form.load()
  await type('Visitors')
  await type('Order desk')
  expect(form.changed).toEqual([])
  await type('Desk')
  form.draft!.note = undefined
  await press('Save')
  expect(write.mock.calls[0]!.slice(0, 2)).toEqual([
    { name: 'Desk', note: undefined },
    { name: 'Order desk', note: 'By phone' },
  ])
  expect(Object.keys(write.mock.calls[0]![0])).toEqual(['name', 'note'])
  expect(text('.save-bar')).toBe('Your changes are saved Saved')
  await type('Order desk')
  expect(text('.save-bar')).toBe('You have unsaved changesSave Changes')
  await press('Save')
  expect(write.mock.calls[1]![0]).toEqual({ name: 'Order desk' })
})

test('who types on while a save is on its way stays on the page, and saves the rest later', async () => {
  await form.load()
  await type('Desk')
  let answer: (reply?: unknown) => void = () => {}
  write.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  await press('Save')
  await type('Desk two')
  answer()
  await settle()
  expect([saved.mock.calls.length, form.changed, text('.save-bar')]).toEqual([
    0,
    ['name'],
    'You have unsaved changesSave Changes',
  ])
  await press('Save')
  expect([write.mock.lastCall!.slice(0, 2), saved.mock.calls.length]).toEqual([
    [{ name: 'Desk two' }, { name: 'Desk', note: undefined }],
    1,
  ])
})

test('typed changes are not left without a question, but for Cancel', async () => {
  await form.load()
  await router.push('/group/2')
  await type('Desk')
  for (const to of ['/', '/group/1']) {
    const left = router.push(to)
    await settle()
    // The question may come in mid-typing, so the harmless answer has the keyboard.
    expect(questions.value).toMatchObject([{ unexpected: true }])
    questions.value[0]!.answer(false)
    await left
  }
  const isHeld = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }))
  expect([router.currentRoute.value.path, $<HTMLInputElement>('input')!.value, isHeld()]).toEqual([
    '/group/2',
    'Desk',
    true,
  ])
  await press('Cancel')
  expect([router.currentRoute.value.path, questions.value, isHeld()]).toEqual(['/', [], false])
})

test('who cancels and stays is asked again about what is typed from then on', async () => {
  await form.load()
  await type('Desk')
  await press('Cancel')
  await router.push('/group/1')
  await form.load()
  await type('Desk')
  const left = router.push('/')
  await settle()
  expect(questions.value).toHaveLength(1)
  questions.value[0]!.answer(true)
  await left
})

test('what the cluster has by now is shown, but for what is being typed, and is no change', async () => {
  await form.load()
  await type('Desk')
  form.take({ name: 'Counter', note: 'By phone' })
  expect([form.draft, form.changed]).toEqual([{ name: 'Desk', note: 'By phone' }, ['name']])
  form.take({ name: 'Desk' })
  expect(form.changed).toEqual([])

  await type('Hall')
  write.mockImplementationOnce(async () => form.take({ note: 'By mail' }))
  await press('Save')
  expect([form.draft, form.changed]).toEqual([{ name: 'Hall', note: 'By mail' }, []])
})

test('who goes elsewhere while the form is saved gets there, and not to where the form leads', async () => {
  await form.load()
  await type('Desk')
  let answer: (reply?: unknown) => void = () => {}
  write.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  await press('Save')
  void router.push('/')
  await settle()
  answer()
  await settle()
  expect([form.changed, questions.value.length, saved.mock.calls.length]).toEqual([[], 1, 0])
  questions.value[0]!.answer(true)
  await settle()
  expect(router.currentRoute.value.path).toBe('/')
})

test('a missing input is marked until somebody works on it', async () => {
  await form.load()
  await type('')
  await press('Save')
  expect(alerts()).toEqual(['This is still empty.', 'Please fill all required fields.'])
  expect(write).not.toHaveBeenCalled()
  // The Enter that pressed Save is released in the input that has the keyboard now.
  $('input')!.dispatchEvent(new KeyboardEvent('keyup', { key: 'Enter', bubbles: true }))
  expect(form.isInvalid('name')).toBe(true)
  $('input')!.dispatchEvent(new KeyboardEvent('keyup', { key: 'a', bubbles: true }))
  expect(form.isInvalid('name')).toBe(false)
})

test('answers for a record that the page has left count no longer', async () => {
  let first: (group: Group) => void = () => {}
  read.mockReturnValueOnce(new Promise((resolve) => (first = resolve)))
  void form.load()
  await form.load()
  first({ name: 'Visitors' })
  await settle()
  expect(form.draft!.name).toBe('Order desk')

  let refuse: (error: Error) => void = () => {}
  write.mockReturnValueOnce(new Promise((_, reject) => (refuse = reject)))
  void form.save()
  await form.load()
  refuse(new Error('INVALID_BODY'))
  await settle()
  expect([form.refusal, form.isSaving]).toEqual([null, false])
})

test('a switch shows what the page holds when the page does not go along', async () => {
  app.unmount()
  app = createApp(() => h(FormSwitch, { on: true }))
  app.mount('#app')
  const input = $<HTMLInputElement>('input')!
  input.click()
  expect(input.checked).toBe(false)
  await nextTick()
  await nextTick()
  expect(input.checked).toBe(true)
})

test('a page that stumbles over a record can still be left', async () => {
  const stumble = (): boolean => {
    throw new Error('no such field')
  }
  router.addRoute({ path: '/odd', component: { setup: () => (useLeaveQuestion(stumble), () => null) } })
  await router.push('/odd')
  void router.push('/')
  await settle()
  questions.value[0]?.answer(true)
  await settle()
  expect(router.currentRoute.value.path).toBe('/')
})
