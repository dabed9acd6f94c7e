import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { piecesOf, splitOnce, stepsIn } from './script'
import type { Step } from './script'

// A scripted model behind the interface of Anthropic's that Claude Code asks. It sees every tool that the program
// offers to a model. It keeps nothing: the tool results after the script tell how far that is.

interface Block {
  type: string
  text?: string
}
interface Request {
  model: string
  tools?: { name: string }[]
  messages: { role: string; content: string | Block[] }[]
}

/** `onRequest` hears which tools the model may call. */
export async function startModel(onRequest: (tools: string[]) => void = () => {}) {
  const server = createServer(async (request, response) => {
    let body = ''
    for await (const chunk of request) body += chunk
    if (request.method !== 'POST' || !request.url!.startsWith('/v1/messages?')) return response.writeHead(404).end()
    const asked = JSON.parse(body) as Request
    onRequest((asked.tools ?? []).map(({ name }) => name))
    const steps = stepsLeft(asked)
    if (steps[0]?.does === 'fail') {
      const [status, message] = splitOnce(steps[0].what)
      response.writeHead(Number(status), { 'content-type': 'application/json' })
      return response.end(JSON.stringify({ type: 'error', error: { type: 'api_error', message } }))
    }
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    for (const event of answer(steps, asked)) {
      if (event === 'hang') return
      response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`)
    }
    response.end()
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}

/** The steps of the last script that are still to be done, up to the next call. Answered calls tell how far it is. */
function stepsLeft({ messages }: Request): Step[] {
  const said = messages.flatMap(({ role, content }) =>
    role !== 'user' ? [] : typeof content === 'string' ? [{ type: 'text', text: content }] : content,
  )
  const at = said.findLastIndex(({ text = '' }) => stepsIn(text).length > 0)
  const steps = at < 0 ? [{ does: 'say', what: 'A script answers here.' }] : stepsIn(said[at]!.text!)
  for (const { type } of said.slice(at + 1)) {
    if (type === 'tool_result') steps.splice(0, steps.findIndex(({ does }) => does === 'call') + 1)
  }
  const call = steps.findIndex(({ does }) => does === 'call')
  return call < 0 ? steps : steps.slice(0, call + 1)
}

function* answer(steps: Step[], { model, messages }: Request): Generator<{ type: string } | 'hang'> {
  const id = messages.length
  const usage = { input_tokens: 1200, output_tokens: 1 }
  const message = { id: `msg_${id}`, type: 'message', role: 'assistant', model, content: [], stop_reason: null, usage }
  yield event('message_start', { message })
  for (const [index, { does, what }] of steps.entries()) {
    if (does === 'hang') return yield 'hang'
    const [name, input] = splitOnce(what)
    const isText = does === 'say'
    const block = isText ? { type: 'text', text: '' } : { type: 'tool_use', id: `toolu_${id}`, name, input: {} }
    yield event('content_block_start', { index, content_block: block })
    for (const piece of piecesOf(isText ? what : input)) {
      const delta = isText ? { type: 'text_delta', text: piece } : { type: 'input_json_delta', partial_json: piece }
      yield event('content_block_delta', { index, delta })
    }
    yield event('content_block_stop', { index })
  }
  const stop_reason = steps.at(-1)?.does === 'call' ? 'tool_use' : 'end_turn'
  yield event('message_delta', { delta: { stop_reason, stop_sequence: null }, usage: { output_tokens: 20 } })
  yield event('message_stop', {})
}

const event = (type: string, fields: object): { type: string } => ({ type, ...fields })
