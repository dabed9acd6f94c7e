/*
 * Runs a studio against a test cluster and follows lead conversations that hand jobs to helpers,
 * from the operator's agreement to the publishing, stopping or discarding of drafts. Messages and
 * briefs are small scripts of `call`, `say` and `hang` lines that the engine carries out.
 * `handOut` starts the helpers, `heard` waits for stored events, and `labelsOf` compares live and
 * draft labels on the cluster. The cases share `cluster`, `studio` and `page`; the last one kills
 * the studio, and `open` then replaces the latter two.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { NewEvent, StoredEvent } from '../libs/assistant/events'
import { historyOf, stopTurn, untilReady } from './support/conversations'
import { cleanUp, newDataDir, ownAddress, startCluster, startStudio, until } from './support/studio'

// Several engines at once, each in a process of its own, with the operator's answers and files. A busy machine needs more
// than a minute for that.
vi.setConfig({ testTimeout: 240_000 })

/**
 * `handOut` takes these from the front, one for each script it is given: a single `'hang'` touches
 * only "Order intake".
 */
const BLUEPRINTS = ['Order intake', 'Customer portal', 'Shared functions']
/**
 * Kept apart from the studio process, so that a studio started again finds the conversations of
 * the one before.
 */
const data = newDataDir()
let cluster: Awaited<ReturnType<typeof startCluster>>
let studio: Awaited<ReturnType<typeof startStudio>>
let page: Frame

/**
 * Also called after the kill. Both variables are set anew because the old page belongs to a
 * process that is gone.
 */
async function open() {
  studio = await startStudio(data, { program: 'dev-host.js' })
  page = (await studio.open(cluster, 'home')) as Frame
  await untilReady(page, cluster.host)
}
beforeAll(async () => {
  cluster = await startCluster(ownAddress())
  await open()
})
afterAll(cleanUp)

/**
 * The question to the operator stands in the frame around the page, so the button is looked up in
 * the parent. The click waits until the button is there.
 */
const press = (button: string) =>
  page.parentFrame()!.locator('dialog').getByRole('button', { name: button, exact: true }).click()
const history = (conversation: string) => historyOf(page, cluster.host, conversation)
/**
 * Throws when the message is refused. Otherwise it gives the id of the conversation, by which
 * callers follow its events.
 */
async function send(text: string, attachments: string[] = []): Promise<string> {
  const sent = await page.evaluate(
    ([host, text, attachments]) => kelmDesktop!.assistantSend(host, '', text, { attachments }, ''),
    [cluster.host, text, attachments] as const,
  )
  if (!sent.ok) throw new Error(JSON.stringify(sent))
  return sent.conversation
}
/** The events of a type, once there are so many. */
const heard = <Type extends NewEvent['type']>(conversation: string, type: Type, count = 1) =>
  until(async () => {
    // All events of the type so far, in stored order, so there may be more than `count`. `null`
    // makes `until` look again.
    const found = (await history(conversation)).filter((event) => event.type === type) as StoredEvent<Type>[]
    return found.length >= count ? found : null
  })

interface Block {
  _meta: { guid: string }
  blueprint_guid: string
  label?: string
  unsaved?: { label?: string }
}
/**
 * Pairs of live label and draft label, in the order of `guids`. `['New 1', undefined]` means
 * published, with no draft label left. A block that no longer exists makes this throw.
 */
const labelsOf = async (guids: string[]) => {
  const blocks: Block[] = await cluster.asDemo('blueprintactions/search', { limit: -1 })
  return guids.map((guid) => {
    const { label, unsaved } = blocks.find(({ _meta }) => _meta.guid === guid)!
    return [label, unsaved?.label]
  })
}

/** Has each helper name a block of one blueprint anew, and then do what is said here. */
async function handOut(name: string, ...then: string[]) {
  const blueprints = await Promise.all(BLUEPRINTS.slice(0, then.length).map(cluster.guidOf))
  const blocks: Block[] = await cluster.asDemo('blueprintactions/search', { limit: -1 })
  const changed = blueprints.map((guid) => blocks.find((block) => block.blueprint_guid === guid)!._meta.guid)
  // Read before the helpers start, since their drafts change the second half of each pair.
  const before = await labelsOf(changed)
  const jobs = blueprints.map((blueprintGuid, at) => {
    // For the name "New" the blocks become "New 1", "New 2" and "New 3", so each label tells which
    // helper wrote it.
    const actions = [{ _meta: { guid: changed[at] }, label: `${name} ${at + 1}` }]
    const stage = `call mcp__studio__stage_flow ${JSON.stringify({ blueprintGuid, actions })}`
    // The draft is staged first. With `hang` after it, the helper stays at work with a draft in
    // place, ready to be stopped or killed.
    return { title: BLUEPRINTS[at], brief: `${stage}\n${then[at]}`, blueprints: [blueprintGuid] }
  })
  const lead = await send(`call mcp__studio__helpers_start ${JSON.stringify({ jobs })}\nsay They are at work.`)
  await press('Start')
  // The cases rely on the lanes having the order of the jobs: `helpers[2]` works on the third
  // blueprint.
  const [started] = await heard(lead, 'helpers-started')
  return { lead, helpers: started!.lanes.map(({ id }) => id), changed, before }
}

async function publish(lead: string, helpers: string[]) {
  const asked = [cluster.host, lead, helpers] as const
  // Not awaited yet: the call settles only after the operator's answer, so waiting here would keep
  // `press` from ever giving it.
  const publishing = page.evaluate((args) => kelmDesktop!.assistantPublishLanes(...args), asked)
  await press('Publish')
  return publishing
}

it('three helpers change three blueprints; two go live together, and the draft of a stopped one is discarded', async () => {
  const { lead, helpers, changed, before } = await handOut('New', 'say Done.', 'say Done.', 'hang')
  await heard(lead, 'lane-ended', 2)
  // Stopped any earlier, the third helper might not have left a draft.
  await heard(helpers[2]!, 'tool-finished')
  await stopTurn(page, cluster.host, helpers[2]!)
  const ends = await heard(lead, 'lane-ended', 3)
  // Ends are stored as the helpers finish, which may be in any order, so each is looked up by its
  // helper.
  const states = helpers.map((id) => ends.find(({ helper }) => helper === id)!.state)
  expect(states).toEqual(['changed', 'changed', 'stopped'])
  const [done] = await heard(lead, 'helpers-done')
  expect(done!.text).toBe(
    'Two of three helpers made their change. “Shared functions” was stopped. It left a draft. Nothing is live until you publish.',
  )
  // Nothing is live yet: the first of each pair is as before, and only the draft has the new name.
  expect(await labelsOf(changed)).toEqual(before.map(([label], at) => [label, `New ${at + 1}`]))

  expect(await publish(lead, helpers.slice(0, 2))).toEqual({ ok: true, published: 2, failed: 0 })
  expect(await labelsOf(changed)).toEqual([
    ['New 1', undefined],
    ['New 2', undefined],
    [before[2]![0], 'New 3'],
  ])

  // The card in the helper's own conversation says this.
  const blueprint = await cluster.guidOf(BLUEPRINTS[2]!)
  const said = [cluster.host, helpers[2]!, 'Discard the draft', { blueprint }, ''] as const
  await page.evaluate((args) => kelmDesktop!.assistantSend(...args), said)
  // The discard adds a fourth end to the lead's conversation, now without changes. The empty
  // objects accept the three earlier ends whatever they hold.
  expect(await heard(lead, 'lane-ended', 4)).toMatchObject([{}, {}, {}, { changed: [] }])
  expect((await labelsOf(changed))[2]).toEqual([before[2]![0], undefined])
})

it('a helper whose draft somebody else has published meanwhile is not said to have changed nothing', async () => {
  const { lead, helpers, changed } = await handOut('Gone', 'hang')
  await heard(helpers[0]!, 'tool-finished')
  const blueprint = await cluster.guidOf(BLUEPRINTS[0]!)
  const asked = [cluster.host, helpers[0]!, blueprint] as const
  const taker = () => page.evaluate((args) => kelmDesktop!.assistantDraftTaker(...args), asked)
  // Nobody else has taken the draft yet. After the publishing below, which goes past the studio,
  // the answer is `'others'`.
  expect(await taker()).toBeNull()
  await cluster.asDemo(`blueprintactions/unsaved/${blueprint}`, { guids: changed })
  expect(await taker()).toBe('others')
  await stopTurn(page, cluster.host, helpers[0]!)
  const [end] = await heard(lead, 'lane-ended')
  // `changed` is empty because no draft is left, and `draftGone` keeps that from being read as a
  // helper that did nothing.
  expect(end).toMatchObject({ state: 'stopped', changed: [], draftGone: true })
})

it('a helper whose blueprint a colleague removes before the start is not said to have changed it', async () => {
  // A blueprint of its own, so that its removal does not disturb the cases that use `BLUEPRINTS`.
  const { _meta } = await cluster.asDemo('blueprints', { title: 'Parcels' })
  const actions = [{ type: 'value_default', value: 'New' }]
  const brief = `call mcp__studio__stage_flow ${JSON.stringify({ blueprintGuid: _meta.guid, actions })}`
  const jobs = [{ title: 'Parcels', brief, blueprints: [_meta.guid] }]
  const lead = await send(`call mcp__studio__helpers_start ${JSON.stringify({ jobs })}`)
  // The removal has to fall between the question and the answer: the blueprint still exists when
  // the start is proposed.
  await heard(lead, 'approval-needed')
  await cluster.asDemo(`blueprints/${_meta.guid}`, {}, 'DELETE')
  await press('Start')
  const [end] = await heard(lead, 'lane-ended')
  expect(end).toMatchObject({ state: 'question', changed: [] })
  // No draft ever came about here, so none may be reported as gone.
  expect(end).not.toHaveProperty('draftGone')
})

it('takes files from the system’s dialog and from the page, and lays them before the engine', async () => {
  const path = (name: string) => join(data, name)
  writeFileSync(path('notes.md'), 'From the dialog')
  writeFileSync(path('all.zip'), 'PK')
  const session = await page.page().context().newCDPSession(page.page())
  await session.send('Page.enable')
  // The browser now reports the file chooser as an event instead of showing it, so the test can
  // answer it.
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true })
  const opened = new Promise<number>((resolve) =>
    session.once('Page.fileChooserOpened', ({ backendNodeId }) => resolve(backendNodeId!)),
  )
  // Left pending on purpose: it settles only once the chooser has its files, which the next steps
  // hand over.
  const picking = page.evaluate((host) => kelmDesktop!.assistantAttachPick(host), cluster.host)
  const files = [path('notes.md'), path('all.zip')]
  await session.send('DOM.setFileInputFiles', { files, backendNodeId: await opened })
  const { added, refused } = await picking
  expect([added, refused]).toMatchObject([[{ name: 'notes.md' }], [{ name: 'all.zip', reason: 'type' }]])

  // The bytes are plain text, so the kind `image` expected below can not come from the content.
  const dropped = await page.evaluate(
    (host) => kelmDesktop!.assistantAttachData(host, 'plan.png', new TextEncoder().encode('A plan')),
    cluster.host,
  )
  if (!dropped.ok) throw new Error(dropped.reason)
  const conversation = await send('call Read {"file_path":"attachments/notes.md"}', [added[0]!.id, dropped.ticket.id])
  const [said] = await heard(conversation, 'user-message')
  expect(said!.attachments).toEqual([
    { name: 'notes.md', kind: 'text' },
    { name: 'plan.png', kind: 'image' },
  ])
  const [read] = await heard(conversation, 'tool-finished')
  // The engine's `Read` is stored under the studio's own name for the step.
  expect(read).toMatchObject({ tool: 'source_read', ok: true })
})

it('a studio that was killed tells at its next start how its helpers ended, and still has their drafts', async () => {
  const { lead, helpers, changed } = await handOut('Newer', 'hang')
  await heard(helpers[0]!, 'tool-finished')
  // SIGKILL leaves the process no chance to store an ending, so the end heard below can only be
  // written by the next start.
  studio.process.kill('SIGKILL')
  // The old process must be gone before another one opens the same data directory.
  await studio.gone
  await open()
  const [end] = await heard(lead, 'lane-ended')
  expect(end).toMatchObject({ helper: helpers[0], state: 'stopped', changed: [{ updated: 1 }] })
  expect(await heard(lead, 'helpers-done')).toHaveLength(1)
  // From this step its conversation knows that there is a draft to publish or discard.
  expect(await heard(helpers[0]!, 'tool-finished')).toMatchObject([{ tool: 'stage_flow', ok: true }])
  // The draft outlived the studio that staged it, and the new one can still publish it for the
  // same helper.
  expect(await publish(lead, helpers)).toEqual({ ok: true, published: 1, failed: 0 })
  expect(await labelsOf(changed)).toEqual([['Newer 1', undefined]])
})
