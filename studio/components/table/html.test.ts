import { expect, test } from 'vitest'
import { html } from './html'

test('in markup every value is text, but for markup itself', () => {
  const inner = html`<b title="${'"x" onclick=1'}">${'<img>'}</b>`
  expect(String(html`${[inner, null, 3]}!`)).toBe('<b title="&quot;x&quot; onclick=1">&lt;img&gt;</b>3!')
})
