// The markup of answers. It is parsed to parts that pages draw as texts: an answer can add nothing else to a page.

export interface BlueprintLink {
  guid: string
  /** A block of the blueprint. */
  action: string | null
}
export interface Part {
  text: string
  code?: true
  bold?: true
  blueprint?: BlueprintLink
}
export type Block =
  | { type: 'paragraph'; parts: Part[] }
  | { type: 'list'; ordered: boolean; items: Part[][] }
  | { type: 'code'; text: string }
export interface MarkupOptions {
  /** The host of the cluster whose blueprints may be linked to. */
  cluster?: string | null
}

/** Reads a link to a blueprint of this cluster. Any other target is none, whatever its host. */
export function blueprintLink(target: unknown, cluster: unknown): BlueprintLink | null {
  if (typeof target !== 'string' || !target || typeof cluster !== 'string') return null
  const url = URL.parse(target, 'https://studio.invalid')
  if (!url || !/^https?:$/.test(url.protocol)) return null
  const [host, ...rest] = url.pathname.split('/').filter(Boolean)
  const guid = /^blueprints\/view\/([0-9a-fA-F]{64}[0-9a-zA-Z]{0,8})$/.exec(rest.join('/'))?.[1]
  if (!guid || host?.toLowerCase() !== cluster.toLowerCase()) return null
  const action = url.searchParams.get('a') ?? ''
  return { guid, action: /^[0-9a-z]{4,64}$/i.test(action) ? action : null }
}

/** Finds the next place that matches. Asked from ever later on, it reads the text only once. */
function nextPlace(text: string, form: RegExp): (from: number) => number {
  let place = -1
  return (from) => {
    if (place >= from) return place
    form.lastIndex = from
    return (place = form.exec(text)?.index ?? text.length)
  }
}

export function inline(text: string, { cluster = null }: MarkupOptions = {}): Part[] {
  const parts: Part[] = []
  let taken = 0
  const addPlain = (end: number) => {
    if (end > taken) parts.push({ text: text.slice(taken, end) })
  }
  const take = (from: number, end: number, part: Part) => {
    addPlain(from)
    parts.push(part)
    taken = end
  }

  const endOfCode = nextPlace(text, /[`\n]/g)
  const endOfBold = nextPlace(text, /[*\n]/g)
  const endOfLabel = nextPlace(text, /[\]\n]/g)
  const endOfTarget = nextPlace(text, /[)\s]/g)
  /** What the mark there begins, up to its end; null: it is plain text. */
  const readers: Record<string, (at: number) => { end: number; part: Part | null } | null> = {
    '`'(at) {
      const end = endOfCode(at + 1)
      return end > at + 1 && text[end] === '`'
        ? { end: end + 1, part: { text: text.slice(at + 1, end), code: true } }
        : null
    },
    '**'(at) {
      const end = endOfBold(at + 2)
      const isClosed = end > at + 2 && text.startsWith('**', end)
      return isClosed ? { end: end + 2, part: { text: text.slice(at + 2, end), bold: true } } : null
    },
    '['(at) {
      const label = endOfLabel(at + 1)
      if (label === at + 1 || !text.startsWith('](', label)) return null
      const end = endOfTarget(label + 2)
      if (end === label + 2 || text[end] !== ')') return null
      const blueprint = text[at - 1] === '!' ? null : blueprintLink(text.slice(label + 2, end), cluster)
      return { end: end + 1, part: blueprint && { text: text.slice(at + 1, label), blueprint } }
    },
  }

  const mark = /`|\*\*|\[/g
  for (let found = mark.exec(text); found; found = mark.exec(text)) {
    const read = readers[found[0]]!(found.index)
    if (read?.part) take(found.index, read.end, read.part)
    mark.lastIndex = read?.end ?? found.index + 1
  }
  addPlain(text.length)
  return parts
}

type List = Extract<Block, { type: 'list' }>

/** The blocks of the lines so far, and what the next line may still add to. */
interface Reading {
  blocks: Block[]
  paragraph: string[]
  list: List | null
  code: string[] | null
}

const isFence = (line: string) => line.trim().startsWith('```')
const BULLET = /^\s*[-*]\s+(.*)$/s
const NUMBERED = /^\s*\d+[.)]\s+(.*)$/s
const HEADING = /^#{1,6}\s+(.*)$/s

function close(reading: Reading, options: MarkupOptions): void {
  const { blocks, paragraph, list, code } = reading
  if (paragraph.length) blocks.push({ type: 'paragraph', parts: inline(paragraph.join(' '), options) })
  if (list) blocks.push(list)
  if (code) blocks.push({ type: 'code', text: code.join('\n') })
  Object.assign(reading, { paragraph: [], list: null, code: null })
}

function readLine(reading: Reading, line: string, options: MarkupOptions): void {
  const { code } = reading
  if (isFence(line)) {
    close(reading, options)
    if (!code) reading.code = []
    return
  }
  if (code) return void code.push(line)
  const numbered = NUMBERED.exec(line)
  const item = numbered ?? BULLET.exec(line)
  if (item) {
    const ordered = numbered !== null
    if (reading.paragraph.length || reading.list?.ordered !== ordered) close(reading, options)
    reading.list ??= { type: 'list', ordered, items: [] }
    reading.list.items.push(inline(item[1]!, options))
    return
  }
  const heading = HEADING.exec(line)
  if (reading.list || heading || !line.trim()) close(reading, options)
  if (heading) {
    const text = heading[1]!.replaceAll('**', '')
    reading.blocks.push({ type: 'paragraph', parts: [{ text, bold: true }] })
  } else if (line.trim()) reading.paragraph.push(line.trim())
}

/**
 * Reads a text that grows. Lines that have ended are read once, and their blocks stay the same objects, so only what
 * is still open is parsed and drawn again.
 */
export function createTextReader(options: MarkupOptions = {}): (text: string) => Block[] {
  const whole: Reading = { blocks: [], paragraph: [], list: null, code: null }
  let read = 0
  return (text) => {
    const end = text.lastIndexOf('\n') + 1
    if (end > read) {
      const lines = text.slice(read, end - 1).split('\n')
      for (const line of lines) readLine(whole, line.replace(/\r$/, ''), options)
      read = end
    }
    const open: Reading = {
      blocks: [...whole.blocks],
      paragraph: [...whole.paragraph],
      list: whole.list && { ...whole.list, items: [...whole.list.items] },
      code: whole.code && [...whole.code],
    }
    readLine(open, text.slice(read), options)
    close(open, options)
    return open.blocks
  }
}

export const textBlocks = (text: unknown, options?: MarkupOptions): Block[] =>
  createTextReader(options)(typeof text === 'string' ? text : '')

export interface DiffLine {
  kind: 'hunk' | 'added' | 'removed' | 'context'
  text: string
}

const DIFF_KINDS: readonly [form: RegExp, kind: DiffLine['kind']][] = [
  [/^@@/, 'hunk'],
  [/^\+(?!\+\+)/, 'added'],
  [/^-(?!--)/, 'removed'],
]

export function diffLines(text: unknown): DiffLine[] {
  if (typeof text !== 'string' || !text) return []
  return text
    .replace(/\n$/, '')
    .split('\n')
    .map((line) => ({ kind: DIFF_KINDS.find(([form]) => form.test(line))?.[1] ?? 'context', text: line }))
}
