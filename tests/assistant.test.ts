import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { StoredEvent } from '../libs/assistant/events'
import { historyOf } from './support/conversations'
import { cleanUp, newDataDir, ownAddress, startCluster, startStudio, until } from './support/studio'

// The whole way from a page to an engine's process, its tools, the gate and the cluster, with a stand-in for the engine.
const data = newDataDir()
let cluster: Awaited<ReturnType<typeof startCluster>>
let studio: Awaited<ReturnType<typeof startStudio>>
let page: Frame

beforeAll(async () => {
  cluster = await startCluster(ownAddress())
  studio = await startStudio(data, { program: 'dev-host.js' })
  page = (await studio.open(cluster, 'home')) as Frame
})
afterAll(cleanUp)

/** Sends a script to the engine. Answers the conversation, and what happened in it once its turn is over. */
async function say(lines: string[], conversation = ''): Promise<{ conversation: string; events: StoredEvent[] }> {
  const past = conversation ? (await history(conversation)).length : 0
  const sent = await page.evaluate(
    ([host, conversation, text]) => kelmDesktop!.assistantSend(host!, conversation!, text!, null, ''),
    [cluster.host, conversation, lines.join('\n')],
  )
  if (!sent.ok) throw new Error(JSON.stringify(sent))
  const events = await until(async () => {
    const all = (await history(sent.conversation)).slice(past)
    return all.some(({ type }) => type === 'turn-done') ? all : null
  })
  return { conversation: sent.conversation, events }
}
const history = (conversation: string) => historyOf(page, cluster.host, conversation)

const textOf = (events: StoredEvent[]) => events.flatMap((event) => (event.type === 'text' ? event.text : [])).join('')

it('tells how its engine is set up, and which models there are', async () => {
  // The host process answers a page once that has signed in.
  const status = await until(async () => {
    const answer = await page.evaluate((host) => kelmDesktop!.assistantStatus(host), cluster.host)
    return answer.state === 'unavailable' ? null : answer
  })
  expect(status).toMatchObject({ state: 'ready', off: false, autoStart: false, engine: { id: 'claude' } })
})

it('reads the cluster, and changes nothing without a plan', async () => {
  const { next } = await cluster.calls()
  const { events } = await say([
    'call mcp__studio__search_blueprints {"query":"Order intake"}',
    `call mcp__studio__stage_flow {"blueprintGuid":"${await cluster.guidOf('Order intake')}"}`,
    'say Done',
  ])
  expect(textOf(events)).toBe('Done')
  expect(events).toContainEqual(expect.objectContaining({ type: 'tool-finished', tool: 'search_blueprints', ok: true }))
  expect(events.filter(({ type }) => type === 'tool-started')).toHaveLength(1)
  const { calls } = await cluster.calls(next)
  expect(calls.filter(({ method }) => method !== 'GET' && method !== 'POST')).toEqual([])
})

it('changes what a started plan names, asks about the rest, and takes a no for a no', async () => {
  const shell = page.parentFrame()!
  const press = (button: string) => shell.locator('dialog').getByRole('button', { name: button, exact: true }).click()
  const turn = say([
    'call mcp__studio__studio_propose_plan {"summary":"Keep returns","steps":[{"title":"Make a storage"}],"storages":["returns_kept"]}',
    'call mcp__studio__create_storage {"name":"returns_kept"}',
    'call mcp__studio__create_storage {"name":"returns_lost"}',
    'say Done',
  ])
  await press('Start')
  await press("Don't Allow")
  const { events } = await turn
  const steps = events.flatMap((event) => (event.type === 'tool-finished' ? [[event.tool, event.ok]] : []))
  expect(steps).toEqual([['create_storage', true]])
  const storages = JSON.stringify(await cluster.asDemo('_system/storages/search', {}))
  expect([storages.includes('returns_kept'), storages.includes('returns_lost')]).toEqual([true, false])
})

it('names a blueprint that was made a moment ago', async () => {
  const made = await cluster.asDemo('blueprints', { title: 'Returns of today' })
  const plan = { summary: 'Go on', steps: [{ title: 'Go on' }], blueprints: [made._meta.guid] }
  const turn = say([`call mcp__studio__studio_propose_plan ${JSON.stringify(plan)}`])
  const box = page.parentFrame()!.locator('dialog')
  await box.getByText('Changes: Returns of today').waitFor()
  await box.getByRole('button', { name: 'Not Now' }).click()
  await turn
})

it('goes on with what was said after its engine has ended', async () => {
  const { conversation } = await say(['say First'])
  // Another effort needs another process.
  await page.evaluate(
    ([host, conversation]) => kelmDesktop!.assistantSetEngine(host!, conversation!, '', 'low', ''),
    [cluster.host, conversation],
  )
  await until(async () => (await history(conversation)).at(-1)!.type === 'conversation-ended')
  const { events } = await say(['say Second'], conversation)
  expect(textOf(events)).toBe('Second')
  const list = await page.evaluate((host) => kelmDesktop!.assistantList(host), cluster.host)
  expect(list.find(({ id }) => id === conversation)).toMatchObject({ title: 'say First', live: true, busy: false })
})

it('keeps messages that come while its engine starts, in their order', async () => {
  const { conversation } = await say(['say First'])
  await page.evaluate(
    ([host, id]) => kelmDesktop!.assistantSetEngine(host!, id!, '', 'high', ''),
    [cluster.host, conversation],
  )
  await until(async () => (await history(conversation)).at(-1)!.type === 'conversation-ended')
  const sent = await page.evaluate(
    ([host, id]) =>
      Promise.all(['say Second', 'say Third'].map((text) => kelmDesktop!.assistantSend(host!, id!, text, null, ''))),
    [cluster.host, conversation],
  )
  expect(sent).toMatchObject([{ ok: true }, { ok: true }])
  await until(async () => textOf(await history(conversation)).endsWith('Third'))
  expect(textOf(await history(conversation))).toBe('FirstSecondThird')
})

it('finishes a sign-out after the studio was killed, before somebody else is there', async () => {
  await say(['say First'])
  const kept = () => readdirSync(join(data, 'clusters', cluster.host, 'assistant-history'))
  await page.evaluate((host) => kelmDesktop!.vaultRemove(host, true), cluster.host)
  studio.process.kill('SIGKILL')
  await studio.gone
  expect(kept()).not.toEqual([])
  studio = await startStudio(data, { program: 'dev-host.js' })
  await studio.open(cluster, 'home', 'ines')
  expect(kept()).toEqual([])
})
