import { expect, test } from 'vitest'
import type { ActionRecord } from '../../model/records'
import { block, wire } from '../../ground/test-blocks'
import { makeFinding, type RefusalReading } from '../../model/findings'
import { planHold } from './hold-plan'

const finding = (guid: string | null, code = 'invalid_pin') =>
  makeFinding({ grade: 'error', source: 'shape', guid, code })
const refusal = (...findings: ReturnType<typeof finding>[]): RefusalReading => ({ kind: 'validation', findings })
const unreadable: RefusalReading = { kind: 'unreadable', findings: [] }

/** "a>b c": a wire from a to b, and c alone. */
const flow = (text: string): ActionRecord[] =>
  text.split(' ').map((part) => {
    const [guid = '', target] = part.split('>')
    return block(guid, { out_pins: target ? [wire(target, 'o', 'i')] : [] })
  })

const guids = (docs: readonly ActionRecord[]) => docs.map(({ _meta }) => _meta.guid).join(' ')

test.each([
  ['nobody knows which block: all, and only the wired ones together', 'a b>c c', unreadable, {}, 'a|b c', ''],
  ['findings that name no block', 'a b', refusal(finding(null)), {}, 'a|b', ''],
  ['a chain is held whole, whichever block was refused', 'a>b b>c c d', refusal(finding('b')), {}, 'b a c', 'd'],
  ['a wire that was removed here stands on the cluster', 'a b c', refusal(finding('b')), { a: ['b'] }, 'b a', 'c'],
  ['wires to blocks outside the write hold nothing', 'a>x b>x', refusal(finding('a')), {}, 'a', 'b'],
  ['two refused blocks that are not wired', 'a>b b c>d d', refusal(finding('d'), finding('a')), {}, 'd c|a b', ''],
  ['a refused block that was not written', 'a', refusal(finding('x')), {}, 'x', 'a'],
  ['sent twice beside a refused one', 'a a b', refusal(finding('a', 'duplicate_guid'), finding('b')), {}, 'b', 'a'],
] as const)('%s', (_, sent, reading, peers: Record<string, readonly string[]>, groups, resend) => {
  const plan = planHold(flow(sent), reading, (guid) => peers[guid] ?? [])
  expect(plan.groups.map((group) => group.join(' ')).join('|')).toBe(groups)
  expect([guids(plan.resend), plan.merged]).toEqual([resend, null])
  expect(plan.hold).toEqual(plan.groups.flat())
})

test('a block sent twice, and nothing else wrong: the copies are laid over each other and go once more', () => {
  const docs = [block('a', { value: 1, label: 'old' }), block('b'), { ...block('a', { value: 2 }) }]
  const plan = planHold(docs, refusal(finding('a', 'duplicate_guid')), () => [])
  expect(plan).toMatchObject({ resend: [], hold: [], groups: [] })
  expect(plan.merged).toEqual([block('a', { value: 2, label: 'old' }), block('b')])
})
