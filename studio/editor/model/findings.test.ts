import { expect, test } from 'vitest'
import { block } from '../ground/test-blocks'
import { findingsFromRefusal, findingsFromValidateResult, findingsFromWriteResult, makeFinding } from './findings'

const docs = [block('a'), block('b')]
const brief = (findings: readonly object[]) =>
  findings.map((finding) => Object.fromEntries(Object.entries(finding).filter(([, value]) => value !== null)))

test.each([
  ['no error', undefined, 'none', []],
  [
    'blocks that are named, or stand at a place of the write',
    {
      error: 'VALIDATION_FAILED',
      items: [
        { guid: 'x', index: 0, errors: [{ path: 'type', code: 'unknown_type', did_you_mean: 'y', allowed: ['y'] }] },
        { index: 1, errors: [{ code: 'invalid_pin', message: 7 }, 'rubbish', null] },
        null,
      ],
    },
    'validation',
    [
      {
        grade: 'error',
        source: 'shape',
        guid: 'x',
        index: 0,
        path: 'type',
        code: 'unknown_type',
        didYouMean: 'y',
        allowed: ['y'],
      },
      { grade: 'error', source: 'shape', guid: 'b', index: 1, code: 'invalid_pin' },
    ],
  ],
  [
    'a single block',
    { error: 'VALIDATION_FAILED', index: 0, key: 'value', validation_errors: [{ path: 'type' }] },
    'validation',
    [{ grade: 'error', source: 'shape', guid: 'a', index: 0, key: 'value', path: 'type', code: 'unknown' }],
  ],
  [
    'wires, but no warnings',
    {
      error: 'STRICT_VALIDATION_FAILED',
      items: [
        { index: 0, reason: 'dangling_action_guid', pin: 'in_pins', target: 'gone', severity: 'error' },
        { guid: 'b', reason: 'orphan_in_pin', severity: 'warning' },
      ],
    },
    'validation',
    [
      {
        grade: 'error',
        source: 'graph',
        guid: 'a',
        index: 0,
        code: 'dangling_action_guid',
        pin: 'in_pins',
        target: 'gone',
      },
    ],
  ],
  [
    'nothing but warnings',
    { error: 'STRICT_VALIDATION_FAILED', items: [{ guid: 'b', severity: 'warning' }] },
    'unreadable',
    [],
  ],
  ['another code', { error: 'INTERNAL_ERROR', items: [{ guid: 'a', errors: [{}] }] }, 'unreadable', []],
  ['no fields at all', 'broken', 'unreadable', []],
])('a refusal: %s', (_, error, kind, findings) => {
  const reading = findingsFromRefusal(error, docs)
  expect([reading.kind, brief(reading.findings)]).toEqual([kind, findings])
})

test('a write that was taken, but not all of it', () => {
  const wire = { pin: 'o', target: 'b', wire: { out_id: 'o' } }
  const result = {
    warnings: [{ guid: 'a', reason: 'orphan_out_pin', ...wire }, { severity: 'warning' }],
    failed: {
      a: 'status=400 message= No room. ',
      b: 'message=FIELD_MAPPING_CONFLICT: event',
      c: null,
    },
    conflicts: [{ guid: 'd' }, 'rubbish'],
  }
  expect(brief(findingsFromWriteResult(result, docs))).toEqual([
    { grade: 'choice', source: 'graph', guid: 'a', code: 'orphan_out_pin', ...wire },
    { grade: 'stored', source: 'store', guid: 'a', code: 'NOT_STORED', message: 'No room.' },
    {
      grade: 'stored',
      source: 'store',
      guid: 'b',
      code: 'FIELD_MAPPING_CONFLICT',
      message: 'FIELD_MAPPING_CONFLICT: event',
    },
    { grade: 'stored', source: 'store', guid: 'c', code: 'NOT_STORED', message: '' },
    { grade: 'stored', source: 'store', guid: 'd', code: 'DOCUMENT_HASH_MISMATCH' },
  ])
  expect(findingsFromWriteResult(undefined, docs)).toEqual([])
})

test('a check, of several blocks or of one', () => {
  const reply = {
    results: [{ errors: [] }, { errors: [{ code: 'missing_selector' }] }],
    graph_errors: [{ guid: 'a', reason: 'dangling_action_guid' }],
    graph_warnings: [{ index: 1, reason: 'orphan_in_pin' }],
  }
  expect(findingsFromValidateResult(reply, docs).map(({ guid, grade, code }) => [guid, grade, code])).toEqual([
    ['b', 'error', 'missing_selector'],
    ['a', 'error', 'dangling_action_guid'],
    ['b', 'choice', 'orphan_in_pin'],
  ])
  expect(findingsFromValidateResult({ results: { errors: [{ code: 'x' }] } }, docs)).toMatchObject([{ guid: 'a' }])
})

test('a finding keeps no value of another kind', () => {
  const odd = { guid: '', index: 1.5, allowed: 'a', target: '', code: null }
  const clean = { guid: null, index: null, allowed: null, target: null, code: 'unknown' }
  expect(makeFinding({ grade: 'error', source: 'shape', ...odd })).toMatchObject(clean)
})
