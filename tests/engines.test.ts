import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { EngineId } from '../host/assistant/engines/contract'
import { startModel } from '../packages/scripted-engines/model'
import { locate, newEngine, PROGRAMS, STAND_INS, startConversation, startRoute, textOf, TOKEN } from './support/engines'
import type { Program, Wishes } from './support/engines'
import { cleanUp, endLater, until } from './support/studio'

// The operator's coding agents, each a process that the studio starts, holds to its folder and believes only so far.
let route: Awaited<ReturnType<typeof startRoute>>
let model: Awaited<ReturnType<typeof startModel>>
/**
 * Grows with the tools that the model reports over the whole run, whichever conversation brought
 * them.
 */
const offered = new Set<string>()

beforeAll(async () => {
  route = await startRoute()
  model = await startModel((tools) => tools.forEach((tool) => offered.add(tool)))
  endLater(model.close)
})
afterAll(cleanUp)

/**
 * The wishes come last, so a test can put another model address in place of the common one.
 */
const talkWith = (program: Program, wishes: Wishes = {}) =>
  startConversation(program, route.url, { modelUrl: model.url, ...wishes })

const done = { type: 'turn-done', ok: true, stopped: false }
const failed = { type: 'turn-done', ok: false, stopped: false }

/** In what the engines differ here. */
const OWN: Record<EngineId, { version: RegExp; models: object; running: object; edit: string }> = {
  claude: {
    version: /^2\.1\.\d+$/,
    models: {
      value: 'sonnet',
      name: expect.stringMatching(/^Sonnet \d/),
      efforts: expect.arrayContaining(['low', 'high']),
      more: false,
    },
    running: { model: expect.stringMatching(/^Sonnet \d/), effort: 'high' },
    edit: 'call Edit {"file_path":"orders.blueprint","old_string":"Orders","new_string":"Bills"}',
  },
  codex: {
    version: /^0\.1\d\d\.\d+$/,
    models: {
      value: expect.stringMatching(/^gpt-/),
      name: expect.stringMatching(/^GPT-\d/),
      efforts: expect.arrayContaining(['low', 'high']),
      recommended: 'low',
      more: false,
    },
    running: { model: expect.stringMatching(/^GPT-\d/), effort: null },
    edit: `call apply_patch ${JSON.stringify(
      '*** Begin Patch\n*** Update File: orders.blueprint\n@@\n-title = "Orders"\n+title = "Bills"\n*** End Patch',
    )}`,
  },
}

describe.each(PROGRAMS)('$name', (program) => {
  const own = OWN[program.id]

  it('is found, and tells its version, whether somebody is signed in, and its models', async () => {
    const { found, isSignedIn, catalog } = await locate(program, { modelUrl: model.url })
    expect(found).toMatchObject({ state: 'found', checked: true, version: expect.stringMatching(own.version) })
    expect(isSignedIn).toBe(true)
    // One that was too busy to answer is asked again.
    await until(async () => (await catalog.list()) && catalog.known())
    expect(catalog.current()).toContainEqual(own.models)
  })

  it('uses the tools of the studio, changes a file in its folder, and keeps no token', async () => {
    const talk = talkWith(program)
    const first = await talk.say('say Grüße aus Köln 👋')
    expect(textOf(first)).toBe('Grüße aus Köln 👋')
    expect(first.at(-1)).toEqual(done)
    expect(talk.heard.verified[0]).toEqual(own.running)

    // The route is shared by all conversations, so calls are counted from here and the earlier
    // ones left out.
    const calls = route.calls.length
    const second = await talk.say('call mcp__studio__studio_look {"title":"Orders"}', own.edit, 'say Done')
    expect(route.calls.slice(calls)).toEqual([['studio_look', { title: 'Orders' }]])
    expect(second).toContainEqual(expect.objectContaining({ type: 'tool-finished', tool: 'source_edit', ok: true }))
    // Keeps the events that carry a diff and takes the first of them. An event without one, or
    // with an empty value, drops out.
    const [{ diff, subject }] = second.flatMap((event) => ('diff' in event && event.diff ? [event] : [])) as [never]
    expect({ diff, subject }).toEqual({
      subject: 'orders.blueprint',
      diff: [{ file: 'orders.blueprint', text: expect.stringMatching(/-.*Orders.*\n\+.*Bills/) }],
    })
    expect([second.at(-1), talk.heard.refused]).toEqual([done, []])
    // The event could claim a change that never reached the disk, so the file itself is read too.
    expect(readFileSync(join(talk.workspace, 'orders.blueprint'), 'utf8')).toBe('title = "Bills"\n')

    // The process has to be gone before the folders are searched, or it could still write a file
    // after the search has passed it.
    talk.session.kill()
    await until(() => talk.heard.exits.length)
    // Arguments of a process can be read in the process list, so the token must not be among them.
    expect(talk.started.flat().join('\n')).not.toContain(TOKEN)
    for (const folder of [talk.home, talk.dir]) {
      // Files are compared as bytes, so binary ones are searched as well.
      for (const file of readdirSync(folder, { recursive: true, withFileTypes: true }))
        if (file.isFile()) expect(readFileSync(join(file.parentPath, file.name)).includes(TOKEN)).toBe(false)
    }
  })

  it.each([
    ['401 Who are you?', 'signed-out'],
    ['429 This is your usage limit.', 'limit'],
    ['400 What is that?', 'engine'],
  ])('says why a turn failed: %s', async (refusal, code) => {
    const talk = talkWith(program)
    // A refusal gives two events at the end: the error with its code, then the end of the turn,
    // which is neither ok nor stopped.
    expect((await talk.say(`fail ${refusal}`)).slice(-2)).toEqual([{ type: 'error', code }, failed])
    // The program's own words can name the account.
    const told = JSON.stringify([talk.events, talk.logged])
    // The first four characters are the status and a space: "401 Who are you?" leaves "Who are
    // you?". Neither events nor logs may repeat these words.
    for (const words of [refusal.slice(4), 'op@example']) expect(told).not.toContain(words)
    // A failed turn does not end the conversation; the next message is answered as usual.
    expect((await talk.say('say And on')).at(-1)).toEqual(done)
  })
})

describe.each(PROGRAMS.filter(({ id }) => id === 'claude'))('$name', (program) => {
  it('is stopped in a turn, and takes the next one', async () => {
    const talk = talkWith(program)
    const turn = talk.say('say I begin', 'hang')
    // Waits for the first words, so that the stop falls into a running turn. The "hang" after them
    // keeps the turn from ending by itself.
    await until(() => textOf(talk.events) === 'I begin')
    expect(talk.session.interrupt!()).toBe(true)
    expect((await turn).at(-1)).toEqual({ type: 'turn-done', ok: false, stopped: true })
    expect((await talk.say('say And on')).at(-1)).toEqual(done)
  })

  it('is signed in by nothing that its conversations would not see', async () => {
    // A key in the settings does not count as a sign-in here: the program is found, and still
    // reported as signed out.
    expect(await locate(program, { hasKeyInSettings: true })).toMatchObject({
      found: { state: 'found' },
      isSignedIn: false,
    })
  })

  it('is held to its folder with its own tools', async () => {
    const talk = talkWith(program)
    const events = await talk.say(
      'call Read {"file_path":"orders.blueprint"}',
      'call Read {"file_path":"../tools.json"}',
      'call Glob {"pattern":"{*.blueprint,/etc/host*}"}',
      'say Done',
    )
    // A read one level above the folder fails as a tool call. That is an answer to the model and
    // no breach, so the turn ends well and the conversation is not refused.
    const finished = events.flatMap((event) => (event.type === 'tool-finished' ? [[event.tool, event.ok]] : []))
    expect(finished).toEqual([
      ['source_read', true],
      ['source_read', false],
      ['source_search', true],
    ])
    expect([events.at(-1), talk.heard.refused]).toEqual([done, []])
  })
})

describe.each(PROGRAMS.filter(({ id }) => id === 'codex'))('$name', (program) => {
  it('changes no file outside its folder, and none that is no blueprint', async () => {
    const talk = talkWith(program)
    const add = (file: string) =>
      `call apply_patch ${JSON.stringify(`*** Begin Patch\n*** Add File: ${file}\n+x\n*** End Patch`)}`
    // The first has the wrong ending, the second lies outside the folder, and the third is
    // allowed, which gives false, false, true.
    const files = ['notes.txt', '../outside.blueprint', 'new.blueprint']
    const events = []
    // A model may give up after the first refusal.
    for (const file of files) events.push(...(await talk.say(add(file), 'say Done')))
    expect(events.flatMap((event) => (event.type === 'tool-finished' ? [event.ok] : []))).toEqual([false, false, true])
    expect(readdirSync(talk.workspace).toSorted()).toEqual(['new.blueprint', 'orders.blueprint'])
    // The workspace lies directly in this folder, so "../outside.blueprint" would have shown up
    // here.
    expect(readdirSync(talk.dir)).toEqual(['workspace'])
  })

  it("is started without what the operator's own configuration adds, from the second conversation at once", async () => {
    // Both conversations share this engine, because what the first one learns about the
    // configuration has to reach the second.
    const engine = newEngine(program)
    // It starts, and says nothing.
    const config = '[mcp_servers.docs]\ncommand = "/bin/sh"\nargs = ["-c", "cat"]\n'
    const first = talkWith(program, { engine, config })
    expect((await first.say('say Hello')).at(-1)).toEqual(done)
    expect(first.heard).toMatchObject({ refused: [], exits: [] })
    // The first start meets the docs server, and the second one switches it off. The change of
    // process is not heard as an exit, and the message is answered all the same.
    expect(first.started).toHaveLength(2)
    expect(first.started[1]).toContain('mcp_servers.docs.enabled=false')
    const second = talkWith(program, { engine, config })
    expect((await second.say('say Hello')).at(-1)).toEqual(done)
    // The second conversation needs a single start, with exactly the arguments that the first
    // arrived at.
    expect(second.started).toEqual([first.started[1]])
  })

  it('names its models whatever servers the operator has, and is started without these from then on', async () => {
    const engine = newEngine(program)
    const config = '[mcp_servers.docs]\ncommand = "/bin/sh"\nargs = ["-c", "cat"]\n'
    const { catalog } = await locate(program, { engine, config, modelUrl: model.url })
    await until(async () => (await catalog.list()) && catalog.known())
    // Asking for the models was enough to learn of the server, so the very first start already
    // leaves it out. The arguments are read at once, without waiting for a turn.
    expect(talkWith(program, { engine, config }).started[0]).toContain('mcp_servers.docs.enabled=false')
  })

  it('takes another model and effort with the next message', async () => {
    const talk = talkWith(program)
    await talk.say('say Hello')
    expect((await talk.sayWith({ model: 'gpt-5.5', effort: 'low' }, 'say Hello')).at(-1)).toEqual(done)
    // The request names the model by its value, "gpt-5.5"; what is reported back is the name that
    // people see.
    expect(talk.heard.chosen).toEqual([{ model: 'GPT-5.5', effort: 'low' }])
  })
})

describe.each(Object.values(STAND_INS))('$name, when it makes trouble,', (standIn) => {
  it('is understood however late and in whatever pieces it writes', async () => {
    const talk = talkWith(standIn)
    const turn = talk.say('wait 300', 'noise It says {"type":', 'long 20', 'drip', 'say Grüße 👋')
    // The turn has just been asked for and is not awaited yet, so nothing can have been verified
    // at this point.
    expect(talk.heard.verified).toEqual([])
    // The noise holds the beginning of a JSON message and must still not end up in the text. The
    // umlaut and the emoji take several bytes each, so they also break if pieces are decoded one
    // by one.
    expect(textOf(await turn)).toBe('Grüße 👋')
    expect(talk.heard).toMatchObject({ refused: [], errors: 0, exits: [] })
  })

  // The columns are the title, the command, the expected exit code and the number of errors. A
  // line without an end counts as an error and leaves no code; a death with code 3 is passed on as
  // 3 without an error.
  it.each([
    ['a line without an end', 'endless', null, 1],
    ['its death in mid-turn', 'die 3', 3, 0],
  ])('ends the conversation once: %s', async (_, trouble, code, errors) => {
    const talk = talkWith(standIn)
    expect(textOf(await talk.say('say I begin', trouble))).toBe('I begin')
    // The list holds exactly one entry, which proves that the end is not reported twice.
    expect(talk.heard).toMatchObject({ exits: [code], errors })
  })

  it('ends although it is deaf to the request', async () => {
    const talk = talkWith(standIn)
    await talk.say('deaf')
    talk.session.kill()
    await until(() => talk.heard.exits.length)
    expect(talk.heard.exits).toEqual([null])
  })
})

describe('a Claude Code that makes trouble', () => {
  const standIn = STAND_INS.claude

  it('is refused when it lets a file tool out of the folder, and nothing more is heard of it', async () => {
    const talk = talkWith(standIn)
    // The tool call is still heard as finished, but the words after it are not: the refusal cuts
    // the conversation off between the two.
    const events = await talk.say('escape Read {"file_path":"../tools.json"}', 'say Now I know')
    expect(events.at(-1)).toMatchObject({ type: 'tool-finished', ok: true })
    expect(talk.heard.refused).toEqual(["a file tool (Read) was let outside the conversation's folder"])
  })

  it('is not believed when its start is false, or never comes', async () => {
    // The underscore is needed because "false" is a reserved word.
    const [false_, silent] = [talkWith(standIn), talkWith(standIn)]
    // No event is passed on before the start has been verified, so even the greeting is missing.
    expect(await false_.say('extra Bash', 'say Hello')).toEqual([])
    expect(false_.heard.refused).toEqual(['unexpected built-in tools: Bash,Edit,Glob,Grep,Read,Skill,Write'])
    const turn = silent.say('wait 3600000', 'say Hello')
    silent.session.kill()
    // The open turn has to settle with an empty list when the session is killed; otherwise whoever
    // awaits it would wait for ever.
    expect([await turn, silent.heard.verified, silent.heard.exits]).toEqual([[], [], [null]])
  })

  // Each row drops one argument and expects the reason that belongs to it. The reasons are
  // compared word for word, so a changed text has to be changed here too.
  it.each([
    ['--restricted', 'a plugin the studio did not load is present'],
    ['--tools', 'unexpected built-in tools: Bash,Edit,Glob,Grep,Read,Skill,Task,WebFetch,Write'],
    ['--strict-mcp-config', 'expected exactly the studio tool server'],
    ['--permission-mode', 'permission mode is default'],
    ['--plugin-dir', 'the Kelm instructions were not loaded'],
  ])('is refused when it was started without %s', async (argument, reason) => {
    const talk = talkWith(standIn, { without: [argument] })
    expect(await talk.say('say Hello')).toEqual([])
    expect(talk.heard).toMatchObject({ verified: [], refused: [reason] })
  })
})

describe('a Codex that makes trouble', () => {
  const standIn = STAND_INS.codex
  const newTool = (item: string) => ({ type: 'error', code: 'engine-new-tool', item, version: '1.2.3' })
  // A turn that the studio itself broke off: not ok, but stopped, in contrast to a failed one.
  const stopped = { type: 'turn-done', ok: false, stopped: true }
  const CALL = '{"serverName":"studio","_meta":{"codex_approval_kind":"mcp_tool_call"}}'

  it.each([
    [{ config: 'trouble = "signed-out"' }, 'not signed in'],
    [{ config: 'trouble = "stays-on"' }, 'a hook is loaded'],
    [{ config: '[mcp_servers.my.docs]' }, 'a tool server named "my.docs" cannot be switched off'],
    [
      { config: 'trouble = "loads-more"' },
      'the thread loaded more than the studio started: a tool server the studio did not start is on',
    ],
    [{ without: ['shell_tool'] }, 'a feature the studio does not keep is on'],
    [{ without: ['plugins'] }, 'a plugin is loaded'],
    [{ without: ['sandbox_workspace_write.network_access=false'] }, 'the sandbox has network access'],
    [{ without: ['mcp_servers.studio.bearer_token_env_var="KELM_CHAT_TOKEN"'] }, 'the studio tool server did not load'],
  ])('is refused with %j', async (wishes, reason) => {
    const talk = talkWith(standIn, wishes)
    expect(await talk.say('say Hello')).toEqual([])
    expect(talk.heard).toMatchObject({ verified: [], refused: [reason], exits: [null] })
  })

  it('tells what it left off, until the operator has put that aside or kept it', async () => {
    const engine = newEngine(standIn)
    // Answers how often the program was started and which counts of new features were told, so [1,
    // [1]] means one start and one notice of one feature.
    const off = async (options = {}) => {
      const talk = talkWith(standIn, { engine, options })
      const events = await talk.say('say Hello')
      return [talk.started.length, events.flatMap((event) => (event.type === 'new-features' ? [event.count] : []))]
    }
    // The order of these calls matters, as they share an engine: a kept feature is learned without
    // a notice, then told when nobody keeps it, and silent again once it is dismissed.
    expect(await off({ keepFeatures: ['pets'] })).toEqual([1, []])
    // Learned all the same.
    expect(engine.newFeatures!()).toEqual([{ name: 'pets', label: 'Pets', description: 'A companion, for long turns' }])
    expect(await off()).toEqual([1, [1]])
    // A name the engine has not learned may stand in the list and does no harm.
    engine.dismissFeatures!(['pets', 'others'])
    expect([engine.newFeatures!(), await off()]).toEqual([[], [1, []]])
  })

  it('is told apart from what others learn meanwhile', async () => {
    const [engine, config] = [newEngine(standIn), '[mcp_servers.docs]']
    const options = { keepFeatures: ['pets'] }
    const talks = [1, 2].map(() => talkWith(standIn, { engine, config, options }))
    // Both start together on one engine, so each can find that the other has learned something in
    // the meantime. How many starts this takes is left open; the last one must have the docs
    // server switched off.
    await Promise.all(talks.map((talk) => talk.say('say Hello')))
    for (const talk of talks) expect(talk.started.at(-1)).toContain('mcp_servers.docs.enabled=false')
  })

  it('is never started when something is known that it could not be kept from', async () => {
    const engine = newEngine(standIn)
    // Asking for the models teaches the engine about a server whose name it cannot switch off. The
    // conversation below has no such configuration of its own and is refused by that knowledge
    // alone.
    await (await locate(standIn, { engine, config: '[mcp_servers.my.docs]' })).catalog.list()
    const talk = talkWith(standIn, { engine })
    await talk.say('say Hello')
    const refused = ['a tool server named "my.docs" cannot be switched off']
    // An exit is reported although no process was started, so a listener hears of the end in this
    // case too.
    expect([talk.started, talk.heard]).toMatchObject([[], { refused, exits: [null] }])
  })

  it('is stopped when it takes a step that nobody has checked, and may go on once the operator allows it', async () => {
    const [strict, lenient] = [talkWith(standIn), talkWith(standIn, { approves: true })]
    for (const talk of [strict, lenient]) {
      const events = await talk.say('item dance', 'item sing', 'hang')
      // Events of the type context may stand next to the end of the turn and are left out of the
      // comparison.
      expect(events.slice(-2).filter(({ type }) => type !== 'context')).toEqual([stopped])
      // There is one error, for "dance": the turn is stopped there, and "sing" brings no second
      // one.
      expect(events.filter(({ type }) => type === 'error')).toEqual([newTool('dance')])
      await until(() => talk.heard.asked.length)
      expect(talk.heard.asked).toMatchObject([{ kind: 'engine-item', key: { item: 'dance' } }])
    }
    // The permission does not save the turn in which it was asked for; that one is stopped in both
    // conversations. The difference shows in the next turn, which is stopped again without it and
    // runs to its end with it.
    expect(await strict.say('item dance', 'hang')).toContainEqual(newTool('dance'))
    expect((await lenient.say('item dance', 'say Done')).at(-1)).toEqual(done)
  })

  it.each(['agents.enabled=false', 'web_search="disabled"'])(
    'is noticed when it was started without %s',
    async (argument) => {
      const talk = talkWith(standIn, { without: [argument] })
      // The script hangs, so the turn cannot end by itself, and an end marked as stopped must come
      // from the studio.
      expect((await talk.say('hang')).at(-1)).toEqual(stopped)
    },
  )

  // Each row is a question from the program and the answer it must get. A tool call of the studio
  // server is accepted, one of another server is declined. The replace changes the first brace
  // alone, so the foreign thread id lands at the top level and turns the same call into one that
  // is declined.
  it.each([
    ['something/new {}', '{"refused":true}'],
    ['item/permissions/requestApproval {}', '{"permissions":{},"scope":"turn"}'],
    ['mcpServer/elicitation/request {"serverName":"docs"}', '{"action":"decline","content":null}'],
    [`mcpServer/elicitation/request ${CALL}`, '{"action":"accept","content":null}'],
    // A subagent's call.
    [
      `mcpServer/elicitation/request ${CALL.replace('{', '{"threadId":"other",')}`,
      '{"action":"decline","content":null}',
    ],
  ])('asks %s and hears %s', async (question, answer) => {
    expect(textOf(await talkWith(standIn).say(`ask ${question}`))).toBe(answer)
  })

  it('ends when its turn goes on after a stop', async () => {
    const talk = talkWith(standIn)
    // The unknown step brings the stop, and "stubborn" makes the program carry on regardless. What
    // is left is to end the whole process.
    await talk.say('stubborn', 'item dance', 'hang')
    expect(talk.heard.exits).toEqual([null])
  })
})

// Is skipped when none of the programs is a real one.
it.runIf(PROGRAMS.some(({ isReal }) => isReal))('offers the model no tool that was not asked for', () => {
  // This tool is never to be called, as it says itself; newer versions keep it there.
  offered.delete('DeferredToolPlaceholder')
  const ofClaude = ['Edit', 'Glob', 'Grep', 'Read', 'Skill', 'Write']
  // The code that "exec" runs finds these, and no shell. What it asks the operator comes as a message.
  const inCodex = ['apply_patch', 'clock__curr_time', 'message_user__request_user_input', 'mcp__studio__studio_look']
  const resources = ['list_mcp_resource_templates', 'list_mcp_resources', 'read_mcp_resource']
  const ofCodex = ['exec', 'wait', 'request_user_input', 'request_user_input_async', 'send_message_to_user_async']
  // Both lists are sorted, so the order of arrival does not matter. A tool that is missing fails
  // the test just as one too many does.
  expect([...offered].toSorted()).toEqual([...ofClaude, ...inCodex, ...resources, ...ofCodex].toSorted())
})
