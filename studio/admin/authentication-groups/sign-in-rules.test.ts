import { expect, test } from 'vitest'
import { fieldsOf, rulesOf, rulesToSave, withAddress, type SignInRules } from './sign-in-rules'

const RECORD = { _meta: { guid: 'g' }, name: 'Office', ip_whitelist: '10.0.0.1', expiry_seconds: 600, note: 'x' }

/** The record that is sent after `edit`, if the cluster has `stored` by now. */
function sent(edit: (rules: SignInRules) => void, stored: object = RECORD) {
  const [rules, before] = [rulesOf(RECORD), fieldsOf(rulesOf(RECORD))]
  edit(rules)
  const now = Object.entries(fieldsOf(rules))
  const changed = now.filter(([name, value]) => JSON.stringify(value) !== JSON.stringify(before[name]))
  return rulesToSave(rulesOf({ ...stored }), before, Object.fromEntries(changed))
}

test.each<[string, (rules: SignInRules) => void, object, object]>([
  ['nothing', () => {}, RECORD, { type: 'password', ip_whitelist: ['10.0.0.1'] }],
  [
    'an address beside one that a colleague took away, and one that another added',
    (rules) => (rules.ip_whitelist = withAddress(rules.ip_whitelist, '10.0.0.2')),
    { ...RECORD, ip_whitelist: ['10.0.0.3'] },
    { ip_whitelist: ['10.0.0.3', '10.0.0.2'] },
  ],
  [
    'the first address of a list',
    (rules) => (rules.skip_two_factor_ips = withAddress(rules.skip_two_factor_ips, ' 10.0.0.2')),
    RECORD,
    { skip_two_factor_ips: [' 10.0.0.2'] },
  ],
  ['an emptied length', (rules) => (rules.expiry_seconds = ''), RECORD, { expiry_seconds: '' }],
  ['a length beside a new name', (rules) => (rules.expiry_seconds = 60), { ...RECORD, name: 'HQ' }, { name: 'HQ' }],
])('%s', (_, edit, stored, expected) => {
  expect(sent(edit, stored)).toMatchObject({ _meta: { guid: 'g' }, note: 'x', ...expected })
})

test('two who each remove the address that the other leaves do not open the door to everybody', () => {
  const before = { ip_whitelist: ['a', 'b'] }
  const save = (stored: string[], typed: string[]) =>
    rulesToSave(rulesOf({ ip_whitelist: stored }), before, { ip_whitelist: typed }).ip_whitelist
  expect(() => save(['a'], ['b'])).toThrow('Colleagues have removed the other addresses')
  expect([save(['a'], []), save(['a'], ['b', 'c'])]).toEqual([[], ['c']])
})

test('an address that is typed again moves to the end', () => {
  expect(withAddress(['a', '', 'b'], 'a')).toEqual(['b', 'a'])
})
