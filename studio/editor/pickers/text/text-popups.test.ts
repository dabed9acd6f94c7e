import { expect, it } from 'vitest'
import { block } from '../../ground/test-blocks'
import { withFields } from '../block-change'
import { TEXT_POPUPS } from './text-popups'

const old = { event: 'shop.old', original_event: 'old', description: 'Old', language: 'Dutch', name: 'Old' }

it.each<[popup: string, text: string, changed: object | null, namespace?: string]>([
  ['functionname', 'My Total Sum!', { event: 'my-total-sum', original_event: undefined }],
  ['functionname', 'My Total Sum!', { event: 'shop.my-total-sum', original_event: 'my-total-sum' }, 'shop'],
  ['functionname', '?!', null],
  ['functionDescription', 'Adds up.\nTwice.', { description: 'Adds up.\nTwice.' }],
  ['functionDescription', '', null],
  ['elementEvent', 'On Click a.b', { event: 'on-click-a.b' }],
  ['elementEvent', '', null],
  ['modalEvent', '', { event: '' }],
  ['emailEvent', 'Orders', { event: 'Orders' }],
  ['language', '', { language: undefined }],
  ['groupTitle', '', { name: '' }],
])('%s saves "%s" as %o', (popup, text, changed, namespace) => {
  const fields = TEXT_POPUPS[popup]!.save(text, { namespace }, block('a', old))
  expect(fields && withFields(block('a', old), fields)).toEqual(changed && { ...block('a', old), ...changed })
  expect(Object.values(withFields(block('a', old), fields ?? {}))).not.toContain(undefined)
})

it('shows a function without the namespace of its blueprint', () => {
  expect(TEXT_POPUPS.functionname!.read(block('a', old))).toBe('old')
})

it.each([
  ['component_text', 'data-form', { outlet: 'data-form', position: [373, 200] }],
  ['component_text', '', { position: [427, 200] }],
  ['uicomponent_modal', 'data-form', { outlet: 'data-form', position: [400, 200] }],
])('the outlet of a %s is "%s", and its pins stay in their places', (type, text, changed) => {
  const { outlet, sub_outlets, ...own } = block('a', {
    type,
    outlet: 'old',
    sub_outlets: ['old-a'],
    position: [400, 200],
  })
  const fields = TEXT_POPUPS.uicomponentsOutlet!.save(text, {}, { ...own, outlet, sub_outlets })
  expect(withFields({ ...own, outlet, sub_outlets }, fields!)).toEqual({ ...own, ...changed })
})
