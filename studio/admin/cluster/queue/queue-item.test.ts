import { expect, test } from 'vitest'
import {
  documentText,
  getRunningTime,
  getVersionedAgent,
  hideAuth,
  linksOf,
  rawText,
  readQueueItem,
} from './queue-item'

const SECRET = '1-session'
const auth = { token: SECRET }

test.each([
  ['parsed by the cluster', { payload: { a: 1, auth } }],
  ['stored', { raw_payload: JSON.stringify({ auth, a: 1 }) }],
  ['written with codes', { raw_payload: `{"\\u0061uth":"${SECRET}","a":1}` }],
  ['carried by another one', { payload: [{ a: 1, auth }], raw_payload: JSON.stringify({ a: { auth } }) }],
  [
    'a text in a text',
    { payload: JSON.stringify({ a: 1, auth }), raw_payload: JSON.stringify(JSON.stringify({ auth })) },
  ],
  ['cut off', { raw_payload: `{"a":1,"auth":{"token":"${SECRET}` }],
])('the session in an input that is %s shows nowhere', (_, item) => {
  const read = readQueueItem(item)
  const shown = [JSON.stringify(hideAuth(item)), documentText(read), rawText(read)].join('\n')
  expect(shown).not.toContain(SECRET)
  expect(shown).toContain('a')
})

test('the blueprint and the block of a job are found wherever they are named', () => {
  const raw_payload = JSON.stringify({ function: { _meta: { guid: 'b/1' } }, text: 'é' })
  const item = readQueueItem({ from: 'blueprint/run-function/f1', raw_payload })
  expect(item).toMatchObject({ payload: { blueprint_guid: 'f1', guid: 'b/1' }, payload_size: raw_payload.length + 1 })
  expect(linksOf(item, 'h')).toEqual({
    blueprint: '/h/blueprints/view/f1?action_guid=b%2F1',
    action: '/h/blueprints/redirect-to-action/b%2F1',
  })
  expect(linksOf({}, 'h')).toEqual({ blueprint: '/h/blueprints', action: '/h/blueprints' })
})

test('an input that is no JSON stays as it is stored', () => {
  const item = { raw_payload: 'to=orders&cut', payload: { kept: true } }
  expect(readQueueItem(item)).toEqual(item)
  expect(rawText(item)).toBe('to=orders&cut')
})

test.each([
  [undefined, '-'],
  [0, '-'],
  [99, '99 ms'],
  [4500, '~5 s / 4500 ms'],
  [59_000, '~59 s'],
  [75_000, '~1 m'],
  [5_400_000, '~2 h'],
])('a running time of %s', (ms, text) => expect(getRunningTime(ms)).toBe(text))

test.each([
  [{ family: 'Firefox', major: '128', minor: '0', patch: '1' }, 'Firefox 128'],
  [{ family: 'Chrome', major: 143, minor: 2, patch: 1 }, 'Chrome 143.2.1'],
  [{ major: 1 }, '-'],
])('agent %j', (agent, text) => expect(getVersionedAgent(agent)).toBe(text))
