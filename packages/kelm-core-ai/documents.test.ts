import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { mentionedScripts } from '../../host/agents/instructions/instruction-notes'
import { createCluster } from '../dev-cluster/server'
import { ask, tokenFor } from '../dev-cluster/test-client'
import { buildTools, createKelmClient } from './index'

// What agents are told has to hold: every name in it exists, and every example works.
const texts = ['knowledge/docs', '.claude'].flatMap((folder) =>
  readdirSync(join(import.meta.dirname, folder), { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('.md'))
    .map((file): [string, string] => [file, readFileSync(join(import.meta.dirname, folder, file), 'utf8')]),
)
/** Fields of answers, which no schema lists. */
const ANSWERED = ['draft_checked', 'dry_run', 'gate_blocked', 'side_effects', 'update_hash']

const cluster = createCluster({ address: '127.0.23.1', port: 0, quiet: true })
const known = new Set(ANSWERED)
let token: string
const send = async (path: string, body: object) => (await ask(cluster.url, 'POST', path, { token, body })).body

beforeAll(async () => {
  await cluster.start()
  token = await tokenFor(cluster.url)
  for (const { name, inputSchema } of buildTools(createKelmClient({ baseUrl: cluster.url, token }), {}, {}))
    for (const word of [name, ...Object.keys(inputSchema.properties)]) known.add(word)
  const types = await send('blueprintactiontypes/search', { limit: -1 })
  for (const { type, in_pins = [], out_pins = [] } of types)
    for (const word of [type, ...[...in_pins, ...out_pins].map(({ id }) => id)]) known.add(word)
})
afterAll(() => cluster.stop())

test.each(texts)('%s', async (_, text) => {
  const words = [...text.matchAll(/`([a-z]+(?:_[a-z]+)+)`/g)].map(([, word]) => word!)
  expect(words.filter((word) => !known.has(word))).toEqual([])
  expect(mentionedScripts(text)).toEqual([])
  const paths = [...text.matchAll(/the path "([^"]+)"/g)].map(([, path]) => path)
  expect(texts.map(([file]) => file)).toEqual(expect.arrayContaining(paths))

  for (const [, source] of text.matchAll(/```blueprint\n(.*?)```/gs)) {
    const { _meta } = await send('blueprints', { title: 'An example', active: false })
    const answer = await send(`blueprints/${_meta.guid}/source?stage=1&view=staged`, { source, lock: {} })
    expect(answer).toMatchObject({ errors: [], warnings: [], failed: [] })
    expect(answer.staged).toBeGreaterThan(2)
  }
})
