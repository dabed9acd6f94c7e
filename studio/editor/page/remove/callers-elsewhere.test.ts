import { expect, it } from 'vitest'
import type { ActionRecord } from '../../model/records'
import { block } from '../../ground/test-blocks'
import { calledOf } from './callers-elsewhere'

const own = { blueprint_guid: 'own', event: 'reserve' }
const other = { blueprint_guid: 'other', event: 'pay' }
const UNSAVED = 'Changed there, but not saved yet'

it.each<[Partial<ActionRecord>, string]>([
  [{ function: own }, 'reserve'],
  [{ function: { blueprint_guid: 'own' } }, 'Unnamed function'],
  [{ selected_functions: [other, null, own, { ...own, event: 'count' }] }, 'reserve, count'],
  [{ function: other }, UNSAVED],
  [{ function: own, is_removed: true }, UNSAVED],
])('%j calls %s', (fields, called) => {
  expect(calledOf('own', block('a', fields))).toBe(called)
})
