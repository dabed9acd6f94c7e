import {
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { ownedArguments, unclassified } from '../../host/agents/tools/tool-classes'
import { createCluster } from '../dev-cluster/server'
import { ask, openWindow, play, tokenFor } from '../dev-cluster/test-client'
import { openAgent, type Agent } from './test-agent'

vi.setConfig({ testTimeout: 30_000 })
const cluster = createCluster({ address: '127.0.23.1', port: 0, quiet: true })

let agent: Agent
let robin: Person
let ines: Person
let invoice: string

const startAgent = async ({ user = 'demo', folder }: { user?: string; folder?: string } = {}) =>
  openAgent(cluster.url, await tokenFor(cluster.url, user), folder)

interface Block {
  _meta: { guid: string; update_hash: string }
  type: string
  value?: unknown
  unsaved?: { modified_user: string; [field: string]: unknown }
  [field: string]: unknown
}

/** Somebody who works on the cluster in a window. */
async function personAt(username: string) {
  const window = await openWindow(cluster.url, await tokenFor(cluster.url, username))
  const blocksOf = async (blueprint: string): Promise<Block[]> =>
    (
      await window.request('POST', 'blueprintactions/search', {
        body: { term: { blueprint_guid: blueprint }, limit: -1 },
      })
    ).result
  return {
    window,
    blocksOf,
    async change(blueprint: string, type: string, fields: object) {
      const { _meta, unsaved, ...saved } = (await blocksOf(blueprint)).find((block) => block.type === type)!
      const body = [{ ...(unsaved ?? saved), ...fields, modified_user: username, _meta }]
      expect(await window.request('PUT', 'blueprintactions/bulkunsaved', { body })).toMatchObject({ code: 200 })
      return _meta.guid
    },
  }
}
type Person = Awaited<ReturnType<typeof personAt>>

beforeAll(() => cluster.start())
afterAll(() => cluster.stop())
beforeEach(async () => {
  await play(cluster.url, 'reset')
  agent = await startAgent()
  robin = await personAt('demo')
  ines = await personAt('ines')
  invoice = (await agent.call('search_blueprints', { query: 'invoice mail' })).blueprints[0].guid
})

const edit = (how: (source: string) => string, more?: object) => agent.edit(invoice, how, more)
const newSubject = (source: string) => source.replace('"Your invoice"', '"Your invoice, a day later"')

it('takes a flow from the search to the publish while a colleague works on other blocks of it', async () => {
  const theirs = await ines.change(invoice, 'function_log', { label: 'sent by Ines' })
  const pushed = await edit((source) => `${newSubject(source)}\nnote = value_default(value: "late")\n`)
  expect(pushed).toMatchObject({ ok: true, staged: 2, errors: [] })
  expect(pushed.diff.create).toHaveLength(1)
  // The file fits the cluster again: it can be pushed a second time, and changes nothing then.
  expect(await agent.call('bp_push', { path: pushed.path })).toMatchObject({ ok: true, staged: 0 })

  const { staged } = await agent.call('staged_status')
  expect(staged.filter((one: { mine: boolean }) => one.mine)).toHaveLength(2)
  expect(staged.find((one: { guid: string }) => one.guid === theirs)).toMatchObject({
    mine: false,
    modified_user: 'ines',
  })
  // New blocks have a place on the canvas.
  const draft = (await robin.blocksOf(invoice)).filter(({ unsaved }) => unsaved?.modified_user === 'demo - AI')
  for (const { unsaved } of draft) expect(unsaved!.position).toEqual([expect.any(Number), expect.any(Number)])

  const { runs } = await agent.call('simulate_flow', { blueprintGuid: invoice })
  expect(runs[0].error).toBeNull()
  expect(JSON.stringify(runs[0].values)).toContain('Your invoice, a day later')

  const published = await agent.call('publish_staged', { blueprintGuid: invoice, confirm_prod: true })
  expect(published).toMatchObject({ ok: true, committed: true, draft_checked: true, failed: {} })
  expect(published.published).toHaveLength(2)

  const after = await ines.blocksOf(invoice)
  expect(after.filter(({ unsaved }) => unsaved)).toMatchObject([{ unsaved: { label: 'sent by Ines' } }])
  expect(after.map(({ value }) => value)).toEqual(expect.arrayContaining(['Your invoice, a day later', 'late']))
  const copy = JSON.parse(readFileSync(join(agent.folder, 'cache/flows', `${invoice}.json`), 'utf8'))
  expect(copy).toMatchObject({ guid: invoice, title: 'Invoice mail', category: expect.any(String) })
  expect(copy.actions).toEqual(after)
})

describe('changes nothing, and says why', () => {
  const publish = { blueprintGuid: () => invoice, confirm_prod: true }
  const cases: [string, string, object, object][] = [
    [
      'another cluster',
      'create_storage',
      { name: 'x', confirm_prod: true, expect_cluster: 'env:other' },
      { ok: false },
    ],
    ['the same cluster with its port', 'publish_staged', { ...publish, expect_cluster: 'env:127.0.23.1:8000' }, {}],
    ['a plan', 'create_blueprint', { title: 'New', confirm_prod: true }, { ok: true, dry_run: true }],
    ['a plan by a text', 'create_blueprint', { title: 'New', confirm: 'true', confirm_prod: true }, {}],
    [
      'no yes for production',
      'publish_staged',
      { blueprintGuid: () => invoice },
      { gate_blocked: true, committed: false },
    ],
    [
      'old hashes',
      'publish_staged',
      { ...publish, expected_update_hashes: () => ({ [invoice]: 'old' }) },
      { committed: false },
    ],
    ['an argument that nobody knows', 'publish_staged', { ...publish, force: true }, {}],
    ['a guid that is a path', 'publish_staged', { ...publish, blueprintGuid: `../${'a'.repeat(64)}` }, {}],
  ]
  it.each(cases)('%s', async (_, tool, args, answer) => {
    await edit(newSubject)
    await agent.call('staged_status')
    const before = (await ask(cluster.url, 'GET', '/dev/calls')).body.next
    const given = Object.entries(args).map(([key, value]) => [key, typeof value === 'function' ? value() : value])
    expect(await agent.call(tool, Object.fromEntries(given))).toMatchObject({ ok: false, ...answer })
    const { calls } = (await ask(cluster.url, 'GET', `/dev/calls?since=${before}`)).body
    const writes = calls.filter(
      ({ path, method }: { path: string; method: string }) => method !== 'GET' && !path.endsWith('search'),
    )
    // Hashes are compared by the cluster, in the request itself.
    expect(writes.length).toBe('expected_update_hashes' in args ? 1 : 0)
    const draft = (await robin.blocksOf(invoice)).filter(({ unsaved }) => unsaved)
    expect(draft).toMatchObject([{ unsaved: { modified_user: 'demo - AI' } }])
  })

  it('without the right to publish, or to change anything', async () => {
    agent = await startAgent({ user: 'ines' })
    expect(await edit(newSubject)).toMatchObject({ ok: true, staged: 1 })
    await agent.call('staged_status')
    const refused = await agent.call('publish_staged', { blueprintGuid: invoice, confirm_prod: true })
    expect(refused).toMatchObject({ ok: false, committed: false, error: expect.stringContaining('may not publish') })
    await agent.call('discard_staged')
    const block = (await robin.blocksOf(invoice)).find(({ type }) => type === 'value_default')!
    const yes = { blueprintGuid: invoice, confirm: true, confirm_prod: true }
    const actions = [{ value: 'At once', _meta: block._meta }]
    for (const [tool, args] of [
      ['apply_flow', { ...yes, actions, confirm_blind: true }],
      ['delete_actions', { ...yes, guids: [block._meta.guid] }],
    ] as const) {
      expect(await agent.call(tool, args)).toMatchObject({ error: expect.stringContaining('may not publish') })
      expect((await robin.blocksOf(invoice)).filter(({ unsaved }) => unsaved)).toEqual([])
    }
    agent = await startAgent({ user: 'mira' })
    expect(await edit(newSubject)).toMatchObject({ ok: false, error: expect.stringContaining('may not change') })
  })
})

/** Breaks off a staging, after or before it reaches the cluster. */
async function losing(arrives: boolean, stage: () => Promise<object>) {
  const { fetch } = globalThis
  const broken = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const isStaging = init?.method === 'PUT' || String(url).includes('stage=1')
    const answer = (arrives || !isStaging) && (await fetch(url, init))
    if (isStaging || !answer) throw new TypeError('cut off')
    return answer
  })
  expect(await stage()).toMatchObject({ error: expect.stringContaining('nobody knows') })
  broken.mockRestore()
}

describe('a draft', () => {
  it('is known again by the next process, until somebody else writes over it', async () => {
    await edit(newSubject)
    agent = await startAgent({ folder: agent.folder })
    expect((await agent.call('staged_status')).staged).toMatchObject([{ mine: true }])
    const other = await startAgent()
    expect((await other.call('staged_status', { blueprintGuid: invoice })).staged).toMatchObject([{ mine: false }])

    const { _meta, unsaved } = (await robin.blocksOf(invoice)).find((block) => block.unsaved)!
    const body = [{ ...unsaved, value: 'by hand', _meta }]
    await robin.window.request('PUT', 'blueprintactions/bulkunsaved', { body })
    expect(await agent.call('staged_status')).toMatchObject({
      staged: [{ mine: false, modified_user: 'demo - AI' }],
      taken: [_meta.guid],
    })
    expect(await agent.call('publish_staged', { blueprintGuid: invoice, confirm_prod: true })).toMatchObject({
      ok: false,
    })
    expect(await agent.call('discard_staged', { blueprintGuid: invoice })).toMatchObject({ discarded: [] })
    expect((await robin.blocksOf(invoice)).find((block) => block.unsaved)!.unsaved!.value).toBe('by hand')
  })

  it("is built on the operator's unsaved work only when asked to, and gives it back", async () => {
    const guid = await robin.change(invoice, 'value_default', { value: 'Half a sentence' })
    const longer = (source: string) => source.replace('Half a sentence', 'A whole sentence')
    expect(await edit(longer)).toMatchObject({ ok: false, left_alone: [{ guid, modified_user: 'demo' }] })
    expect(await edit(longer, { replace_draft: true })).toMatchObject({ ok: true, staged: 1 })
    agent = await startAgent({ folder: agent.folder })
    expect(await agent.call('discard_staged')).toMatchObject({ discarded: [guid] })
    const { unsaved } = (await robin.blocksOf(invoice)).find((block) => block._meta.guid === guid)!
    expect(unsaved).toMatchObject({ value: 'Half a sentence', modified_user: 'demo' })
  })

  describe("gives the operator's unsaved work back", () => {
    const stageOver = async (one: Pick<Agent, 'call'>, value: string) => {
      const block = (await robin.blocksOf(invoice)).find(({ type }) => type === 'value_default')!
      const actions = [{ value, _meta: block._meta }]
      return one.call('stage_flow', { blueprintGuid: invoice, actions, replace_existing_wip: true })
    }
    const unsaved = async () => (await robin.blocksOf(invoice)).find(({ type }) => type === 'value_default')!.unsaved
    beforeEach(() => robin.change(invoice, 'value_default', { value: 'By hand' }))

    it('but not to a colleague who is signed in on this device by now', async () => {
      await stageOver(agent, 'An idea')
      const { _meta } = (await robin.blocksOf(invoice)).find((block) => block.unsaved)!
      const body = { guids: [_meta.guid], commit_message: '', revisions: [] }
      await robin.window.request('POST', `blueprintactions/unsaved/${invoice}`, { body })
      await stageOver(await startAgent({ user: 'ines' }), 'Hers')
      agent = await startAgent({ user: 'ines', folder: agent.folder })
      expect(await agent.call('discard_staged', { blueprintGuid: invoice, all: true })).toMatchObject({ ok: true })
      expect(await unsaved()).toBeUndefined()
    })

    it('when another conversation ends it', async () => {
      const [first, second] = [agent.conversation('first-one'), agent.conversation('second-one')]
      await stageOver(first, 'First')
      await stageOver(second, 'Second')
      await second.call('discard_staged')
      expect(await unsaved()).toMatchObject({ value: 'First', modified_user: 'demo - AI' })
      // The next process knows of it, too.
      agent = await startAgent({ folder: agent.folder })
      await agent.conversation('third-one').call('discard_staged', { blueprintGuid: invoice, all: true })
      expect(await unsaved()).toMatchObject({ value: 'By hand', modified_user: 'demo' })
    })

    it('when the answer to its staging was lost, and it was staged again', async () => {
      await losing(true, () => stageOver(agent, 'Lost'))
      expect(await unsaved()).toMatchObject({ value: 'Lost' })
      await stageOver(agent, 'Again')
      await agent.call('discard_staged')
      expect(await unsaved()).toMatchObject({ value: 'By hand', modified_user: 'demo' })
    })

    it('and returns to no copy of the blueprint that would drop it', async () => {
      const order = { blueprintGuid: invoice, confirm_prod: true }
      const { snapshot } = await agent.call('blueprint_snapshot', { ...order, action: 'create' })
      await stageOver(agent, 'Agent')
      const back = { ...order, action: 'restore', snapshot: snapshot.guid }
      expect(await agent.call('blueprint_snapshot', back)).toMatchObject({ ok: false, left_alone: [{}] })
      await agent.call('discard_staged')
      expect(await unsaved()).toMatchObject({ value: 'By hand' })
    })

    it('but not once they have published something newer', async () => {
      await stageOver(agent, 'Agent')
      const guid = await robin.change(invoice, 'value_default', { value: 'Newer' })
      const body = { guids: [guid], commit_message: '', revisions: [] }
      await robin.window.request('POST', `blueprintactions/unsaved/${invoice}`, { body })
      await agent.call('arrange_canvas', { blueprintGuid: invoice, mode: 'arrange' })
      expect((await agent.call('discard_staged')).discarded).toContain(guid)
      expect(await unsaved()).toBeUndefined()
    })
  })

  it("of the Assistant, which awaits the operator's yes, is neither published nor built on by an outside agent", async () => {
    const { _meta } = (await robin.blocksOf(invoice)).find(({ type }) => type === 'value_default')!
    const stage = (one: Pick<Agent, 'call'>, value: string) =>
      one.call('stage_flow', { blueprintGuid: invoice, actions: [{ value, _meta }], replace_existing_wip: true })
    expect(await stage(agent.conversation('first-one'), 'Shown')).toMatchObject({ ok: true })

    const order = { blueprintGuid: invoice, confirm_prod: true, confirm_blind: true }
    const refused = { ok: false, left_alone: expect.anything() }
    expect(await agent.call('publish_staged', { ...order, guids: [_meta.guid] })).toMatchObject(refused)
    expect(await stage(agent, 'Another')).toMatchObject(refused)
    const actions = [{ value: 'Another', _meta }]
    const applied = { ...order, actions, confirm: true, replace_existing_wip: true }
    expect(await agent.call('apply_flow', applied)).toMatchObject(refused)
    const [block] = (await robin.blocksOf(invoice)).filter(({ unsaved }) => unsaved)
    expect(block!.unsaved).toMatchObject({ value: 'Shown' })
  })

  it.each(['stage_flow', 'bp_push'])(
    'that an outside agent got no answer for is its own only while it holds what %s sent',
    async (tool) => {
      const { _meta } = (await robin.blocksOf(invoice)).find(({ type }) => type === 'value_default')!
      const stage = (one: Pick<Agent, 'call'>, value: string) =>
        one.call('stage_flow', { blueprintGuid: invoice, actions: [{ value, _meta: { guid: _meta.guid } }] })
      const write = () => (tool === 'bp_push' ? edit(newSubject) : stage(agent, 'Lost'))
      const publish = { blueprintGuid: invoice, guids: [_meta.guid], confirm_prod: true, confirm_blind: true }

      await losing(false, write)
      const helper = agent.conversation('first-one')
      expect(await stage(helper, 'Shown')).toMatchObject({ ok: true })
      expect(await agent.call('publish_staged', publish)).toMatchObject({ ok: false, left_alone: [_meta.guid] })
      await helper.call('discard_staged')

      await losing(true, write)
      expect((await agent.call('staged_status', { blueprintGuid: invoice })).staged).toMatchObject([{ mine: true }])
      expect(await agent.call('publish_staged', publish)).toMatchObject({ committed: true })
    },
  )

  it('of somebody else is left alone, whichever tool is asked', async () => {
    const guid = await ines.change(invoice, 'value_default', { value: 'Hers' })
    const before = (await ines.blocksOf(invoice)).find(({ _meta }) => _meta.guid === guid)
    expect(await edit((source) => source.replace('Hers', 'Mine'), { replace_draft: true })).toMatchObject({ ok: false })
    const { actions } = await agent.call('build_edit', {
      blueprintGuid: invoice,
      edits: [{ set: { value: 'Mine' }, block: guid }],
    })
    expect(await agent.call('stage_flow', { blueprintGuid: invoice, actions })).toMatchObject({
      ok: false,
      left_alone: [{ guid }],
    })
    expect(await agent.call('arrange_canvas', { blueprintGuid: invoice, mode: 'arrange' })).toMatchObject({
      left_alone: [guid],
    })
    expect(await agent.call('discard_staged', { blueprintGuid: invoice, guids: [guid] })).toMatchObject({ ok: false })
    await agent.call('discard_staged', { blueprintGuid: invoice, all: true })
    expect((await ines.blocksOf(invoice)).find(({ _meta }) => _meta.guid === guid)).toEqual(before)
  })

  it('tells nobody what opens an account elsewhere, and leaves it with the block', async () => {
    const fields = { oauth_access_token: 'SECRET', label: 'Long '.repeat(500) }
    const guid = await robin.change(invoice, 'value_default', fields)
    const body = { guids: [guid], commit_message: '', revisions: [] }
    await robin.window.request('POST', `blueprintactions/unsaved/${invoice}`, { body })
    const edits = [{ set: { value: 'New' }, block: guid }]
    const edited = await agent.call('build_edit', { blueprintGuid: invoice, edits })
    await agent.call('stage_flow', { blueprintGuid: invoice, actions: edited.actions })
    const read = await Promise.all([
      agent.call('get_flow', { guid: invoice }),
      agent.call('get_blueprint_actions', { guid: invoice }),
      agent.call('find_examples', { type: 'value_default' }),
    ])
    expect(read[2].examples[0].set).toContain('Long')
    expect(JSON.stringify([edited, read])).not.toContain('SECRET')
    const pushed = await edit((source) => {
      expect(source).not.toContain('SECRET')
      return source.replace('"New"', '"Newer"')
    })
    expect(pushed).toMatchObject({ staged: 1 })
    const { unsaved } = (await robin.blocksOf(invoice)).find(({ _meta }) => _meta.guid === guid)!
    expect(unsaved).toMatchObject({ value: 'Newer', oauth_access_token: 'SECRET' })
  })

  it('of small edits has its blocks wired on both sides, or is not there at all', async () => {
    const { blocks } = await agent.call('get_flow', { guid: invoice })
    const log = blocks.find(({ type }: Block) => type === 'function_log')
    const edits = [
      { add: 'wait', type: 'function_wait' },
      { wire: '86400 -> wait.seconds' },
      { wire: `${log.name}.flow -> wait.flow` },
    ]
    const { actions } = await agent.call('build_edit', { blueprintGuid: invoice, edits })
    expect(await agent.call('validate_flow', { actions })).toMatchObject({ errors: [] })
    const { staged } = await agent.call('stage_flow', { blueprintGuid: invoice, actions })
    expect(staged).toHaveLength(2)
    const wires = (await agent.call('flow_wiring', { guid: invoice, actionGuid: log.guid })).wires
    expect(wires).toContainEqual({ from: log.guid, out_id: 'flow', to: expect.any(String), in_id: 'flow' })

    const count = (await robin.blocksOf(invoice)).length
    const broken = [
      ...actions,
      { type: 'value_default', _meta: { guid: 'lost' }, in_pins: [{ action_guid: 'nobody', in_id: 'a', out_id: 'b' }] },
    ]
    expect(await agent.call('stage_flow', { blueprintGuid: invoice, actions: broken })).toMatchObject({ ok: false })
    expect(await robin.blocksOf(invoice)).toHaveLength(count)
  })
})

it('wires and constants that reach no pin are named, and components without markup', async () => {
  const { blocks } = await agent.call('get_flow', { guid: invoice })
  const fields = blocks.find(({ type }: Block) => type === 'object_field_getter_multiple')
  const edits = [
    { add: 'wait', type: 'function_wait' },
    { wire: '86400 -> wait.second' },
    { wire: `${fields.name}.email -> wait.seconds` },
    { wire: `${fields.name}.vat -> wait.seconds` },
    { add: 'button', type: 'component_button' },
  ]
  const { actions, warnings } = await agent.call('build_edit', { blueprintGuid: invoice, edits })
  expect(warnings).toEqual([expect.stringContaining('out-pin vat')])
  expect((await agent.call('stage_flow', { blueprintGuid: invoice, actions })).warnings).toEqual([
    expect.stringMatching(/^function_wait_.*unknown pin \(there are flow, seconds\)/),
    expect.stringMatching(/^component_button_.*no markup/),
  ])
})

describe('source files', () => {
  it('stay in their folder whatever the blueprint is called, and replace a link there', async () => {
    const outside = join(agent.folder, 'outside.txt')
    writeFileSync(outside, 'precious')
    const { path: first } = await agent.pull(invoice)
    for (const place of [first, `${first}.lock`]) {
      unlinkSync(place)
      symlinkSync(outside, place)
    }
    expect(await agent.call('bp_push', { path: first })).toMatchObject({ ok: false })
    await agent.pull(invoice)
    expect([readFileSync(outside, 'utf8'), lstatSync(first).isSymbolicLink()]).toEqual(['precious', false])

    const title = '../../../../tmp/../CON: "x"\u0000.exe'
    const made = await agent.call('create_blueprint', { title, confirm: true, confirm_prod: true })
    const { path } = await agent.pull(made.guid)
    expect(path.slice(0, -'12345678.blueprint'.length)).toBe(join(agent.folder, 'work', 'tmp-CON-x-exe-'))
    expect(readdirSync(agent.folder).toSorted()).toEqual(['outside.txt', 'work'])
  })

  it('lead to no other part of the cluster', async () => {
    const { path } = await agent.pull(invoice)
    const lock = JSON.parse(readFileSync(`${path}.lock`, 'utf8'))
    writeFileSync(`${path}.lock`, JSON.stringify({ ...lock, blueprint: `../_system/storages/${invoice}` }))
    const { next } = (await ask(cluster.url, 'GET', '/dev/calls')).body
    expect(await agent.call('bp_push', { path })).toMatchObject({
      ok: false,
      error: expect.stringContaining('lock file'),
    })
    expect((await ask(cluster.url, 'GET', '/dev/calls')).body.next).toBe(next)
  })

  it('still fit after their own publish, and not when somebody has changed the block since', async () => {
    const { path } = await edit(newSubject)
    const rewrite = (text: string) => {
      writeFileSync(path, readFileSync(path, 'utf8').replace(/"Your invoice[^"]*"/, `"Your invoice, ${text}"`))
      return agent.call('bp_push', { path })
    }
    const publish = async () => {
      await agent.call('staged_status')
      await agent.call('publish_staged', { blueprintGuid: invoice, confirm_prod: true })
    }
    await publish()
    expect(await rewrite('a week later')).toMatchObject({ ok: true, staged: 1 })

    await publish()
    const guids = [await robin.change(invoice, 'value_default', { value: 'By hand' })]
    await robin.window.request('POST', `blueprintactions/unsaved/${invoice}`, { body: { guids } })
    expect(await rewrite('a month later')).toMatchObject({ ok: false, changed: guids })
  })

  it('with errors stage nothing and name the places', async () => {
    const before = await robin.blocksOf(invoice)
    const { errors, staged } = await edit((source) => `${newSubject(source)}x = value_defalt()\n`)
    expect([staged, errors]).toEqual([0, [{ line: expect.any(Number), col: 1, msg: expect.stringContaining('type') }]])
    expect(await robin.blocksOf(invoice)).toEqual(before)
  })

  it('may hold one part of a large blueprint; the rest stays when they are pushed', async () => {
    const { blueprints } = await agent.call('search_blueprints', { query: 'order intake' })
    const blueprint = blueprints[0].guid
    const before = await robin.blocksOf(blueprint)
    const starter = before.find(({ type }) => type === 'on_startup_register_uri_post')!._meta.guid
    const { path, nodes } = await agent.pull(blueprint, { starter })
    expect(nodes).toBeGreaterThan(1)
    expect(nodes).toBeLessThan(before.length)
    expect(await agent.call('bp_push', { path })).toMatchObject({ ok: true, staged: 0 })
    writeFileSync(path, `${readFileSync(path, 'utf8')}\nnote = value_default(value: "late")\n`)
    expect(await agent.call('bp_push', { path })).toMatchObject({ ok: true, staged: 1, diff: { remove: [] } })
  })

  it('say shared texts by their names', async () => {
    const macros = join(agent.folder, 'shared.blueprint')
    writeFileSync(macros, '// Texts\n$subject = "Your invoice"\n$late = "A day later"\n')
    const { path } = await agent.pull(invoice, { macros })
    const source = readFileSync(path, 'utf8')
    expect(source).toContain('value: $subject')
    writeFileSync(path, source.replace('$subject', '$late'))
    expect(await agent.call('bp_push', { path, macros })).toMatchObject({ ok: true, staged: 1 })
    expect((await robin.blocksOf(invoice)).map(({ unsaved }) => unsaved?.value)).toContain('A day later')
  })
})

it('finds flows by what they do, and reads again only what has changed', async () => {
  for (const query of ['invoice', 'order intake', 'stock sync']) {
    const { guid } = (await agent.call('search_blueprints', { query })).blueprints[0]
    await agent.call('arrange_canvas', { blueprintGuid: guid })
  }
  const found = async (query: string) => (await agent.call('search_flows', { query })).flows
  expect((await found('invoces by mail'))[0]).toMatchObject({
    title: 'Invoice mail',
    why: expect.stringContaining('title'),
  })
  const path = join(agent.folder, 'cache/flows', `${invoice}.json`)
  writeFileSync(`${path}.new`, readFileSync(path, 'utf8').replace('"Invoice mail"', '"Reminders"'))
  renameSync(`${path}.new`, path)
  expect((await found('reminders'))[0]).toMatchObject({ guid: invoice })
  agent = await startAgent({ folder: agent.folder })
  expect((await found('reminders'))[0]).toMatchObject({ guid: invoice })
})

describe('a cluster that', () => {
  it('gives no answer is no reason to claim anything', async () => {
    await edit(newSubject)
    await agent.call('staged_status')
    await play(cluster.url, 'fail', { method: 'POST', path: 'blueprintactions/unsaved', raw: '<html>', status: 502 })
    const unsure = await agent.call('publish_staged', { blueprintGuid: invoice, confirm_prod: true })
    expect(unsure).toEqual({ ok: false, error: expect.stringContaining('nobody knows') })
    await play(cluster.url, 'down', { ms: 60_000 })
    expect(await agent.call('get_flow', { guid: invoice })).toMatchObject({
      title: 'Invoice mail',
      note: expect.stringContaining('copy'),
    })
    expect(await agent.call('staged_status')).toMatchObject({ ok: false })
  })

  it.each([
    ['POST', 'blueprintactions/unsaved', 'publish_staged', () => ({ blueprintGuid: invoice, confirm_prod: true })],
    ['DELETE', 'blueprintactions/unsaved', 'discard_staged', () => ({ blueprintGuid: invoice })],
    ['POST', '_system/storages', 'create_storage', () => ({ name: 'new', confirm_prod: true })],
    ['PUT', 'blueprintactions/bulkunsaved', 'stage_flow', () => ({ blueprintGuid: invoice, actions: [] })],
  ])('answers %s %s with an empty record has not done it', async (method, path, tool, args) => {
    await edit(newSubject)
    await agent.call('staged_status')
    await play(cluster.url, 'fail', { method, path, raw: '{}', status: 200 })
    expect(await agent.call(tool, args())).toEqual({ ok: false, error: expect.stringContaining('nobody knows') })
    expect((await agent.call('staged_status')).staged).toMatchObject([{ mine: true }])
  })

  it('fails at a publish with an error of its own is not told as silent', async () => {
    await edit(newSubject)
    await agent.call('staged_status')
    await play(cluster.url, 'fail', { method: 'POST', path: 'blueprintactions/unsaved', code: 'INTERNAL_ERROR' })
    const { error } = await agent.call('publish_staged', { blueprintGuid: invoice, confirm_prod: true })
    expect(error).toMatch(/^The cluster had an error of its own\. So nobody knows/)
  })

  it('is slow can be left while reading', async () => {
    await play(cluster.url, 'fail', { method: 'GET', path: 'blueprints/', delay: 20_000 })
    const stop = new AbortController()
    const reading = agent.call('get_blueprint', { guid: invoice }, stop.signal)
    stop.abort()
    expect(await reading).toMatchObject({ ok: false, error: expect.stringContaining('stopped') })
  })
})

it('has a class for every tool, and takes every argument that the studio sets itself', () => {
  const { tools } = agent
  expect(unclassified(tools.map(({ name }) => name))).toEqual([])
  for (const { name, inputSchema } of tools) {
    expect(Object.keys(inputSchema.properties), name).toEqual(expect.arrayContaining(Object.keys(ownedArguments(name))))
  }
})

it('advises a conversation to nothing that the studio takes out of its calls', async () => {
  const guid = await robin.change(invoice, 'value_default', { value: 'By hand' })
  const actions = [{ value: 'Mine', _meta: { guid } }]
  const one = agent.conversation('first-one')
  const calls = [
    ['stage_flow', { blueprintGuid: invoice, actions }],
    ['discard_staged', { blueprintGuid: invoice }],
    ['publish_staged', { blueprintGuid: invoice }],
    ['create_storage', { name: 'orders' }],
  ] as const
  await agent.call('stage_flow', { blueprintGuid: invoice, actions, replace_existing_wip: true })
  for (const [tool, args] of calls) {
    const { error, note } = await one.call(tool, args)
    const taken = Object.entries(ownedArguments(tool)).flatMap(([name, rule]) =>
      /strip|approved/.test(rule) ? [name] : [],
    )
    expect(taken.filter((name) => `${error} ${note}`.includes(`\`${name}\``))).toEqual([])
  }
})

it('batches reads alone', async () => {
  const calls = ['get_blueprint', 'bp_pull', 'simulate_flow', 'create_storage', 'read_batch', 'toString'].map(
    (tool) => ({
      tool,
      args: { guid: invoice },
    }),
  )
  const { results } = await agent.call('read_batch', { calls })
  expect(results.map(({ ok }: { ok: boolean }) => ok)).toEqual([true, false, false, false, false, false])
  expect(existsSync(join(agent.folder, 'work'))).toBe(false)
})
