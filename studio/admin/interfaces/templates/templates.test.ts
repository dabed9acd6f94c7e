import { describe, expect, it, test } from 'vitest'
import { search } from '../../../../packages/dev-cluster/search'
import { checkCore, type CoreFileKey } from './core-files'
import {
  defaultsOf,
  functionSearch,
  newerDefaults,
  pinsOf,
  pinsToStore,
  storedPin,
  type TemplateInPin,
} from './in-pins'
import { pageSearch } from './page-search'
import { collectTemplate, draftOf, fieldsToSend } from './template-draft'
import { firstHtml } from './template-types'

describe('the pins of a template', () => {
  it.each([
    ['{{inpins.title}} {{ inpins.title }} {{{INPINS.title}}} {{/inpins.title}}', ['title']],
    ['{{{inpins.content}}} {{{ inpins.content }}} {{inpins.nonce}} {{inpins.language}}', []],
    ['{{inpins.a} {{inpins.b}} {{inpins.B}} {{inpins. }}', ['b', 'B']],
  ])('%s', (html, ids) => expect(pinsOf({ html }).map(({ id }) => id)).toEqual(ids))

  it('keeps the default of a pin that the markup no longer names', () => {
    const old = { id: 'old', type: 'number', default_number: 0 }
    expect(pinsOf({ in_pins: [old], html: '{{inpins.new}}' })).toEqual([old, { id: 'new', type: 'value' }])
  })

  const all = { default_value: '', default_number: 4, default_function_guid: 'f', default_function_name: 'sum' }
  it.each<[TemplateInPin, object | null]>([
    [{ id: 'a', type: 'value', ...all }, { default_value: '' }],
    [{ id: 'a', type: 'number', ...all }, { default_number: 4 }],
    [
      { id: 'a', type: 'function', ...all },
      { default_function_guid: 'f', default_function_name: 'sum' },
    ],
    [{ id: 'a', type: 'number', default_number: '' }, null],
    [{ id: 'a', type: 'value', default_number: 4 }, null],
  ])('of %j only its own kind of default is stored', (pin, fields) =>
    expect(storedPin(pin)).toEqual(fields && { id: 'a', type: pin.type, ...fields }),
  )

  it("leaves colleagues' pins as they are by now", () => {
    const text = (id: string, default_value: string): TemplateInPin => ({ id, type: 'value', default_value })
    const in_pins = [text('theirs', 'new'), null, text('mine', 'old'), text('gone', 'x')]
    const changed = { mine: text('mine', 'new'), gone: null, more: text('more', '1') }
    expect(pinsToStore({ in_pins }, changed)).toEqual([text('theirs', 'new'), text('mine', 'new'), text('more', '1')])
  })

  it('names the defaults that a save would replace though they are newer', () => {
    const text = (id: string, default_value: string): TemplateInPin => ({ id, type: 'value', default_value })
    const stored = defaultsOf({ in_pins: [text('both', 'theirs'), text('same', 'new'), text('left', 'new')] })
    const before = {
      both: text('both', 'old'),
      same: text('same', 'old'),
      left: text('left', 'old'),
      taken: text('taken', 'x'),
    }
    const changed = { both: text('both', 'mine'), same: text('same', 'new'), taken: text('taken', 'mine') }
    expect(newerDefaults(stored, before, changed)).toEqual([
      { label: 'both', value: 'theirs' },
      { label: 'taken', value: '' },
    ])
  })
})

test('only what was changed of the policy is laid over the stored one', () => {
  const draft = draftOf({ name: 'Shop', type: 'uistate', csp: { img: 'a', old: 'x' } })
  const before = collectTemplate(draft)
  draft.csp.script = 'b'
  const changed = Object.entries(collectTemplate(draft)).filter(([name, value]) => value !== before[name])
  const stored = { csp: { img: 'by a colleague', old: 'x' }, html: 'long' }
  expect(fieldsToSend(Object.fromEntries(changed), stored)).toEqual({
    csp: { img: 'by a colleague', old: 'x', script: 'b' },
  })
})

test.each([
  ['web', ''],
  ['ui', 'last'],
  ['login', 'in'],
  ['email', ''],
])('a new %s template begins with "%s"', (type, html) => {
  const defaults = [{ type: 'base', html: 'first' }, { type: 'login', html: 'in' }, { type: 'ui', html: 'last' }, {}]
  expect(firstHtml(type, defaults)).toBe(html)
})

const BLOCKS = {
  open: { type: 'trigger_function', event: 'sum up', is_public: true },
  own: { type: 'trigger_function', event: 'sum up', is_public: false },
  shop: { type: 'state_page', event: 'shop', l10n: [{ url: 'winkel' }] },
  club: { type: 'state_page', event: 'club' },
  nameless: { type: 'state_page' },
}
test.each([
  ['functions, of which only public ones', functionSearch('sum'), ['open']],
  ['all pages with a name', pageSearch('', []), ['shop', 'club']],
  ['pages by their address', pageSearch('Wink', []), ['shop']],
  ['pages that were not chosen yet', pageSearch('', ['shop']), ['club']],
])('finds %s', (_, body, found) => {
  const stored = Object.entries(BLOCKS).map(([guid, fields]) => ({ _meta: { guid }, ...fields }))
  expect((search(stored, body) as typeof stored).map(({ _meta }) => _meta.guid)).toEqual(found)
})

const form = '${ nonce } data-system="inputUsername" data-system="inputPassword" data-system="btnLogin"'
test.each<[CoreFileKey, string, string, string[] | undefined]>([
  ['html', 'uistate', '{{inpins.title}}', ['{{{inpins.content}}} missing!']],
  ['html', 'uistate', '{{inpins.title}}{{{bind}}}{{{inpins.content}}}', undefined],
  ['html', 'ui', '${ tags }', ['${ body } tags are required!']],
  ['html', 'login', '', ['${ nonce } missing!']],
  ['html', 'login', form, [expect.stringContaining('submit button missing')]],
  ['html', 'login', `${form} type="submit"`, undefined],
  ['reactroot', 'login', 'export default ({ children }) => children', ['a react return seem to be missing!']],
  ['html', 'web', '', undefined],
  ['script', 'uistate', '', undefined],
])('what %s of type %s can not do without: %s', (key, type, text, lines) => {
  const check = () => checkCore(key, type, text)
  if (lines) expect(check).toThrow(expect.objectContaining({ lines }))
  else check()
})
