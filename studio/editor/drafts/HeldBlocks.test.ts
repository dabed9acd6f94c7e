// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createApp, h, nextTick, reactive } from 'vue'
import { createMemoryHistory, createRouter, RouterView } from 'vue-router'
import { EDITOR } from '../use-editor'
import HeldBlocks from './HeldBlocks.vue'
import { emptyValidationState } from './validation-state'

test('whoever leaves with a refused change is asked, also when it is refused only then', async () => {
  const validation = reactive(emptyValidationState())
  const drain = async () => void validation.held.add('a')
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/bp/:guid', component: HeldBlocks },
      { path: '/away', component: { render: () => 'away' } },
    ],
  })
  const page = document.body.appendChild(document.createElement('div'))
  const app = createApp({ render: () => h(RouterView) }).use(router)
  app.provide(EDITOR, { drafts: { validation, drain } } as never)
  await router.push('/bp/1')
  app.mount(page)
  const answer = async (to: string, button: string) => {
    const left = router.push(to)
    await new Promise((resolve) => setTimeout(resolve))
    const buttons = [...page.querySelectorAll<HTMLElement>('[role=alertdialog] button')]
    buttons.find(({ textContent }) => textContent === button)!.click()
    await left
    await nextTick()
    return router.currentRoute.value.path
  }

  await router.push('/bp/1?a=12345678')
  expect(validation.held.size).toBe(0)
  expect(await answer('/away', 'Stay')).toBe('/bp/1')
  expect(page.textContent).toContain('1 block could not be saved')
  expect(await answer('/bp/2', 'Stay')).toBe('/bp/1')
  expect(await answer('/away', 'Leave')).toBe('/away')
  app.unmount()
})
