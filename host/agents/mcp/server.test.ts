/*
 * Runs the MCP surface over real HTTP connections to the loopback address, with settings in a
 * temporary file and the agent host, audit and tool cache held in memory. A test builds a set with
 * setUp, in most cases enables the surface, reads the port from its status, as that is known only
 * once it listens, and then sends requests. The cases cover who gets in, when a permission ends,
 * how port and token carry over, and what a client or the operator learns when a call or a save
 * fails.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer, request } from 'node:http'
import { connect } from 'node:net'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createSettings } from '../../lib/settings'
import { recordingLog, temporaryFolder } from '../../lib/test-tools'
import type { AgentHost, ToolDefinition } from '../process/types'
import type { AuditEntry } from './audit'
import { connectionDetails } from './connection-details'
import { createMcpSurface } from './server'
import type { StudioTools } from '../pictures/studio-tools'

const tool = (name: string): ToolDefinition => ({ name, description: '', inputSchema: {} })

function setUp({ stored, studioTools }: { stored?: unknown; studioTools?: StudioTools } = {}) {
  const log = recordingLog()
  const path = join(temporaryFolder(), 'settings.json')
  const file = createSettings({ path, log })
  // Takes malformed values as well, since the surface checks the stored choices each time it reads
  // them.
  if (stored !== undefined) file.set('mcp', stored)
  // The spy writes through to the file by default, and lets a test make saving fail.
  const settings = { get: file.get, set: vi.fn(file.set) }
  const records: AuditEntry[] = []
  // The value is looked up at each call, so whoever asks again after a rotation gets 'next'.
  const credentials = { value: 'the-token', token: () => credentials.value, rotate: () => (credentials.value = 'next') }
  const agentHost = {
    listTools: vi.fn<AgentHost['listTools']>(async () => [tool('get_flow')]),
    callTool: vi.fn<AgentHost['callTool']>(async (host) => ({ content: [{ type: 'text', text: host }] })),
  }
  let remembered: ToolDefinition[] | null = null
  const session = { username: 'ada', guid: '' }
  const surface = createMcpSurface({
    settings,
    credentials,
    // The guid goes first as the surer name. Empty names drop out, so the default session gives
    // ['ada'], and one with both empty means that nobody is signed in.
    namesOf: () => [session.guid, session.username].filter(Boolean),
    agentHost,
    audit: { record: (entry) => void records.push(entry), path: () => '/log' },
    toolCache: { remember: (tools) => Boolean((remembered = tools as ToolDefinition[])), recall: () => remembered },
    studioTools,
    callContext: (cluster) => ({ surface: 'external', roots: [`/folders/${cluster}`] }),
    appVersion: '1',
    log,
  })
  // Runs after a failed test too, so no server goes on listening behind the next one.
  onTestFinished(surface.stop)
  return { surface, settings, agentHost, records, log, session }
}

interface Sent {
  path?: string
  method?: string
  /**
   * An array goes out as one header line per entry, which the case with two tokens relies on.
   */
  headers?: Record<string, string | string[]>
  body?: string
}
/**
 * Has no jsonrpc member, and is answered all the same.
 */
const PING = '{"id":1,"method":"ping"}'

/** Sends a valid request, except for the parts that are given. */
const send = (port: number, { path = '/mcp/a.test', method = 'POST', headers = {}, body = PING }: Sent = {}) =>
  new Promise<{ status?: number; headers: NodeJS.Dict<string | string[]>; text: string }>((resolve, reject) => {
    const all = { Host: `127.0.0.1:${port}`, Authorization: 'Bearer the-token', 'Content-Type': 'application/json' }
    const sending = request({ host: '127.0.0.1', port, path, method, headers: { ...all, ...headers } }, (response) => {
      let text = ''
      response.on('data', (chunk) => (text += chunk))
      response.on('end', () => resolve({ status: response.statusCode, headers: response.headers, text }))
    })
    // Rejects when nothing listens or the connection is cut. Some tests expect exactly that,
    // others catch it.
    sending.on('error', reject)
    sending.end(body)
  })

/**
 * Without args, JSON.stringify leaves the arguments member out.
 */
const call = (name: string, args?: object) =>
  JSON.stringify({ id: 1, method: 'tools/call', params: { name, arguments: args } })

const NOWHERE = 'no such endpoint, expected /mcp/<cluster host>'
const ORIGIN = 'this endpoint does not serve browser origins'
/**
 * Each row changes a valid request and gives the status and message to expect. Rows with two
 * things wrong pin the order of the checks: an OPTIONS with an Origin gets 403 and not 405, and an
 * unknown path without a token gets 401 and not 404, so that only holders of the token learn which
 * paths exist.
 */
const refused: [string, Sent, number, string][] = [
  ['a page of the web', { headers: { Origin: 'https://evil.example' } }, 403, ORIGIN],
  ['a page that hides where it is from', { headers: { Origin: '' } }, 403, ORIGIN],
  ['a page that asks first', { method: 'OPTIONS', headers: { Origin: 'null' } }, 403, ORIGIN],
  ['a name that leads to this machine', { headers: { Host: 'evil.example' } }, 403, 'forbidden'],
  ['a host without the port', { headers: { Host: '127.0.0.1' } }, 403, 'forbidden'],
  ['a GET', { method: 'GET', body: '' }, 405, 'only POST is supported'],
  ['an old token', { headers: { Authorization: 'Bearer old' } }, 401, 'unauthorized'],
  ['two tokens', { headers: { Authorization: ['Bearer the-token', 'Bearer the-token'] } }, 401, 'unauthorized'],
  ['no token on a path that is none', { path: '/x', headers: { Authorization: '' } }, 401, 'unauthorized'],
  [
    'a token in the address',
    { path: '/mcp/a.test?token=the-token', headers: { Authorization: '' } },
    401,
    'unauthorized',
  ],
  ['a cluster that is not shared', { path: '/mcp/b.test' }, 404, NOWHERE],
  ['no cluster', { path: '/mcp/' }, 404, NOWHERE],
  ['a path below a cluster', { path: '/mcp/a.test/x' }, 404, NOWHERE],
  ['an escaped slash', { path: '/mcp/a.test%2F..' }, 404, NOWHERE],
  ['a broken escape', { path: '/mcp/%E0' }, 404, NOWHERE],
  ['a form', { headers: { 'Content-Type': 'text/plain' } }, 415, 'expected content-type: application/json'],
]
test.each(refused)('%s is refused and reaches no tool', async (_, sent, status, error) => {
  const { surface, agentHost, records } = setUp({ stored: { clusters: ['a.test'] } })
  await surface.enable()
  // The row is spread last, so the GET keeps its own empty body. The others carry a tool call,
  // which would show up in the mock and the records if it got through.
  const answer = await send(surface.status().port!, { body: call('x'), ...sent })
  expect([answer.status, JSON.parse(answer.text)]).toEqual([status, { error }])
  // Without these headers a browser keeps the answer from a page of another origin.
  expect(Object.keys(answer.headers).filter((name) => name.startsWith('access-control'))).toEqual([])
  expect([agentHost.callTool.mock.calls, records]).toEqual([[], []])
})

// Letter case, a trailing slash, a query and extra blanks are forgiven. A message without an id is
// a notification, so it gets 202 and no body. A body that can't be parsed is still answered as
// JSON-RPC, with a null id because none could be read.
test.each([
  [
    'other spellings',
    {
      path: '/mcp/A.Test/?x#y',
      headers: { Authorization: 'bearer   the-token ', 'Content-Type': 'Application/JSON; charset=utf-8' },
    },
    200,
    '{"jsonrpc":"2.0","id":1,"result":{}}',
  ],
  ['a notification', { body: '{"method":"notifications/initialized"}' }, 202, ''],
  [
    'no JSON',
    { body: '{' },
    400,
    '{"jsonrpc":"2.0","id":null,"error":{"code":-32700,"message":"request body is not valid JSON"}}',
  ],
])('%s: answered', async (_, sent: Sent, status, text) => {
  const { surface } = setUp({ stored: { clusters: ['a.test'] } })
  await surface.enable()
  expect(await send(surface.status().port!, sent)).toMatchObject({ status, text })
})

test('a body without end is cut off, and one of the full size is read', async () => {
  const { surface } = setUp({ stored: { clusters: ['a.test'] } })
  await surface.enable()
  const port = surface.status().port!
  // Blanks after the JSON don't change its meaning, so the ping can be padded to exactly
  // 16,777,216 bytes. The one further blank below is what exceeds the limit.
  const full = PING.padEnd(16 * 1024 * 1024)
  expect((await send(port, { body: full })).status).toBe(200)
  // The connection can end before the answer is read.
  const status = await send(port, { body: `${full} ` }).then(
    (answer) => answer.status,
    (error) => error.code,
  )
  // 413 if the answer got through, otherwise the code of a write to a connection that was already
  // closed.
  expect([413, 'ECONNRESET', 'EPIPE']).toContain(status)
  expect((await send(port)).status).toBe(200)
})

/**
 * Starting a process under another uid takes root, and getuid does not exist on Windows.
 */
const canBeOthers = process.platform === 'linux' && process.getuid?.() === 0
test.runIf(canBeOthers)('another user of the computer gets nowhere, with the right token either', async () => {
  const { surface, agentHost } = setUp({ stored: { clusters: ['a.test'] } })
  await surface.enable()
  const port = surface.status().port!
  const body = call('x')
  const head = `POST /mcp/a.test HTTP/1.1\r\nHost: 127.0.0.1:${port}\r\nAuthorization: Bearer the-token\r\n`
  // The length in characters equals that in bytes only because the body is plain ASCII.
  const request = `${head}Content-Type: application/json\r\nContent-Length: ${body.length}\r\n\r\n${body}`
  /** Asks as another user; "destroy" hangs up before the host can see whose the connection was. */
  const ask = async (uid: number, host: string, how: 'on' | 'destroy') => {
    // "on" waits for the first data of the answer before it hangs up, so that request is dealt
    // with while its connection still stands.
    const script = `const socket = require('net').connect(${port}, '${host}', () => {
      socket.write(${JSON.stringify(request)}, () => socket.${how}('data', () => socket.destroy()))
    }).on('error', () => {})`
    await once(spawn(process.execPath, ['-e', script], { uid, stdio: 'ignore' }), 'exit')
    // A full round trip as the test's own user gives the server time to deal with the other
    // request before calls are counted.
    await send(port)
    return agentHost.callTool.mock.calls.length
  }
  const NOBODY = 65534
  expect([await ask(NOBODY, '127.0.0.1', 'on'), await ask(NOBODY, '127.0.0.1', 'destroy')]).toEqual([0, 0])
  // The count runs on from one request to the next, so 1 and 2 mean that both got through. The
  // second connects by the IPv6 form of the same IPv4 address, for which the owner has to be
  // recognised as well.
  expect([await ask(0, '127.0.0.1', 'on'), await ask(0, '::ffff:127.0.0.1', 'on')]).toEqual([1, 2])

  // More connections than there are places, and nothing is ever sent on them.
  const hold = `let open = 0
    for (let i = 0; i < 600; i++)
      require('net').connect(${port}, '127.0.0.1', () => ++open === 600 && console.log('open')).on('error', () => {})
    setInterval(() => {}, 1000)`
  const holder = spawn(process.execPath, ['-e', hold], { uid: NOBODY, stdio: ['ignore', 'pipe', 'ignore'] })
  onTestFinished(() => void holder.kill())
  // The child prints once all 600 connections are open, 100 more than the surface has places. The
  // request below is answered only if connections of another user don't keep theirs.
  await once(holder.stdout, 'data')
  expect((await send(port)).status).toBe(200)
})

test('a new token and a withdrawn share hold from the next request on', async () => {
  const { surface } = setUp()
  await surface.enable()
  const port = surface.status().port!
  const status = async () => (await send(port)).status
  // The token is right, but nothing is shared yet: no details, and 404 for the path.
  expect([surface.clientConfig('a.test'), await status()]).toEqual([null, 404])
  // Array elements are evaluated from left to right, so the status is asked after both changes.
  // Hosts are kept in lower case, so 'A.Test' opens /mcp/a.test and 'a.TEST' closes it again,
  // while 'a b' is no host name.
  expect([surface.allowCluster('A.Test'), surface.allowCluster('a b'), await status()]).toEqual([true, false, 200])
  expect([surface.denyCluster('a.TEST'), await status()]).toEqual([true, 404])
  surface.allowCluster('a.test')
  surface.rotateToken()
  // The requests still carry 'the-token', while the surface now expects 'next'.
  expect(await status()).toBe(401)
  expect(surface.clientConfig('a.test')).toContain('Bearer next')
  await surface.disable()
  // The share still stands, but without a port there is nothing to connect to.
  expect(surface.clientConfig('a.test')).toBeNull()
  await expect(status()).rejects.toThrow()
})

// Each row takes away one of the things that a running call depends on.
test.each<[string, (set: ReturnType<typeof setUp>) => unknown]>([
  ['the switch', ({ surface }) => surface.disable()],
  ['the share', ({ surface }) => surface.denyCluster('a.test')],
  ['the token', ({ surface }) => surface.rotateToken()],
  ['the user', ({ surface, session }) => ((session.username = 'eve'), surface.ownShares())],
])('a call ends with what let it in: %s', async (_, change) => {
  const set = setUp()
  const { surface, agentHost } = set
  await surface.enable()
  surface.allowCluster('a.test')
  // A second share, so that withdrawing it can show that calls on other clusters go on.
  surface.allowCluster('b.test')
  const signals: AbortSignal[] = []
  // The call settles only when it is aborted, so it is surely still under way when the change
  // comes.
  agentHost.callTool.mockImplementation((_host, _name, _args, context) => {
    signals.push(context!.signal!)
    return new Promise((resolve) => context!.signal!.addEventListener('abort', () => resolve({ content: [] })))
  })
  // Switching off cuts the connection, so the request itself may fail. Only the signal matters
  // here.
  const sending = send(surface.status().port!, { body: call('publish_staged') }).catch(() => {})
  // Until the call has reached the agent host there is no signal to look at.
  await expect.poll(() => signals.length).toBe(1)
  surface.denyCluster('b.test')
  expect(signals[0]!.aborted).toBe(false)
  // A new name in the session ends nothing by itself. It is ownShares that compares running calls
  // with the shares again, and a share of ada does not count while eve is signed in.
  await change(set)
  expect(signals[0]!.aborted).toBe(true)
  await sending
})

test('what a sender may do is asked again when all of their request is there', async () => {
  const { surface, agentHost } = setUp({ stored: { clusters: ['a.test'] } })
  await surface.enable()
  const port = surface.status().port!
  const body = call('publish_staged')
  const headers = {
    Authorization: 'Bearer the-token',
    'Content-Type': 'application/json',
    'Content-Length': body.length,
  }
  const sending = request({ host: '127.0.0.1', port, path: '/mcp/a.test', method: 'POST', headers })
  const answered = once(sending, 'response')
  // Content-Length announces the whole body, so after nine characters the server has to wait for
  // the rest.
  sending.write(body.slice(0, 9))
  // A complete request in between gives the server time to take in the head of the first one while
  // the share still holds.
  await send(port)
  surface.denyCluster('a.test')
  sending.end(body.slice(9))
  // 404 although the share stood when the request began: the check has to be repeated once the
  // body is complete, or the call would run.
  expect([(await answered)[0].statusCode, agentHost.callTool.mock.calls]).toEqual([404, []])
})

test('who signs in after the one who shared a cluster lends agents no rights', async () => {
  const { surface, session } = setUp()
  await surface.enable()
  surface.allowCluster('a.test')
  const states: unknown[] = []
  // The loop assigns straight to the session. With nobody signed in the share of ada stays, under
  // eve it is hidden, and with ada it is back, because shares of others are filtered out on
  // reading and not deleted.
  for (session.username of ['', 'eve', 'ada'])
    states.push([surface.status().clusters.length, (await send(surface.status().port!)).status])
  expect(states).toEqual([
    [1, 200],
    [0, 404],
    [1, 200],
  ])
  session.username = 'eve'
  // The host is still stored from ada, so it is added a second time and the duplicate is dropped
  // on reading. The sharer is overwritten, which makes the share that of eve.
  surface.allowCluster('a.test')
  expect(surface.clientConfig('a.test')).toContain('Bearer')
})

test('a share without an owner is of who signs in first', () => {
  // No sharers are stored, so the owner reads as an empty text, which lets any user pass until one
  // is noted.
  const { surface, session } = setUp({ stored: { clusters: ['a.test'] } })
  const shared: number[] = []
  for (session.username of ['', 'ada', 'eve']) {
    surface.ownShares()
    shared.push(surface.status().clusters.length)
  }
  // With nobody signed in the owner stays empty, then ada is noted as the owner, and so eve finds
  // no share.
  expect(shared).toEqual([1, 1, 0])
})

test('a share is not that of somebody with the same name on another cluster at its address', () => {
  const { surface, session } = setUp()
  // There is no guid yet, so the share is noted under the plain name 'ada'.
  surface.allowCluster('a.test')
  const shared: number[] = []
  for (session.guid of ['ada of a', 'ada of b', 'ada of a']) {
    surface.ownShares()
    shared.push(surface.status().clusters.length)
  }
  // The first round still matches by 'ada' and replaces it with the surer 'ada of a'. In the
  // second the names are 'ada of b' and 'ada', and neither matches any more, although the user
  // name is the same. The third finds its guid again.
  expect(shared).toEqual([1, 0, 1])
})

test('the details name the server as agents accept it', async () => {
  const { surface } = setUp({ stored: { clusters: ['my-shop.example.com'] } })
  await surface.enable()
  const details = surface.clientConfig('my-shop.example.com')!
  // JSON.parse accepts the line break in front but no text behind, so the configuration has to
  // remain the last part of the details.
  const [name] = Object.keys(JSON.parse(details.slice(details.indexOf('\n{'))).mcpServers)
  // The dots of the host must not end up in the name: only word characters and hyphens pass.
  expect(name).toMatch(/^kelm-[\w-]+$/)
  expect(details).toContain(`--transport http ${name} \\\n`)
  expect(details).toContain(`/mcp__${name}__kelm-tour `)
  // For win32 the command stays on one line, since a backslash at the end does not continue a line
  // in the usual shells there.
  expect(connectionDetails('a.test', 1, 'x', 'win32')).toContain('_test http://127.0.0.1:1/mcp/a.test --header "Auth')
})

test('a program that connects without end does not use up the files that the studio may open', async () => {
  const { surface } = setUp()
  await surface.enable()
  const port = surface.status().port!
  let refused = 0
  const sockets = Array.from({ length: 600 }, () =>
    connect(port, '127.0.0.1')
      .on('error', () => {})
      .on('close', () => refused++),
  )
  // The surface holds 500 connections at most, so of 600 silent ones it closes 100 and leaves the
  // others open.
  await expect.poll(() => refused, { timeout: 10_000 }).toBe(100)
  sockets.forEach((socket) => socket.destroy())
  // Places come free some time after the sockets are destroyed, hence the polling, with a failed
  // attempt counted as null. The goal is 404 and not 200 because this set shares no cluster; it
  // still proves that the request was served.
  await expect.poll(async () => (await send(port).catch(() => null))?.status).toBe(404)
}, 15_000)

test('the port stays the same, unless somebody else has it', async () => {
  // Port 0 lets the system pick a free one, which this server then occupies for the whole test.
  const other = createServer().listen(0, '127.0.0.1')
  await new Promise((resolve) => other.once('listening', resolve))
  onTestFinished(() => void other.close())
  const taken = (other.address() as AddressInfo).port
  const { surface, settings } = setUp({ stored: { enabled: true, port: taken } })
  expect(await surface.restore()).toBe(true)
  const { port } = surface.status()
  // The port that was found instead is written back to the settings, or the next start would try
  // the taken one again.
  expect([port === taken, (settings.get('mcp') as { port: number }).port]).toEqual([false, port])
  // Clients sent the old token to whoever took the port, so it no longer counts.
  expect((await send(port!)).status).toBe(401)
  await surface.disable()
  await surface.enable()
  // Each start asks for the stored port first, so clients that were told this one can go on using
  // it.
  expect(surface.status().port).toBe(port)
})

test('nothing listens until somebody asks for it, whatever the file holds', async () => {
  // No value here is sound as it stands: 'yes' is not true, 70,000 lies above 65,535 and reads as
  // no port, 'a/b' and 7 are no hosts, and the two spellings of a.test become one.
  const stored = { enabled: 'yes', port: 70_000, clusters: ['A.test', 'a.test', 'a/b', 7] }
  const { surface } = setUp({ stored })
  expect(await surface.restore()).toBe(false)
  expect(surface.status()).toEqual({
    enabled: false,
    running: false,
    port: null,
    url: null,
    clusters: ['a.test'],
    auditPath: '/log',
    lastError: null,
  })
})

test('switched on and off in a hurry, it ends as was said last, and no port stays open', async () => {
  const { surface, log } = setUp()
  // None waits for the one before. The choices are written at once, so the last one leaves it
  // switched off, while starts and stops queue up as start, stop, start, start, stop. The fourth
  // finds a server and opens no other, which makes two lines of each kind in the log.
  await Promise.all([surface.enable(), surface.disable(), surface.enable(), surface.enable(), surface.disable()])
  expect(surface.status()).toMatchObject({ enabled: false, running: false })
  const count = (words: string) => log.lines.filter((line) => line.includes(words)).length
  expect(count('listening')).toBe(count('stopped'))
})

test('a choice that could not be written is no success', async () => {
  const { surface, settings } = setUp({ stored: { clusters: ['a.test'] } })
  // From here on nothing reaches the file, so what was stored before stays in force.
  settings.set.mockReturnValue(false)
  // Withdrawing a.test is reported as failed because the share is still stored. Enabling gives up
  // before it starts a server, or one would run that the settings don't know of.
  expect([surface.allowCluster('b.test'), surface.denyCluster('a.test'), await surface.enable()]).toEqual([
    false,
    false,
    false,
  ])
  expect(surface.status()).toMatchObject({
    running: false,
    clusters: ['a.test'],
    lastError: 'the last change could not be saved',
  })
})

test('a client keeps its tools when the session is gone, and hears why a call fails', async () => {
  const shot = tool('studio_screenshot_blueprint')
  const studioTools: StudioTools = {
    list: () => [shot],
    has: (name) => name === shot.name,
    call: async (cluster, name) => ({ content: [{ type: 'text', text: `${name} on ${cluster}` }] }),
  }
  const { surface, agentHost, records } = setUp({ stored: { clusters: ['a.test'] }, studioTools })
  await surface.enable()
  const ask = async (body: string) => JSON.parse((await send(surface.status().port!, { body })).text).result
  const listed = async () => (await ask('{"id":1,"method":"tools/list"}')).tools.map(({ name }: ToolDefinition) => name)
  const gone = new Error('no session for a.test')

  // The cache is still empty at this first failure, so only the studio's own tool is left. The
  // next listing succeeds and fills the cache, from which the failure after that is served.
  agentHost.listTools.mockRejectedValueOnce(gone)
  expect(await listed()).toEqual([shot.name])
  expect(await listed()).toEqual(['get_flow', shot.name])
  agentHost.listTools.mockRejectedValueOnce(gone)
  expect(await listed()).toEqual(['get_flow', shot.name])

  // A call that throws reaches the client as a result with isError, so the agent can read the
  // reason.
  agentHost.callTool.mockRejectedValueOnce(gone)
  expect(await ask(call('get_flow', { guid: 'x' }))).toEqual({
    content: [{ type: 'text', text: gone.message }],
    isError: true,
  })
  expect((await ask(call(shot.name))).content).toEqual([{ type: 'text', text: `${shot.name} on a.test` }])
  // Just one call, since the studio's tool is answered by studioTools and does not go to the agent
  // host. The context also carries an abort signal, so it is compared in part.
  expect(agentHost.callTool.mock.calls).toEqual([
    ['a.test', 'get_flow', { guid: 'x' }, expect.objectContaining({ surface: 'external', roots: ['/folders/a.test'] })],
  ])
  // Both kinds of tool are recorded, in the order of the calls, and the failed one with its
  // reason.
  expect(records.map(({ tool, ok, error }) => [tool, ok, error])).toEqual([
    ['get_flow', false, gone.message],
    [shot.name, true, undefined],
  ])
})

test('a call that the tool itself refused or stopped did not work', async () => {
  const { surface, agentHost, records } = setUp({ stored: { clusters: ['a.test'] } })
  await surface.enable()
  const refusal = { content: [{ type: 'text' as const, text: 'Nothing was published.' }], isError: true }
  // The tool resolves here and does not throw, so only isError tells that nothing was done. The
  // record must follow that flag, while the client gets the refusal unchanged.
  agentHost.callTool.mockResolvedValueOnce(refusal)
  const { text } = await send(surface.status().port!, { body: call('publish_staged') })
  expect([JSON.parse(text).result, records]).toEqual([refusal, [expect.objectContaining({ ok: false })]])
})
