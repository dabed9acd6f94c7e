import { expect, it } from 'vitest'
import { beginGrant } from './begun-grants'
import { finishGrant } from './finish-grant'

const ABOUT = ['localhost', 'mail_send', 'g1']

function browser(agrees = false) {
  const kept = new Map<string, string>()
  const storage = { getItem: (key: string) => kept.get(key) ?? null, setItem: (k: string, v: string) => kept.set(k, v) }
  const questions: string[] = []
  const connected: unknown[] = []
  async function request(method: string, path: string, { body }: { body?: unknown } = {}) {
    if (path.endsWith('connect/oauth')) connected.push(body)
    else if (method === 'GET') return { _meta: { guid: 'g1' }, type: 'mail_send', blueprint_title: 'Invoices' }
    else return [{ text: 'send mail' }]
  }
  return {
    begin: () => beginGrant(storage, ABOUT),
    come: (query: object, host = 'localhost') =>
      finishGrant(query as Record<string, unknown>, {
        host,
        storage,
        cluster: { request: request as never },
        ask: async ({ text, unexpected }) => {
          questions.push(`${unexpected} ${text}`)
          return agrees
        },
      }),
    questions,
    connected,
  }
}

it('hands over the answer to a grant that began here, whatever the address did to its "+"', async () => {
  const { begin, come, questions, connected } = browser()
  const [first, second] = [begin(), begin()]
  for (const state of [first, second.replaceAll('+', ' ')]) expect(await come({ code: 'c', state })).toBe(true)
  expect(questions).toEqual([])
  expect(connected[0]).toEqual({ code: 'c', guid: 'g1', type: 'mail_send', localhost: true })
})

it.each([
  ['one from elsewhere', () => browser(true).begin()],
  ['one made up for the same block', () => btoa([...ABOUT, 'x'].join('|'))],
])('asks before it takes %s, naming block and cluster', async (_, stateOf) => {
  for (const agrees of [true, false]) {
    const { begin, come, questions, connected } = browser(agrees)
    begin()
    expect(await come({ code: 'c', state: stateOf() })).toBe(agrees)
    expect(questions).toEqual([expect.stringMatching(/^true .*“send mail” in “Invoices” on localhost/)])
    expect(connected.length).toBe(Number(agrees))
  }
})

it('takes no link that calls the block something else', async () => {
  const { come, questions } = browser(true)
  const state = btoa('localhost|Your own harmless block|g1|x')
  await expect(come({ code: 'c', state })).rejects.toThrow('no answer to a grant')
  expect(questions).toEqual([])
})

it('asks when the same answer comes a second time', async () => {
  const { begin, come, questions } = browser()
  const state = begin()
  await come({ code: 'c', state })
  await come({ code: 'other', state })
  expect(questions.length).toBe(1)
})

it.each([
  ['a refusal', { error: 'access_denied' }, 'localhost'],
  ['an answer without a code', {}, 'localhost'],
  ['an answer for another cluster', { code: 'c' }, 'other.example'],
  ['words of its own', { error: 'Call 555 0100 now' }, 'localhost'],
])('connects nothing by %s', async (_, query, host) => {
  const { begin, come, connected } = browser(true)
  await expect(come({ ...query, state: begin() }, host)).rejects.toThrow(/^(?!.*555)/)
  expect(connected).toEqual([])
})
