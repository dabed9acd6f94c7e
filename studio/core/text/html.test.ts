import { expect, test } from 'vitest'
import { html, plainText } from './html'

test('in markup every value is text, but for markup itself', () => {
  const inner = html`<b title="${'"x" onclick=1'}">${'<img>'}</b>`
  expect(String(html`${[inner, null, 3]}!`)).toBe('<b title="&quot;x&quot; onclick=1">&lt;img&gt;</b>3!')
})

test.each([
  ['<strong>Saved</strong><BR />all of it', 'Saved all of it'],
  ['a &lt;b&gt; &amp; <img src=x onerror=alert(1)>c', 'a <b> & c'],
  [String(html`${`Can't read "&lt;"`}`), `Can't read "&lt;"`],
])('%s is read as a text', (markup, text) => expect(plainText(markup)).toBe(text))
