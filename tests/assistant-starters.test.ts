/*
 * Drives the assistant's panel in the whole studio, once for each set of engines in `STUDIOS`. The
 * tests of a set share one panel and one cluster, so what a test leaves running or stored is there
 * for the next. They press starters or send small scripts, whose lines such as `say`, `hang`,
 * `fail` and `call` tell the engine what to do. The outcome is read from the words in the panel
 * and from the events of the turn, and for a starter it is compared with its script in `ANSWERS`.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { EngineId } from '../host/assistant/engines/contract'
import { ANSWERS } from '../packages/scripted-engines/answers'
import { ENGINE_NAMES, openPanel, STUDIOS } from './support/assistant-panel'
import { cleanUp, until } from './support/studio'

// The Assistant's panel in the whole studio, from a press on one of its starters to the end of the engine's work.
const STARTERS = [
  { starter: 'Explain this flow', isOnFlow: true },
  { starter: 'Change this flow', isOnFlow: true, asks: 'Start' },
  { starter: 'Find out why a request failed', isOnFlow: true },
  { starter: 'Show me what is on this cluster', isOnFlow: false },
  { starter: 'Tell me what changed recently', isOnFlow: false },
]

// Two engines, a browser and a cluster take their time on a busy machine.
describe.each(STUDIOS)('with $name', { timeout: 180_000 }, ({ programs }) => {
  // Filled by `beforeAll`, after the tests have been collected. Tests therefore take it apart
  // inside their bodies, while their titles and cases are made from `programs` alone.
  let panel: Awaited<ReturnType<typeof openPanel>>
  beforeAll(async () => {
    panel = await openPanel(programs)
  })
  afterAll(cleanUp)

  /** The model's last words are there, and each of its calls did what it should. */
  async function expectAnswer(sentence: string): Promise<void> {
    // The sentence has to be a key of `ANSWERS`, and its script has to end with a `say` step,
    // whose words are what the panel shows last: "say Done" is awaited as "Done".
    const script = ANSWERS.get(sentence)!
    await panel.shows(script.at(-1)!.slice('say '.length))
    const events = await panel.turn()
    const done = events.flatMap((event) => (event.type === 'tool-finished' ? [[event.tool, event.ok]] : []))
    // Plans and their steps are told otherwise.
    const tools = script.flatMap((step) => /^call mcp__studio__(?!studio_)(\w+)/.exec(step)?.[1] ?? [])
    // Order and number count as well: a tool that the script calls twice has to finish twice, and
    // a failed call shows up as false.
    expect(done).toEqual(tools.map((tool) => [tool, true]))
    expect(events.find(({ type }) => type === 'turn-done')).toMatchObject({ ok: true })
  }

  /** The stand-ins share the work, the makers' own programs do all of it each. */
  const does = (id: EngineId, isFirst: boolean): boolean => programs[0]!.isReal || (id === 'claude') === isFirst

  it.each(
    programs.flatMap(({ id }) => STARTERS.flatMap((one) => (does(id, one.isOnFlow) ? { id, asks: '', ...one } : []))),
  )('$starter: runs to its end on $id', async ({ id, starter, isOnFlow, asks }) => {
    const { cluster, goTo, hands, startOn } = panel
    // As the list of blueprints links to it.
    const [{ short_id }] = await cluster.asDemo('blueprints/search', { term: { title: 'Order intake' } })
    await goTo(isOnFlow ? `blueprints/view/${short_id}` : 'home')
    await startOn(id)
    await hands.mouse.press(starter)
    if (asks) await hands.mouse.answer(asks)
    await expectAnswer(starter)
  })

  it.each(
    programs.flatMap(({ id }) =>
      (['mouse', 'keyboard'] as const).flatMap((hand) => (does(id, hand === 'mouse') ? { id, hand } : [])),
    ),
  )('a new flow is built and published by $hand on $id', async ({ id, hand }) => {
    const { cluster, goTo, hands, hasKeyboard, previewed, startOn } = panel
    const { press, answer } = hands[hand]
    await goTo('home')
    await startOn(id)
    await press('Build a new flow')
    await answer('Start')
    await expect.poll(hasKeyboard).toBe(true)
    await expectAnswer('Build a new flow')
    expect(await previewed()).toBe(2)

    const guid = await cluster.guidOf('Returns')
    // Counts the blocks of the new flow that are live. A block of the draft carries `unsaved` and
    // is left out, so the count goes from 0 to 2 when the flow is published.
    async function liveBlocks(): Promise<number> {
      const all: { blueprint_guid: string; unsaved?: object }[] = await cluster.asDemo('blueprintactions/search', {
        limit: -1,
      })
      return all.filter((block) => block.blueprint_guid === guid && !block.unsaved).length
    }
    expect(await liveBlocks()).toBe(0)
    // The first press is on the button of the draft, the second answers the question that follows
    // it.
    await press('Publish')
    await answer('Publish')
    await expect.poll(hasKeyboard).toBe(true)
    await expectAnswer('Publish it')
    expect(await liveBlocks()).toBe(2)
    // The next one has the same title.
    await cluster.asDemo(`blueprints/${guid}`, {}, 'DELETE')
  })

  it('a draft is discarded from its card, also when its plan has ended with its engine', async () => {
    const { cluster, goTo, hands, startOn, switchTo } = panel
    const [{ short_id }] = await cluster.asDemo('blueprints/search', { term: { title: 'Order intake' } })
    await goTo(`blueprints/view/${short_id}`)
    await startOn('claude')
    await hands.mouse.press('Change this flow')
    await hands.mouse.answer('Start')
    await expectAnswer('Change this flow')
    // The plan was started on claude. After the switch another engine has to discard a draft that
    // it didn't make, and it asks for a "Start" of its own.
    await switchTo('codex')
    await hands.mouse.press('Discard')
    await hands.mouse.answer('Start')
    await expectAnswer('Discard the draft')
  })

  it.each(programs)('says why $id went no further, and goes on', async ({ id }) => {
    const { press, say, shows, startOn } = panel
    await startOn(id)
    // The words show that the turn is under way, and `hang` keeps it from ending, so Escape has
    // something to stop.
    await say('say I begin\nhang')
    await shows('I begin')
    await press('Escape')
    await shows('Stopped')
    // The panel answers the status with its own sentence: 401 leads to the request to sign in, 429
    // to the one about the limit. The last message shows that neither failure ends the
    // conversation.
    await say('fail 401 Who are you?')
    await shows(`You're signed out of ${ENGINE_NAMES[id]}. Sign in to continue.`)
    await say('fail 429 This is your usage limit.')
    await shows(`Your ${ENGINE_NAMES[id]} plan has reached its limit for now.`)
    await say('say And on')
    await shows('And on')
  })

  it.each(programs)('$id takes what is said right after a Stop, and is stopped after a reload, too', async ({ id }) => {
    const { count, loadAgain, press, say, shows, soFar, startOn } = panel
    await startOn(id)
    await say('say I begin\nhang')
    await shows('I begin')
    await press('Escape')
    // Sent without waiting for "Stopped", unlike in the test before, so the message may meet a
    // stop that isn't finished.
    await say('say First')
    await say('say Second\nhang')
    await shows('Second')
    expect(await count('Not sent')).toBe(0)
    // The second turn is still hanging when the page goes. The new page has to find it running, or
    // Escape would have nothing to stop.
    await loadAgain()
    await shows('Second')
    await press('Escape')
    await until(async () => (await soFar()).some((event) => event.type === 'turn-done' && event.stopped))
  })

  // Only Codex runs code of the model's.
  it('does nothing more of what was stopped, whatever comes next', async () => {
    const { press, say, shows, soFar, startOn } = panel
    await startOn('codex')
    await say('say Ready')
    await shows('Ready')
    // Counts the finished tools of the turn at hand. It has to start again with the next message,
    // as the 0 at the end shows.
    const looks = async () => (await soFar()).filter(({ type }) => type === 'tool-finished').length
    const look = 'await tools.mcp__studio__list_blueprints({}); await new Promise((next) => setTimeout(next, 100))'
    await say(`call exec yield_control(); for (;;) { ${look} }\nhang`)
    // Waits for the first finished call. Stopping earlier could pass without the loop ever having
    // run.
    await until(looks)
    await press('Escape')
    await shows('Stopped')
    await say('say And now?\nhang')
    await shows('And now?')
    // The loop pauses 100 ms between calls, so a loop that had outlived the stop would have time
    // for several within this second.
    await wait(1000)
    expect(await looks()).toBe(0)
    // Ends the hanging turn, so that the next test on this panel doesn't begin in the middle of
    // it.
    await press('Escape')
  })

  it.each(programs)('$id shows the cluster’s figures in a chart, and none of its own', async ({ id }) => {
    const { say, shows, startOn, turn } = panel
    const call = (tool: string, args: object) => `call mcp__studio__${tool} ${JSON.stringify(args)}`
    const from = { result: '$result_id', path: 'aggs.by.buckets' }
    const chart = { form: 'bars', title: 'Orders', from, x: { field: 'key' }, y: { field: 'doc_count' } }
    await startOn(id)
    // One query and three charts. The first chart takes its figures from the result; the others
    // bring a number of the model's own, once in the title and once in an axis label, there in
    // full-width digits.
    await say(
      [
        call('storage_query', { storage: 'orders', aggs: { by: { terms: { field: 'status' } } } }),
        call('studio_present', chart),
        call('studio_present', { ...chart, title: '987654 orders' }),
        call('studio_present', { ...chart, x: { field: 'key', label: '９８７６５４' } }),
        'say Counted',
      ].join('\n'),
    )
    await shows('Counted')
    const events = await turn()
    const drawn = events.flatMap((event) => (event.type === 'tool-finished' ? event.ok : []))
    expect(drawn).toEqual([true, true, false, false])
    // Arrays have to match in length too, so the two refused charts must not have left an event.
    expect(events.filter(({ type }) => type === 'chart')).toMatchObject([{ form: 'bars', title: 'Orders' }])
  })

  it('changes its engine between two messages, and keeps its secrets', async () => {
    const { data, home, say, shows, startOn, studio, switchTo } = panel
    await startOn('claude')
    await say('say One')
    await shows('One')
    await switchTo('codex')
    await say('say Two')
    await shows('Two')
    await shows('One')

    // Reads from Linux's /proc, where processes come and go while the list is worked through. An
    // empty text matches nothing, so such a process simply drops out.
    const read = (pid: string, name: string): string => {
      try {
        return readFileSync(`/proc/${pid}/${name}`, 'utf8')
      } catch {
        // It has ended meanwhile, or is somebody else's.
        return ''
      }
    }
    const pids = readdirSync('/proc').filter((name) => /^\d+$/.test(name))
    // The entries of `environ` end with a NUL. Including it keeps a home of /tmp/a from matching a
    // process whose home is /tmp/ab.
    const ofEngines = pids.map((pid) => read(pid, 'environ')).filter((text) => text.includes(`HOME=${home}\0`))
    const tokens = ofEngines.flatMap((text) => /KELM_CHAT_TOKEN=([^\0]+)/.exec(text)?.[1] ?? [])
    // Guards the last check: if no token were found, there would be none to look for, and it would
    // pass without having tested them.
    expect(tokens).not.toEqual([])

    // Events are stored among the files.
    const told = [studio.output(), ...pids.map((pid) => read(pid, 'cmdline'))]
    // Files are read as latin1, which turns each byte into one character. Binary files can thus be
    // searched for plain ASCII secrets as well.
    for (const folder of [data, home]) {
      for (const file of readdirSync(folder, { recursive: true, withFileTypes: true }))
        if (file.isFile()) told.push(readFileSync(join(file.parentPath, file.name), 'latin1'))
    }
    // The engine's environment is where the tokens are expected, so it isn't among the places
    // searched. The studio's output, the command lines and the stored files are.
    const secrets = [...tokens, 'op@example.com']
    expect(secrets.filter((secret) => told.some((text) => text.includes(secret)))).toEqual([])
  })
})
