import { expect, test } from 'vitest'
import { recordingLog } from '../../lib/test-tools'
import { createClusterClient, TooMuch } from './cluster-client'

function clientOf(answer: () => Response | Promise<Response>, host = 'a.example') {
  const sent: { url: string; init: RequestInit }[] = []
  const log = recordingLog()
  const fetch = async (url: unknown, init: unknown) => {
    sent.push({ url: url as string, init: init as RequestInit })
    return answer()
  }
  return {
    client: createClusterClient({ host, token: '1-abc', fetch: fetch as typeof globalThis.fetch, log }),
    sent,
    log,
  }
}
const json = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status })

test('a search asks for everything that the sync needs, with the token of the session', async () => {
  const { client, sent } = clientOf(() => json({ hits: 1, results: [{ type: 'a' }] }), 'localhost')
  expect(await client.actionsFor('g')).toEqual([{ type: 'a' }])
  const [{ url, init }] = sent as [(typeof sent)[0]]
  expect([url, init.method]).toEqual(['http://localhost:8000/api/v1/blueprintactions/search', 'POST'])
  expect(init.headers).toMatchObject({ 'x-authtoken': '1-abc' })
  expect(JSON.parse(init.body as string)).toEqual({
    limit: 5000,
    include_hits: true,
    include_removed: true,
    term: { blueprint_guid: 'g' },
  })
})

test('a listing is the same for every version of a cluster', async () => {
  const user = { username: 'ines', name: 'Ines Duarte' }
  const hits = [
    { _meta: { guid: '1', updated: 7 }, title: 'A', created_by: { user } },
    { _meta: { guid: '2' }, last_modified: { created_by: { user: { name: 'Otto' } } } },
    { title: 'nobody can ask for this one' },
  ]
  const { client, sent } = clientOf(() => json({ hits }))
  expect(await client.listBlueprints()).toEqual([
    { guid: '1', title: 'A', updated: 7, createdByName: 'ines' },
    { guid: '2', createdByName: 'Otto' },
  ])
  expect(sent[0]!.url).toBe('https://a.example/api/v1/blueprints/search')
})

const unreachable = Object.assign(new TypeError('fetch failed'), { cause: new Error('no route for 1-abc') })

test.each([
  ['nothing came', () => Promise.reject(unreachable), 0, 'no route for …'],
  ['no reason either', () => Promise.reject(new Error('')), 0, 'network error'],
  ['refused', () => json({ error: { message: 'old token 1-abc' } }, 401), 401, 'old token …'],
  ['refused in short', () => json({ error: 'NOT_YOURS' }, 403), 403, 'NOT_YOURS'],
  ['a page of the proxy', () => new Response('<html>', { status: 500 }), 500, 'request failed with status 500'],
  ['sent on', () => Response.redirect('https://b.example', 307), 307, 'request failed with status 307'],
  ['a sign-in page', () => new Response('<html>'), 200, 'the cluster answered without a list'],
  ['a failure that looks like success', () => json({ error: 'SHARD_DOWN' }), 200, 'SHARD_DOWN'],
  ['a list cut by the cluster', () => json([{ type: 'a' }]), 200, 'the cluster answered without a list'],
])('%s: a failed request, never an empty cluster, and no line holds the token', async (_, answer, status, message) => {
  const { client, log, sent } = clientOf(answer)
  await expect(client.listBlueprints()).rejects.toMatchObject({ status, message })
  await expect(client.actionsUpdatedSince(1)).rejects.toMatchObject({ status, message })
  expect(log.lines).toHaveLength(2)
  expect(log.lines.join()).not.toContain('1-abc')
  expect(sent[0]!.init.redirect).toBe('manual')
})

test('an answer without end is left where it is, and told from a cluster that is gone', async () => {
  const part = new Uint8Array(2 ** 20).fill(32)
  let sent = 0
  const endless = () => new ReadableStream({ pull: (stream) => void (sent++, stream.enqueue(part)) })
  const { client, log } = clientOf(() => new Response(endless()))
  await expect(client.actionsFor('g')).rejects.toBeInstanceOf(TooMuch)
  expect(sent).toBeLessThan(70)
  expect(log.lines).toEqual([])
})

test('that a cluster has no manifest is nothing to warn of', async () => {
  const { client, log } = clientOf(() => json({ error: 'METHOD_NOT_ALLOWED' }, 405))
  await expect(client.manifest()).rejects.toMatchObject({ status: 405 })
  expect(log.lines).toEqual([])
})
