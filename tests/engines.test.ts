import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { Environment } from '../host/assistant/engines/contract'
import { startModel } from '../packages/scripted-engines/model'
import { locate, PROGRAMS, startConversation, startRoute, textOf, TOKEN } from './support/engines'
import type { Program } from './support/engines'
import { cleanUp, endLater, until } from './support/studio'

// The operator's coding agents, each a process that the studio starts, holds to its folder and believes only so far.
let route: Awaited<ReturnType<typeof startRoute>>
let model: Awaited<ReturnType<typeof startModel>>
const offered = new Set<string>()

beforeAll(async () => {
  route = await startRoute()
  model = await startModel((tools) => tools.forEach((tool) => offered.add(tool)))
  endLater(model.close)
})
afterAll(cleanUp)

/** The variables that keep a real program away from its maker, whom it would tell of its work. */
const sealed = ({ isReal }: Program): Environment =>
  isReal
    ? {
        ANTHROPIC_BASE_URL: model.url,
        ANTHROPIC_API_KEY: 'an-invented-key',
        DISABLE_TELEMETRY: '1',
        DISABLE_ERROR_REPORTING: '1',
        DISABLE_AUTOUPDATER: '1',
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
        // The program would wait minutes for a limit to end.
        CLAUDE_CODE_MAX_RETRIES: '3',
      }
    : {}
const talkWith = (program: Program, without: readonly string[] = []) =>
  startConversation(program, route.url, { without, more: sealed(program) })

const done = { type: 'turn-done', ok: true, stopped: false }
const failed = { type: 'turn-done', ok: false, stopped: false }

describe.each(PROGRAMS)('$name', (program) => {
  it('is found, and tells its version, whether somebody is signed in, and its models', async () => {
    const { found, isSignedIn, catalog } = await locate(program, sealed(program))
    expect(found).toMatchObject({ state: 'found', checked: true, version: expect.stringMatching(/^2\.1\.\d+$/) })
    expect(isSignedIn).toBe(true)
    // A program that was too busy to answer is asked again.
    await until(async () => (await catalog.list()) && catalog.known())
    expect(catalog.current()).toContainEqual({
      value: 'sonnet',
      name: expect.stringMatching(/^Sonnet \d/),
      efforts: expect.arrayContaining(['low', 'high']),
      more: false,
    })
  })

  it('uses the tools of the studio and its own, in its folder alone, and keeps no token', async () => {
    const talk = talkWith(program)
    const first = await talk.say('say Grüße aus Köln 👋')
    expect(textOf(first)).toBe('Grüße aus Köln 👋')
    expect(first.at(-1)).toEqual(done)
    expect(talk.heard.verified[0]).toEqual({ model: expect.stringMatching(/^Sonnet \d/), effort: 'high' })

    const second = await talk.say(
      'call mcp__studio__studio_look {"title":"Orders"}',
      'call Read {"file_path":"orders.blueprint"}',
      'call Read {"file_path":"../tools.json"}',
      'call Glob {"pattern":"{*.blueprint,/etc/host*}"}',
      'call Edit {"file_path":"orders.blueprint","old_string":"Orders","new_string":"Bills"}',
      'say Done',
    )
    expect(route.calls).toContainEqual(['studio_look', { title: 'Orders' }])
    const finished = second.flatMap((event) => (event.type === 'tool-finished' ? [[event.tool, event.ok]] : []))
    expect(finished).toEqual([
      ['source_read', true],
      ['source_read', false],
      ['source_search', true],
      ['source_edit', true],
    ])
    expect(second).toContainEqual({
      type: 'tool-input',
      id: expect.any(String),
      subject: 'orders.blueprint',
      diff: [{ file: 'orders.blueprint', text: '-Orders\n+Bills' }],
    })
    expect([second.at(-1), talk.heard.refused]).toEqual([done, []])
    expect(readFileSync(join(talk.workspace, 'orders.blueprint'), 'utf8')).toBe('title = "Bills"\n')

    talk.session.kill()
    await until(() => talk.heard.exits.length)
    expect(talk.started.join('\n')).not.toContain(TOKEN)
    for (const folder of [talk.home, talk.dir]) {
      for (const file of readdirSync(folder, { recursive: true, withFileTypes: true }))
        if (file.isFile()) expect(readFileSync(join(file.parentPath, file.name), 'utf8')).not.toContain(TOKEN)
    }
  })

  it('is stopped in a turn, and takes the next one', async () => {
    const talk = talkWith(program)
    const turn = talk.say('say I begin', 'hang')
    await until(() => textOf(talk.events) === 'I begin')
    expect(talk.session.interrupt()).toBe(true)
    expect((await turn).at(-1)).toEqual({ type: 'turn-done', ok: false, stopped: true })
    expect((await talk.say('say And on')).at(-1)).toEqual(done)
  })

  it.each([
    ['401 Who are you?', 'signed-out'],
    ['429 This is your usage limit.', 'limit'],
    ['400 What is that?', 'engine'],
  ])('says why a turn failed: %s', async (refusal, code) => {
    const talk = talkWith(program)
    expect((await talk.say(`fail ${refusal}`)).slice(-2)).toEqual([{ type: 'error', code }, failed])
    expect((await talk.say('say And on')).at(-1)).toEqual(done)
  })
})

describe('a program that makes trouble', () => {
  const standIn = PROGRAMS[0]!

  it('is understood however late and in whatever pieces it writes', async () => {
    const talk = talkWith(standIn)
    const turn = talk.say('wait 300', 'noise It says {"type":', 'long 20', 'drip', 'say Grüße 👋')
    expect(talk.heard.verified).toEqual([])
    expect(textOf(await turn)).toBe('Grüße 👋')
    expect(talk.heard).toMatchObject({ refused: [], errors: 0, exits: [] })
  })

  it.each([
    ['a line without an end', 'endless', null, 1],
    ['its death in mid-turn', 'die 3', 3, 0],
  ])('ends the conversation once: %s', async (_, trouble, code, errors) => {
    const talk = talkWith(standIn)
    expect(textOf(await talk.say('say I begin', trouble))).toBe('I begin')
    expect(talk.heard).toMatchObject({ exits: [code], errors })
  })

  it('ends although it is deaf to the request', async () => {
    const talk = talkWith(standIn)
    await talk.say('deaf')
    talk.session.kill()
    await until(() => talk.heard.exits.length)
    expect(talk.heard.exits).toEqual([null])
  })

  it('is refused when it lets a file tool out of the folder, and nothing more is heard of it', async () => {
    const talk = talkWith(standIn)
    const events = await talk.say('escape Read {"file_path":"../tools.json"}', 'say Now I know')
    expect(events.at(-1)).toMatchObject({ type: 'tool-finished', ok: true })
    expect(talk.heard.refused).toEqual(["a file tool (Read) was let outside the conversation's folder"])
  })

  it('is not believed when its start is false, or never comes', async () => {
    const [false_, silent] = [talkWith(standIn), talkWith(standIn)]
    expect(await false_.say('extra Bash', 'say Hello')).toEqual([])
    expect(false_.heard.refused).toEqual(['unexpected built-in tools: Bash,Edit,Glob,Grep,Read,Skill,Write'])
    const turn = silent.say('wait 3600000', 'say Hello')
    silent.session.kill()
    expect([await turn, silent.heard.verified, silent.heard.exits]).toEqual([[], [], [null]])
  })

  it.each([
    ['--restricted', 'a plugin the studio did not load is present'],
    ['--tools', 'unexpected built-in tools: Bash,Edit,Glob,Grep,Read,Skill,Task,WebFetch,Write'],
    ['--strict-mcp-config', 'expected exactly the studio tool server'],
    ['--permission-mode', 'permission mode is default'],
    ['--plugin-dir', 'the Kelm instructions were not loaded'],
  ])('is refused when it was started without %s', async (argument, reason) => {
    const talk = talkWith(standIn, [argument])
    expect(await talk.say('say Hello')).toEqual([])
    expect(talk.heard).toMatchObject({ verified: [], refused: [reason] })
  })
})

it.runIf(PROGRAMS.some(({ isReal }) => isReal))('offers the model no tool that was not asked for', () => {
  // This tool is never to be called, as it says itself; newer versions keep it there.
  offered.delete('DeferredToolPlaceholder')
  expect([...offered].toSorted()).toEqual([
    'Edit',
    'Glob',
    'Grep',
    'Read',
    'Skill',
    'Write',
    'mcp__studio__studio_look',
  ])
})
