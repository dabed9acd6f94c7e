// The text form of a blueprint:
//
//   request_3f2a = on_startup_register_uri_post(event: "orders", version: "v1") // @xy 49000 50016
//   request_3f2a.connection -> body_77aa.connection
//   25 -> enough_90c1.second
//
// A block, a wire, a constant. Names with other signs than letters, digits and "_" stand in backquotes. A statement
// ends with its line, unless a bracket is open.

export interface Place {
  line: number
  col: number
}

export interface Fault {
  pos: Place
  msg: string
}

export interface BlockLine {
  name: string
  type: string
  settings: Record<string, unknown>
  /** [left, top], as it reads best. */
  xy?: [number, number]
  pos: Place
}

export interface PinRef {
  name: string
  pin: string
}

export interface WireLine {
  from: PinRef | { value: unknown }
  to: PinRef
  /** A wire that only one of its blocks knows of. */
  only?: 'inonly' | 'outonly'
  pos: Place
}

export interface Statements {
  blocks: BlockLine[]
  wires: WireLine[]
}

const PLAIN_NAME = /^[A-Za-z_]\w*$/
const PLAIN_PIN = /^\w+(?:[.-]\w+)*$/
const quoted = (text: string): string => (/[`\n]/.test(text) ? JSON.stringify(text) : `\`${text}\``)
const refText = ({ name, pin }: PinRef): string =>
  `${PLAIN_NAME.test(name) ? name : quoted(name)}.${PLAIN_PIN.test(pin) ? pin : quoted(pin)}`

export function blockText({ name, type, settings, xy }: Omit<BlockLine, 'pos'>): string {
  const list = Object.entries(settings).map(
    ([key, value]) => `${PLAIN_NAME.test(key) ? key : JSON.stringify(key)}: ${JSON.stringify(value)}`,
  )
  const place = xy ? ` // @xy ${xy.join(' ')}` : ''
  return `${name} = ${PLAIN_NAME.test(type) ? type : quoted(type)}(${list.join(', ')})${place}`
}

export function wireText({ from, to, only }: Omit<WireLine, 'pos'>): string {
  const source = 'value' in from ? JSON.stringify(from.value) : refText(from)
  return `${source} -> ${refText(to)}${only ? ` @${only}` : ''}`
}

class Unreadable extends Error {
  constructor(
    readonly at: number,
    message: string,
  ) {
    super(message)
  }
}

export function readStatements(text: string): Statements & { errors: Fault[] } {
  const result: Statements & { errors: Fault[] } = { blocks: [], wires: [], errors: [] }
  const starts = [0, ...[...text.matchAll(/\n/g)].map(({ index }) => index + 1)]
  let at = 0
  let line = 0
  const placeOf = (offset: number): Place => {
    while (line > 0 && starts[line]! > offset) line--
    while (line + 1 < starts.length && starts[line + 1]! <= offset) line++
    return { line: line + 1, col: offset - starts[line]! + 1 }
  }

  /** Takes what stands here, if it fits. */
  function take(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = at
    const found = pattern.exec(text)
    if (found) at = pattern.lastIndex
    return found
  }
  function need(pattern: RegExp, what: string): string {
    const found = take(pattern)
    if (!found) throw new Unreadable(at, `Here should stand ${what}`)
    return found[0]
  }
  const skip = () => take(/(?:\s|\/\/[^\n]*)*/y)
  const blanks = () => take(/[ \t\r]*/y)

  function json(): unknown {
    const start = at
    if (!take(/"(?:[^"\\\n]|\\.)*"|-?\d[\d.eE+-]*|(?:true|false|null)\b/y)) {
      need(/[[{]/y, 'a value')
      for (let open = 1; open > 0;) {
        const sign = take(/(?:[^"[\]{}]|"(?:[^"\\\n]|\\.)*")*([[\]{}])/y)?.[1]
        if (!sign) throw new Unreadable(start, 'This value has no end')
        open += '[{'.includes(sign) ? 1 : -1
      }
    }
    try {
      return JSON.parse(text.slice(start, at))
    } catch {
      throw new Unreadable(start, 'This value is no JSON')
    }
  }

  function name(plain: RegExp, what: string): string {
    if (text[at] === '"') return String(json())
    return take(/`([^`\n]*)`/y)?.[1] ?? need(plain, what)
  }
  const blockName = () => name(/[A-Za-z_]\w*/y, 'the name of a block')
  function pin(of: string): PinRef {
    need(/\./y, `"." and a pin of ${of}`)
    return { name: of, pin: name(/\w+(?:[.-]\w+)*/y, `a pin of ${of}`) }
  }

  function settings(): BlockLine['settings'] {
    const found: [string, unknown][] = []
    need(/\(/y, '"(" and the settings')
    for (skip(); !take(/\)/y); skip()) {
      if (found.length > 0) need(/,/y, '"," or ")"')
      skip()
      const key = name(/[A-Za-z_]\w*/y, 'the name of a setting')
      skip()
      need(/:/y, `":" and the value of ${key}`)
      skip()
      found.push([key, json()])
    }
    return Object.fromEntries(found)
  }

  function statement(): void {
    const pos = placeOf(at)
    const isValue = /(?:[-\d"[{]|(?:true|false|null)\b(?!\s*[.=]))/y
    isValue.lastIndex = at
    const source = isValue.test(text) ? { value: json() } : blockName()
    blanks()
    if (typeof source === 'string' && take(/=/y)) {
      blanks()
      const type = name(/[A-Za-z_]\w*/y, 'the type of the block')
      const block: BlockLine = { name: source, type, settings: settings(), pos }
      const xy = take(/[ \t]*\/\/ ?@xy (-?[\d.]+) (-?[\d.]+)/y)
      result.blocks.push(xy ? { ...block, xy: [Number(xy[1]), Number(xy[2])] } : block)
      return
    }
    const from = typeof source === 'string' ? pin(source) : source
    blanks()
    need(/->/y, '"->" and a pin')
    blanks()
    const to = pin(blockName())
    const only = take(/[ \t]*@(inonly|outonly)\b/y)?.[1] as WireLine['only']
    result.wires.push({ from, to, pos, ...(only && { only }) })
  }

  for (skip(); at < text.length; skip()) {
    try {
      statement()
      blanks()
      need(/(?:\/\/[^\n]*)?(?=\n|$)/y, 'the end of the line')
    } catch (error) {
      if (!(error instanceof Unreadable)) throw error
      result.errors.push({ pos: placeOf(error.at), msg: error.message })
      // Goes on with the next line that can begin a statement.
      take(/[^\n]*(?:\n[ \t)}\]][^\n]*)*/y)
    }
  }
  return result
}
