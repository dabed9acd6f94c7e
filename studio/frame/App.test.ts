// @vitest-environment happy-dom
import type { MenuAction } from '#libs/records'
import { createApp, h, nextTick, type App as VueApp } from 'vue'
import { createMemoryHistory, type Router } from 'vue-router'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import App from './App.vue'
import { Auth } from '#core/session/auth'
import { ClusterInfo } from '#core/cluster/cluster-info'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { directives } from '#core/keys-and-pointer/directives'
import { eventhub, type EventName } from '#core/events/eventhub'
import type { StudioEvents } from '#core/events/studio-events'
import { ask, askToLeave, questions } from '#core/dialogs/question'
import { createStudioRouter } from './router'
import { chooseAccentSize, chooseTheme } from './user-settings/appearance'

vi.mock('./sign-in/AuthLogin.vue', async () => {
  const { defineComponent, h } = await import('vue')
  const AuthLogin = defineComponent({
    props: ['keepLoginVisible', 'prefillHost'],
    emits: ['cancel'],
    setup:
      (props, { emit }) =>
      () =>
        h('button', { id: 'sign-in', onClick: () => emit('cancel') }, `${props.keepLoginVisible} ${props.prefillHost}`),
  })
  return { default: AuthLogin }
})

const user = { username: 'ada', settings: [] }
const saveRoute = vi.fn(async (_host: string, _route: string) => {})
const syncStart = vi.fn(async (_host: string) => true)
const assistantCanvasReady = vi.fn(async (_host: string, _id: string) => true)
const assistantList = vi.fn(async (_host: string): Promise<object[]> => [])
const pushes = {} as {
  onMenuAction(action: MenuAction): void
  onWindowNavigate(to: unknown): void
  onAssistantCanvasFlush(request: { id: string; blueprint: string }): void
}
const desktop = new Proxy({ saveRoute, syncStart, assistantCanvasReady, assistantList } as Record<string, unknown>, {
  get: (own, name: string) => {
    const subscribe = (listener: () => void) => {
      Object.assign(pushes, { [name]: listener })
      return () => {}
    }
    return own[name] ?? (name.startsWith('on') ? subscribe : async () => null)
  },
})

let app: VueApp
let router: Router
let box: HTMLElement
const shows = () => (box.querySelector('#sign-in') ? 'sign-in' : box.querySelector('.side') ? 'frame' : 'nothing')
async function emit<Name extends EventName>(event: Name, ...payload: StudioEvents[Name]): Promise<void> {
  eventhub.emit(event, ...payload)
  await new Promise((resolve) => setTimeout(resolve))
}
const signIn = () => {
  Auth.login()
  return emit('user', user)
}

beforeEach(async () => {
  vi.stubGlobal('kelmDesktop', desktop)
  vi.stubGlobal('requestIdleCallback', () => 0)
  vi.stubGlobal('cancelIdleCallback', () => {})
  vi.spyOn(ClusterSocket, 'request').mockResolvedValue({ host: 'prod.example', production: true })
  vi.spyOn(Auth, 'getUser').mockResolvedValue(user)
  Auth.authenticated = false
  ClusterRest.customHost = ''
  ClusterInfo.info = null
  saveRoute.mockClear()
  syncStart.mockClear()
  box = document.createElement('div')
  router = createStudioRouter({ AccessTokenHandler: { render: () => null } }, createMemoryHistory())
  app = createApp(App).use(router).directive('keys', directives.keys)
  app.mount(box)
  await router.push('/prod.example/home')
  await vi.waitFor(() => expect(document.title).toContain('(production)'))
})
afterEach(async () => {
  // Dialogs are fetched when they are first asked for.
  await vi.dynamicImportSettled()
  app.unmount()
  vi.unstubAllGlobals()
})

it('moves between the sign-in page and the signed-in frame', async () => {
  expect(shows()).toBe('sign-in')
  await signIn()
  expect(shows()).toBe('frame')
  await emit('show-login-keep', 'other.example')
  expect(box.querySelector('#sign-in')!.textContent).toBe('true other.example')
  box.querySelector<HTMLElement>('#sign-in')!.click()
  await nextTick()
  expect(shows()).toBe('frame')
  Auth.authenticated = false
  await emit('show-login')
  expect(box.querySelector('#sign-in')!.textContent).toBe('false ')
})

it.each(['/', '/prod.example/', '/prod.example/home'])('the menu marks the home page at %s', async (address) => {
  await router.push(address)
  await signIn()
  expect(box.querySelector('.side [aria-current]')?.textContent.trim()).toBe('General Information')
})

it('shows no menu beside a first page that is still being fetched, and may not want one', async () => {
  app.unmount()
  let arrive = (_page: object) => {}
  const BlueprintView = () => new Promise<never>((resolve) => (arrive = resolve as never))
  const history = createMemoryHistory()
  history.replace('/prod.example/blueprints/view/g1')
  app = createApp(App).use(createStudioRouter({ BlueprintView }, history)).directive('keys', directives.keys)
  app.mount(box)
  await signIn()
  expect(shows()).toBe('nothing')
  arrive({ default: { render: () => 'the editor' } })
  await vi.waitFor(() => expect([shows(), box.textContent]).toEqual(['nothing', expect.stringContaining('the editor')]))
})

it('shows a page that stands alone without the frame, and the editor and its windows without the side menu', async () => {
  await signIn()
  await router.push('/prod.example/no/such/page')
  expect([shows(), box.textContent]).toEqual(['nothing', expect.stringContaining('Page not found')])
  for (const page of ['blueprints/view/g1', 'blueprints/create', 'blueprints/console/g1', 'home?hidesidebar=true']) {
    await router.push(`/prod.example/${page}`)
    expect([shows(), box.textContent], page).toEqual([
      'nothing',
      expect.stringContaining('not part of Kelm Studio yet'),
    ])
  }
})

it('fetches the panel as it is first asked for, and at once for a window of its own', async () => {
  app.unmount()
  const panel = async () => ({
    __esModule: true,
    default: {
      props: ['windowed'],
      render: ({ windowed }: { windowed?: '' }) => h('aside', `[the panel: ${windowed}]`),
    },
  })
  app = createApp(App, { panel }).use(router).directive('keys', directives.keys)
  app.mount(box)
  const shown = () => /\[the panel.*?\]/.exec(document.body.textContent + box.textContent)?.[0]
  await emit('assistant:toggle')
  await signIn()
  await vi.dynamicImportSettled()
  expect(shown()).toBeUndefined()
  await emit('assistant:toggle')
  await vi.waitFor(() => expect(shown()).toBe('[the panel: undefined]'))
  await router.push('/prod.example/blueprints/view/g1')
  expect([shows(), shown()]).toEqual(['nothing', '[the panel: undefined]'])
  await router.push('/prod.example/assistant')
  await vi.waitFor(() => expect(shown()).toBe('[the panel: ]'))
})

it('sends its edits before the Assistant writes, though its panel was never opened', async () => {
  const writes = [Promise.reject(new Error('offline')), new Promise((done) => setTimeout(done, 20, 'sent'))]
  const flush = vi.fn(({ wait }: { wait(write: Promise<unknown>): void }) => writes.forEach(wait))
  eventhub.on('assistant:canvas-flush', flush)
  pushes.onAssistantCanvasFlush({ id: 'flush-1', blueprint: 'g1' })
  await nextTick()
  expect([flush.mock.calls.length, assistantCanvasReady.mock.calls]).toEqual([1, []])
  await vi.waitFor(() => expect(assistantCanvasReady.mock.calls).toEqual([['prod.example', 'flush-1']]))
  eventhub.off('assistant:canvas-flush', flush)
})

it('looks as the operator has chosen, here or in another window', async () => {
  const looks = async () => {
    await nextTick()
    const page = document.documentElement.className.match(/theme-\S+/g)?.join(' ')
    return [page, document.querySelector('.app-cluster-accent')!.className.match(/size-\S+/)![0]]
  }
  const chooseElsewhere = (key: string, newValue: string | null) =>
    window.dispatchEvent(new StorageEvent('storage', { key, newValue }))
  chooseTheme('blue')
  chooseAccentSize('thick')
  expect(await looks()).toEqual(['theme-blue', 'size-thick'])
  chooseElsewhere('settings:theme', 'light-dark')
  chooseElsewhere('settings:cluster-accent-size', 'medium')
  expect(await looks()).toEqual(['theme-light-dark', 'size-medium'])
  chooseElsewhere('settings:theme', null)
  expect(await looks()).toEqual([undefined, 'size-medium'])
})

it('settings and sign-out of the application menu need a signed-in window', async () => {
  const opened = vi.fn()
  eventhub.on('user-settings:open', opened)
  const choose = (action: MenuAction['action']) => {
    pushes.onMenuAction({ action })
    return nextTick()
  }
  await choose('settings')
  await choose('sign-out')
  expect([opened.mock.calls.length, box.textContent.includes('Sign out of')]).toEqual([0, false])
  await signIn()
  await choose('settings')
  await choose('sign-out')
  expect([opened.mock.calls.length, box.textContent.includes('Sign out of')]).toEqual([1, true])
  eventhub.off('user-settings:open', opened)
})

it.each([
  ['says that the conversations with the Assistant go', [{ id: 'conv-1' }], true],
  ['says nothing of conversations that there are none of', [], false],
])('the question before a sign-out %s', async (_, conversations, isSaid) => {
  await signIn()
  assistantList.mockResolvedValueOnce(conversations)
  pushes.onMenuAction({ action: 'sign-out' })
  await vi.waitFor(() => expect(assistantList).toHaveBeenCalledWith(ClusterRest.customHost))
  await nextTick()
  expect(box.textContent.includes('You will need to sign in again')).toBe(true)
  await vi.waitFor(() =>
    expect(box.textContent.includes('conversations with the Assistant will be deleted')).toBe(isSaid),
  )
})

it('the question of a page with changes stands alone when the operator signs out, and keeps them signed in', async () => {
  await signIn()
  await router.push('/prod.example/usage')
  onTestFinished(router.beforeEach(() => askToLeave('Not saved yet.')))
  pushes.onMenuAction({ action: 'sign-out' })
  await nextTick()
  box.querySelector<HTMLElement>('[aria-label="Sign out"] .btn-danger')!.click()
  await vi.waitFor(() => expect(questions.value).toHaveLength(1))
  await nextTick()
  const dialogs = [...box.querySelectorAll('[aria-modal]')].map((dialog) => dialog.getAttribute('aria-label'))
  expect(dialogs).toEqual(['Leave this page?'])
  questions.value[0]!.answer(false)
  await new Promise((resolve) => setTimeout(resolve))
  expect([Auth.authenticated, shows()]).toEqual([true, 'frame'])
})

describe('the window title', () => {
  it('marks a production cluster, also in the titles of pages', async () => {
    expect(document.title).toBe('prod.example (production) · Kelm Studio')
    document.title = 'Home · prod.example · Kelm Studio'
    await vi.waitFor(() => expect(document.title).toBe('Home · prod.example (production) · Kelm Studio'))
    await router.push('/prod.example/home?tab=2')
    expect(document.title).toBe('Home · prod.example (production) · Kelm Studio')
  })

  it('names no page while the sign-in page is shown', async () => {
    await signIn()
    document.title = 'Home · prod.example · Kelm Studio'
    Auth.authenticated = false
    await emit('show-login')
    await vi.waitFor(() => expect(document.title).toBe('prod.example (production) · Kelm Studio'))
  })

  it('and the accent follow the cluster of the address', async () => {
    const accent = () => document.documentElement.style.getPropertyValue('--cluster-accent')
    expect(accent()).toBe('#dc2626')
    vi.mocked(ClusterSocket.request).mockRejectedValue(new Error('NO_ANSWER'))
    ClusterRest.customHost = 'localhost'
    await router.push('/localhost/home')
    expect([document.title, accent()]).toEqual(['localhost · Kelm Studio', '#8b5cf6'])
    await router.push('/')
    expect([document.title, accent()]).toEqual(['Kelm Studio', ''])
  })
})

describe('the route that the host process learns', () => {
  it('never carries a token or a sign-in code', async () => {
    saveRoute.mockClear()
    await router.push('/prod.example/access_token/t-1')
    await router.push('/prod.example/ACCESS_TOKEN/t-1')
    await router.push('/prod.example/oauth?code=c1&state=s1')
    await router.push('/prod.example/usage?access_token=t-1&tab=2')
    expect(saveRoute.mock.calls).toEqual([['prod.example', '/prod.example/usage?tab=2']])
  })

  it("is not the Assistant window's, which still has its cluster synced", async () => {
    await emit('show-login')
    Auth.login()
    saveRoute.mockClear()
    syncStart.mockClear()
    await router.push('/prod.example/assistant')
    await router.push('/prod.example/assistant?new=1')
    expect([saveRoute.mock.calls, syncStart.mock.calls]).toEqual([[], [['prod.example']]])
  })

  it('stands before the first request to another cluster leaves', async () => {
    let answerReport = () => {}
    saveRoute.mockReturnValueOnce(new Promise((resolve) => (answerReport = resolve)))
    const send = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json({}))
    ClusterRest.customHost = 'other.example'
    await router.push('/other.example/home')
    const answer = ClusterRest.getNoAuth('v1', 'info')
    await new Promise((resolve) => setTimeout(resolve, 20))
    expect(send).not.toHaveBeenCalled()
    answerReport()
    await answer
    expect(send).toHaveBeenCalledOnce()
  })
})

it('goes where the host process sends the window', async () => {
  const sent = [{ route: '/prod.example/usage' }, { route: 'elsewhere' }, { route: 7 }, null]
  for (const to of sent) pushes.onWindowNavigate(to)
  await vi.waitFor(() => expect(router.currentRoute.value.path).toBe('/prod.example/usage'))
})

it('asks the operator nothing when an agent leads the window elsewhere, and stays where something would be lost', async () => {
  await router.push('/prod.example/home')
  const answers: Promise<boolean>[] = []
  const stop = router.beforeEach(() => {
    answers.push(askToLeave('Not saved yet.'))
    return answers.at(-1)
  })
  onTestFinished(stop)
  pushes.onWindowNavigate({ route: '/prod.example/usage', isUnasked: true })
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  expect([await answers[0], questions.value]).toEqual([false, []])

  // While the operator is asked about their own way, an agent doesn't change where it leads.
  void router.push('/prod.example/usage')
  await vi.waitFor(() => expect(questions.value).toHaveLength(1))
  pushes.onWindowNavigate({ route: '/prod.example/blueprints', isUnasked: true })
  await new Promise((resolve) => setTimeout(resolve))
  questions.value[0]!.answer(true)
  await vi.waitFor(() => expect(router.currentRoute.value.path).toBe('/prod.example/usage'))
})

it('asks nothing any more about a page that has gone', async () => {
  await signIn()
  const removal = ask({ title: 'Remove 61 blocks?', text: '', yes: 'Remove' })
  const link = { title: 'Open other.example?', text: '', yes: 'Open', unexpected: true }
  void ask(link)
  await emit('confirm-delete:active', {})
  const isAsked = () => box.querySelector('#confirm-delete-title') !== null
  expect(isAsked()).toBe(true)
  await router.push('/prod.example/usage')
  expect([await removal, isAsked(), questions.value]).toEqual([false, false, [expect.objectContaining(link)]])
  questions.value[0]!.answer(false)
})

it('lets the operator finish typing before an agent leads the window elsewhere', async () => {
  await router.push('/prod.example/home')
  const field = document.body.appendChild(document.createElement('input'))
  field.focus()
  vi.useFakeTimers()
  onTestFinished(() => {
    vi.useRealTimers()
    field.remove()
  })
  const type = async (ms: number) => {
    for (let passed = 0; passed < ms; passed += 1000) {
      field.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }))
      await vi.advanceTimersByTimeAsync(1000)
    }
  }
  pushes.onWindowNavigate({ route: '/prod.example/usage', isUnasked: true })
  await type(5000)
  expect(router.currentRoute.value.path).toBe('/prod.example/home')
  await vi.advanceTimersByTimeAsync(3000)
  expect(router.currentRoute.value.path).toBe('/prod.example/usage')

  // After so long the agent has been told that it failed.
  pushes.onWindowNavigate({ route: '/prod.example/home', isUnasked: true })
  await type(20_000)
  await vi.advanceTimersByTimeAsync(3000)
  expect(router.currentRoute.value.path).toBe('/prod.example/usage')
})
