// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { createApp, h, nextTick } from 'vue'
import type { Notice } from '#core/notices/notify'
import type { Editor } from '../editor'
import { block } from '../ground/test-blocks'
import { EDITOR } from '../use-editor'
import PopupFrame from './PopupFrame.vue'

it.each([
  ['is told when the block has gone', [], '.field input', 1],
  [
    'is told when the operator has removed the block',
    [block('a', { is_removed: true, modified_user: 'demo' })],
    '.field input',
    1,
  ],
  ['is no loss when the popup was closed', [block('a')], '.field input', 0],
  ['of a search is no loss', [], 'header input', 0],
])('typed text %s', (_, left, selector, count) => {
  const told: Notice[] = []
  const app = createApp(() =>
    h('div', { class: 'block-popups', 'bp-action-guid': 'a' }, [
      h(
        PopupFrame,
        { heading: 'Explain' },
        { header: () => h('input'), default: () => h('p', { class: 'field' }, h('input')) },
      ),
    ]),
  ).provide(EDITOR, {
    blocks: { records: new Map(left.map((one) => [one._meta.guid, one])) },
    username: () => 'demo',
    notify: (notice: Notice) => told.push(notice),
  } as unknown as Editor)
  const place = document.body.appendChild(document.createElement('div'))
  app.mount(place)
  const field = place.querySelector<HTMLInputElement>(selector)!
  field.value = 'ten minutes of text'
  field.dispatchEvent(new Event('input', { bubbles: true }))
  app.unmount()
  expect(told.filter(({ text }) => text!.includes('ten minutes of text'))).toHaveLength(count)
})

it.each([
  ['stands there again', 'old', 'typed', 0],
  ['leaves what somebody has changed since, and is offered', 'theirs', 'theirs', 1],
])('what was typed before a crash %s', async (_, stored, shown, count) => {
  const told: Notice[] = []
  const kept = new Map<string, unknown>()
  const fields = [{ at: 0, was: 'old', now: 'typed' }]
  const typedBefore = new Map<string, unknown>([['popup a name', { guid: 'a', type: 'name', fields }]])
  const drafts = {
    typedBefore,
    dropTyped: (place: string) => void (typedBefore.delete(place), kept.delete(place)),
    keepTyped: (place: string, read: () => unknown) => void kept.set(place, read()),
  }
  const field = () => h('input', { value: stored })
  const app = createApp(() =>
    h('div', { class: 'block-popups', 'bp-action-guid': 'a' }, [
      h(PopupFrame, { heading: 'Name', 'data-popup': 'name' }, { default: field }),
    ]),
  ).provide(EDITOR, {
    drafts,
    popups: { open: new Map() },
    username: () => 'demo',
    blocks: { records: new Map([['a', block('a')]]) },
    notify: (notice: Notice) => told.push(notice),
  } as unknown as Editor)
  const place = document.body.appendChild(document.createElement('div'))
  app.mount(place)
  await nextTick()
  await nextTick()
  expect([place.querySelector('input')!.value, told.length]).toEqual([shown, count])
  // A text is kept as long as it is typed and not saved.
  expect([...kept.values()]).toMatchObject(count ? [] : [{ fields }])
  app.unmount()
})
