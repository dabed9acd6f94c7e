/*
 * Serves both interfaces over HTTP on the local machine and streams scripted answers as
 * server-sent events. The path picks the wire, which translates between that maker's format and
 * plain steps. A request passes through it three times: for the tools it offers, for what was said
 * so far, and for the events of the answer. In between, the whole conversation is replayed to find
 * the steps that are still to be done, up to the next tool call. The program then runs that tool
 * and asks again with the result, which moves the script on.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createMemory, piecesOf, splitOnce, stepsIn } from './script'
import type { Step } from './script'

// A scripted model behind the two interfaces that the real programs ask: Anthropic's messages and OpenAI's responses. It
// sees every tool that a program offers to a model. It keeps nothing: the tool results after the script tell how far
// that is.

interface Event {
  type: string
}

/** What a program was told: the operator's message with the studio's lines, or the answer of a tool. */
interface Said {
  texts: string[]
  isAnswer: boolean
}
interface Part {
  text?: string
}
/**
 * Content may be a plain string or a list of parts. A part without text, such as an image, gives
 * an empty string, and so does missing content.
 */
const textsIn = (content: string | Part[] = ''): string[] =>
  typeof content === 'string' ? [content] : content.map(({ text = '' }) => text)

/** One maker's interface. */
interface Wire<Asked> {
  toolsIn(asked: Asked): string[]
  said(asked: Asked): Said[]
  failure(message: string): object
  /**
   * After 'hang' the generator ends without its closing events, and the server leaves the response
   * open.
   */
  answer(steps: Step[], asked: Asked): Generator<Event | 'hang'>
}

const event = (type: string, fields: object): Event => ({ type, ...fields })

interface Messages {
  model: string
  tools?: { name: string }[]
  messages: { role: string; content: string | (Part & { type: string; content?: string | Part[] })[] }[]
}
const anthropic: Wire<Messages> = {
  toolsIn: ({ tools = [] }) => tools.map(({ name }) => name),
  said: ({ messages }) =>
    messages.flatMap(({ role, content }): Said[] => {
      // Tool results arrive in messages of the user's role too, so nothing is lost by passing over
      // the assistant's own messages.
      if (role !== 'user') return []
      if (typeof content === 'string') return [{ texts: [content], isAnswer: false }]
      // Split by part, because one message can hold a tool result beside new text, and only the
      // result may count as the answer to a call.
      return content.map((part) => {
        const isAnswer = part.type === 'tool_result'
        return { texts: textsIn(isAnswer ? part.content : [part]), isAnswer }
      })
    }),
  failure: (message) => ({ type: 'error', error: { type: 'api_error', message } }),
  *answer(steps, { model, messages }) {
    // The conversation grows with each exchange, so its length gives a fresh id without anything
    // being stored. One id per answer is enough for tool calls, as the steps contain at most one.
    const id = messages.length
    const usage = { input_tokens: 1200, output_tokens: 1 }
    const message = {
      id: `msg_${id}`,
      type: 'message',
      role: 'assistant',
      model,
      content: [],
      stop_reason: null,
      usage,
    }
    yield event('message_start', { message })
    for (const [index, { does, what }] of steps.entries()) {
      if (does === 'hang') return yield 'hang'
      const [name, input] = splitOnce(what)
      const isText = does === 'say'
      const block = isText ? { type: 'text', text: '' } : { type: 'tool_use', id: `toolu_${id}`, name, input: {} }
      yield event('content_block_start', { index, content_block: block })
      // The block starts with an empty input, and the arguments follow as pieces of JSON text that
      // the program has to join before it parses them.
      for (const piece of piecesOf(isText ? what : input)) {
        const delta = isText ? { type: 'text_delta', text: piece } : { type: 'input_json_delta', partial_json: piece }
        yield event('content_block_delta', { index, delta })
      }
      yield event('content_block_stop', { index })
    }
    // A call can only be the last step. This reason has the program run the tool and come back
    // with its result; with the other one, or with no steps left, the turn is over.
    const stop_reason = steps.at(-1)?.does === 'call' ? 'tool_use' : 'end_turn'
    yield event('message_delta', { delta: { stop_reason, stop_sequence: null }, usage: { output_tokens: 20 } })
    yield event('message_stop', {})
  },
}

interface Tool {
  name: string
  tools?: Tool[]
}
interface Responses {
  model: string
  input: { type: string; role?: string; content?: Part[]; output?: string | Part[]; tools?: Tool[] }[]
}
/** Codex has a model write code that calls the tools. What the code finds there, it tells first. "exec" comes with code. */
const FOUND = 'The code finds: '
/**
 * Wraps a plain call in code. For get_flow with {"guid":"x"} the code first prints the marker and
 * the names of the tools it can see, then the result of tools.get_flow({"guid":"x"}).
 */
const codeFor = (name: string, input: string): string =>
  name === 'exec'
    ? input
    : `text(${JSON.stringify(FOUND)} + ALL_TOOLS.map((tool) => tool.name).join(' ')); text(await tools.${name}(${input}))`
/**
 * A group of tools is replaced by the names inside it, however deep; a tool without a list gives
 * its own name.
 */
const namesOf = ({ name, tools }: Tool): string[] => tools?.flatMap(namesOf) ?? [name]

const openai: Wire<Responses> = {
  // Names come from two places: the tools listed in the input, and the output of earlier code that
  // begins with the marker. Tools that only the code can see therefore appear from the request
  // after the first call onwards.
  toolsIn: ({ input }) =>
    input.flatMap(({ tools = [], output = [] }) => [
      ...tools.flatMap(namesOf),
      ...textsIn(output).flatMap((text) => (text.startsWith(FOUND) ? text.slice(FOUND.length).split(' ') : [])),
    ]),
  said: ({ input }) =>
    input.flatMap(({ type, role, content, output }): Said[] => {
      // The ending covers the outputs of different kinds of calls, whatever word stands before it.
      if (type.endsWith('_call_output')) return [{ texts: textsIn(output), isAnswer: true }]
      return role === 'user' ? [{ texts: textsIn(content), isAnswer: false }] : []
    }),
  failure: (message) => ({ error: { message, type: 'server_error', code: null } }),
  *answer(steps, { model, input }) {
    const id = input.length
    const response = { id: `resp_${id}`, model, status: 'in_progress', output: [] as object[] }
    yield event('response.created', { response })
    const output: object[] = []
    for (const { does, what } of steps) {
      if (does === 'hang') return yield 'hang'
      // The index is the number of items finished so far, so it moves on only when an item is
      // pushed below.
      const at = { output_index: output.length, item_id: `item_${id}_${output.length}` }
      const message = { id: at.item_id, type: 'message', role: 'assistant' }
      const item =
        does === 'say'
          ? { ...message, content: [{ type: 'output_text', text: what, annotations: [] }] }
          : {
              id: at.item_id,
              type: 'custom_tool_call',
              call_id: `call_${id}`,
              name: 'exec',
              input: codeFor(...splitOnce(what)),
            }
      // A message is announced empty because its text follows as deltas; a call is announced whole
      // and has none.
      yield event('response.output_item.added', { ...at, item: does === 'say' ? { ...message, content: [] } : item })
      for (const delta of does === 'say' ? piecesOf(what) : [])
        yield event('response.output_text.delta', { ...at, content_index: 0, delta })
      yield event('response.output_item.done', { ...at, item })
      output.push(item)
    }
    const usage = {
      input_tokens: 1200,
      input_tokens_details: { cached_tokens: 0 },
      output_tokens: 20,
      output_tokens_details: { reasoning_tokens: 0 },
      total_tokens: 1220,
    }
    // The closing event repeats the finished items in full, beside the ones already streamed.
    yield event('response.completed', { response: { ...response, status: 'completed', output, usage } })
  },
}

/**
 * The two wires take different requests. Typing both with never lets them share one map, and the
 * parsed body is cast to match.
 */
const WIRES = new Map<string, Wire<never>>([
  ['/v1/messages', anthropic],
  ['/v1/responses', openai],
])

/** `onRequest` hears which tools the model may call. */
export async function startModel(onRequest: (tools: string[]) => void = () => {}) {
  const server = createServer(async (request, response) => {
    let body = ''
    for await (const chunk of request) body += chunk
    const wire = request.method === 'POST' && WIRES.get(request.url!.split('?')[0]!)
    if (!wire) return response.writeHead(404).end()
    const asked = JSON.parse(body) as never
    onRequest(wire.toolsIn(asked))
    const steps = stepsLeft(wire.said(asked))
    // A failure has to be settled before the stream begins, as the status goes out with the
    // headers. After "call" and then "fail", the first request gets the call, and the request with
    // its result gets the failure.
    if (steps[0]?.does === 'fail') {
      const [status, message] = splitOnce(steps[0].what)
      response.writeHead(Number(status), { 'content-type': 'application/json' })
      return response.end(JSON.stringify(wire.failure(message)))
    }
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    for (const told of wire.answer(steps, asked)) {
      // Returns without ending the response, so the program keeps waiting until it gives up or the
      // server is closed.
      if (told === 'hang') return
      response.write(`event: ${told.type}\ndata: ${JSON.stringify(told)}\n\n`)
    }
    response.end()
  })
  // Port 0 has the system choose a free one, so several servers can run side by side; the url
  // below is built from the port it chose.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      // Hanging answers keep their connections open, and close would wait for them, so they are
      // cut first.
      server.closeAllConnections()
      server.close()
    },
  }
}

/** Of the last script: up to the next call, after as many calls as were answered. */
function stepsLeft(said: Said[]): Step[] {
  const memory = createMemory()
  // Stands until a message contains steps. Later messages without steps leave the current script
  // in place.
  let steps: Step[] = [{ does: 'say', what: 'A script answers here.' }]
  const nextCall = (): number => steps.findIndex(({ does }) => does === 'call')
  for (const { texts, isAnswer } of said) {
    const script = isAnswer ? [] : texts.flatMap((text) => stepsIn(text))
    if (script.length) steps = script
    if (isAnswer && nextCall() >= 0) {
      // The filled text is thrown away. The call is made so that the memory goes through the same
      // order as when the step was first sent, before it hears the answer below.
      memory.fillIn(steps[nextCall()]!.what)
      // Drops the answered call and what came before it. Of "say A, call X, say B, call Y", one
      // answer leaves "say B, call Y", and a second leaves nothing.
      steps = steps.slice(nextCall() + 1)
    }
    texts.forEach(memory.hear)
  }
  const call = nextCall()
  // Cuts off after the first open call, since later steps may need its answer for their own
  // places. Without a call, the rest of the script goes out at once.
  return call < 0 ? steps : [...steps.slice(0, call), { does: 'call', what: memory.fillIn(steps[call]!.what) }]
}
