// @vitest-environment happy-dom
import { Tag } from '@lucide/vue'
import { expect, it, vi } from 'vitest'
import { createApp, h, shallowRef } from 'vue'
import type { Editor } from '../../editor'
import { EDITOR } from '../../use-editor'
import ChoicePopup from './ChoicePopup.vue'

it.each([
  ['each row once, in turn', false, ['one', 'two']],
  ['nothing more once it is closed by the first', true, ['one']],
])('rows pressed while the first is being saved: %s', async (_, closes, expected) => {
  const done: string[] = []
  let answer = () => {}
  const isOpen = shallowRef(true)
  async function choose(name: string): Promise<void> {
    done.push(name)
    await new Promise<void>((resolve) => (answer = resolve))
    isOpen.value = !closes
  }
  const props = {
    heading: 'Things',
    placeholder: 'Search',
    find: async () => ['one', 'two'],
    picks: (found: readonly string[]) =>
      found.map((name) => ({ key: name, icon: Tag, name, choose: () => choose(name) })),
  }
  const app = createApp(() => isOpen.value && h(ChoicePopup<readonly string[]>, props))
  app.provide(EDITOR, { blocks: { records: new Map() }, username: () => 'me' } as unknown as Editor)
  const page = document.body.appendChild(document.createElement('div'))
  app.mount(page)
  const rows = page.getElementsByClassName('pick')
  await vi.waitFor(() => expect(rows).toHaveLength(2))
  for (const row of [0, 0, 1]) (rows[row] as HTMLElement).click()
  expect(done).toEqual(['one'])
  answer()
  await vi.waitFor(() => expect([done, page.querySelector('.kelm-spinner') !== null]).toEqual([expected, !closes]))
  app.unmount()
})
