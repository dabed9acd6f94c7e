import { asLine, beginOf } from '#libs/letters'
import { isCredential } from '#libs/secrets'
import { isObject, jsonIn } from '#libs/values'

// What a window may show of a call that a model made: a subject for its line, and behind that what went in, what came
// back and what it changed. Account names, credentials and endless texts stay in the host process.

const SUBJECT_CHARS = 80
const INPUT_CHARS = 4000
const OUTPUT_CHARS = 8000
/** All files of one change together. */
const DIFF_CHARS = 12_000
const FILE_CHARS = 200
const DEEPEST = 12
/** So many characters of an answer are gone through at most. A longer one would hold up all windows for what none shows. */
const LOOKED_AT = 40_000

/** The arguments that say what a call is about, the most telling first. */
const SUBJECT_KEYS = [
  'query',
  'queries',
  'path',
  'type',
  'types',
  'title',
  'name',
  'intent',
  'starter',
  'field',
  'storage',
  'resource',
]
const BLUEPRINT_KEYS = ['blueprintGuid', 'guid', 'bpGuid', 'blueprint_guid', 'blueprint']

const HIDDEN = '[hidden]'
const BEARER = /Bearer\s+[\w.~+/=-]{16,}/g
/** As a record is named anywhere, also where its guid was cut or written in capitals. Only good for what is shown. */
const GUID_LIKE = /^[0-9a-f]{64}[0-9a-z]{0,8}$/i
/** All but tabs and the ends of lines. */
// oxlint-disable-next-line no-control-regex
const CONTROLS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g
/** Looked for only where a run of them begins, however many there are. */
const LAST_LINE_ENDS = /(?<!\n)\n+$/
const DIRECTIONS = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g

export type Clean = (text: unknown) => string
const asText: Clean = (text) => (typeof text === 'string' ? text : '')

const withoutBearer = (text: string): string => text.replace(BEARER, `Bearer ${HIDDEN}`)

/** How many characters of a value are still to be looked at. */
interface Room {
  left: number
}

/** A copy without credentials: what a member's name calls one, and what looks like one. It ends where the room does. */
function withoutSecrets(value: unknown, room: Room, depth = 0): unknown {
  if (typeof value === 'string') {
    const text = value.slice(0, Math.max(0, room.left))
    room.left -= value.length
    return withoutBearer(text)
  }
  room.left--
  if (typeof value !== 'object' || value === null) return value
  if (depth > DEEPEST) return HIDDEN
  if (Array.isArray(value)) {
    const copy: unknown[] = []
    for (const entry of value) {
      if (room.left <= 0) break
      copy.push(withoutSecrets(entry, room, depth + 1))
    }
    return copy
  }
  const entries: [string, unknown][] = []
  for (const [name, entry] of Object.entries(value)) {
    if (room.left <= 0) break
    room.left -= name.length
    entries.push([name, isCredential(name) ? HIDDEN : withoutSecrets(entry, room, depth + 1)])
  }
  return Object.fromEntries(entries)
}

/** Null when it can't be written as JSON. */
function laidOut(value: unknown, room: Room = { left: Infinity }): string | null {
  try {
    return JSON.stringify(withoutSecrets(value, room), null, 2) ?? null
  } catch {
    return null
  }
}

/** `unseen`: so many characters come after the text. */
function cut(text: string, most: number, unseen = 0): string {
  if (text.length + unseen <= most) return text
  const begin = beginOf(text, most)
  return `${begin}\n… (${text.length - begin.length + unseen} more characters)`
}

const literal = (text: string): string => text.replace(/[.*+?^${}()|[\]\\/-]/g, '\\$&')
/** After a folder's name, for none that only begins like it. */
const FOLDER_ENDS = String.raw`(?=[/"\s]|$)`

const isWindowsFolder = (path: string): boolean => /^[a-z]:[\\/]/i.test(path)
/** Between two names of a Windows path, also as JSON writes it. */
const JOINT = String.raw`(?:\\{1,2}|/)`
/** Any way to write it: "C:\Users\op", "c:/users/op", "/c/Users/op". */
function windowsFolder(path: string): string {
  const [drive = '', ...names] = path.split(/[\\/]+/).filter(Boolean)
  const letter = drive.charAt(0)
  return `(?:${letter}:|/${letter}(?=/))${names.map((name) => JOINT + literal(name)).join('')}`
}

/** Makes paths in the conversation's folder relative to it, and has the operator's home read "~". */
export function createCleaner({ workspace = '', home = '' }: { workspace?: string; home?: string }): Clean {
  const rules: [RegExp, string][] = []
  const isPlainFolder = (path: string): boolean => path.startsWith('/') && path.length > 1

  if (isPlainFolder(workspace)) {
    // macOS knows its temporary folders by two names, of which one holds the other.
    const long = workspace.startsWith('/private/') ? workspace : `/private${workspace}`
    for (const folder of [long, long.slice('/private'.length)].map(literal)) {
      rules.push([new RegExp(`${folder}/`, 'g'), ''], [new RegExp(folder, 'g'), '.'])
    }
  }
  if (isPlainFolder(home)) rules.push([new RegExp(literal(home) + FOLDER_ENDS, 'g'), '~'])
  if (isWindowsFolder(workspace)) {
    const folder = windowsFolder(workspace)
    rules.push([new RegExp(folder + JOINT, 'gi'), ''], [new RegExp(folder, 'gi'), '.'])
  }
  if (isWindowsFolder(home)) {
    rules.push([new RegExp(`${windowsFolder(home)}(?=${JOINT}|["\\s]|$)`, 'gi'), '~'])
  }
  return (text) => rules.reduce((said, [folder, name]) => said.replace(folder, name), asText(text))
}

/** The blueprint that a call names. */
export function blueprintIn(args: unknown): string | null {
  if (!isObject(args)) return null
  const guid = BLUEPRINT_KEYS.map((key) => args[key]).find(
    (value) => typeof value === 'string' && GUID_LIKE.test(value),
  )
  return (guid as string | undefined) ?? null
}

const wordsOf = (value: unknown): string =>
  Array.isArray(value) && value.every((entry) => typeof entry === 'string') ? value.join(', ') : asText(value)

/** The first argument that says something, in words. */
function topicOf(args: Record<string, unknown>, clean: Clean): string {
  for (const key of SUBJECT_KEYS) {
    const words = asLine(clean(wordsOf(args[key])))
    if (words === '' || GUID_LIKE.test(words)) continue
    if (key !== 'path') return words
    const file = words.endsWith('.blueprint') ? words.slice(words.lastIndexOf('/') + 1) : words
    return [file, asLine(args.section)].filter(Boolean).join(', ')
  }
  return ''
}

function subjectFrom(name: string, args: Record<string, unknown>, title: string, clean: Clean): string {
  if (name === 'read_batch' && Array.isArray(args.calls)) {
    return args.calls.length === 1 ? '1 lookup' : `${args.calls.length} lookups`
  }
  if (name === 'call_endpoint' && typeof args.method === 'string' && typeof args.path === 'string') {
    return `${args.method.toUpperCase()} ${args.path}`
  }
  return [title, topicOf(args, clean)].filter((part) => part.trim()).join(', ')
}

/** What the call is about, in one short line. `titleOf` knows blueprints by their guid, which says nothing to a person. */
export function subjectOf(
  name: string,
  args: unknown,
  { titleOf, clean = asText }: { titleOf?: (guid: string) => string | null; clean?: Clean } = {},
): string | null {
  if (!isObject(args)) return null
  const guid = blueprintIn(args)
  const title = (guid !== null && titleOf?.(guid)) || ''
  return beginOf(asLine(withoutBearer(subjectFrom(name, args, title, clean))), SUBJECT_CHARS) || null
}

const shown = (text: string, clean: Clean, most: number, unseen = 0): string =>
  cut(clean(text).replace(CONTROLS, ''), most, unseen)

export function inputDetail(args: unknown, clean: Clean = asText): string | null {
  if (!isObject(args) || Object.keys(args).length === 0) return null
  const text = laidOut(args)
  return text === null ? null : shown(text, clean, INPUT_CHARS)
}

/** Of a tool's answer, or of a plain text. `said`: what the answer says as JSON, where that was read already. */
export function outputDetail(result: unknown, clean: Clean = asText, said?: unknown): string | null {
  const texts = typeof result === 'string' ? [result] : textsIn(result)
  const whole = texts.join('\n')
  const record = typeof result === 'string' || texts.length !== 1 ? null : (said ?? recordIn(whole))
  const room = { left: LOOKED_AT }
  const laid = typeof record === 'object' && record !== null ? laidOut(record, room) : null
  const text = laid ?? withoutBearer(whole.slice(0, LOOKED_AT))
  if (text.trim() === '') return null
  const isAll = laid === null ? whole.length <= LOOKED_AT : room.left > 0
  return shown(text, clean, OUTPUT_CHARS, isAll ? 0 : Math.max(0, whole.length - text.length))
}

function textsIn(result: unknown): string[] {
  if (!isObject(result) || !Array.isArray(result.content)) return []
  return result.content.flatMap((part) =>
    isObject(part) && part.type === 'text' && typeof part.text === 'string' ? [part.text] : [],
  )
}

/** Null: the text is no JSON of a record or list. */
const recordIn = (text: string): unknown => (/^\s*[[{]/.test(text) ? jsonIn(text, null) : null)

const linesOf = (text: unknown): string[] => (asText(text) === '' ? [] : asText(text).replace(/\n$/, '').split('\n'))

/** What an edit took away and what it put there, from the two texts. */
export const editDiff = (before: unknown, after: unknown): string =>
  [...linesOf(before).map((line) => `-${line}`), ...linesOf(after).map((line) => `+${line}`)].join('\n')

/** The files of one change. Those at the end are left out when there is too much to show. */
export function diffDetail(files: readonly unknown[], clean: Clean = asText): { file: string; text: string }[] {
  let left = DIFF_CHARS
  const details = []
  for (const entry of files) {
    if (left <= 0) break
    if (!isObject(entry) || typeof entry.file !== 'string' || typeof entry.text !== 'string') continue
    const text = withoutBearer(entry.text).replace(CONTROLS, '').replace(LAST_LINE_ENDS, '')
    details.push({ file: fileName(clean(entry.file)), text: cut(text, left) })
    left -= entry.text.length
  }
  return details
}

/** A blueprint's source lies in a folder that is named by its guid. */
const fileName = (path: string): string =>
  beginOf(
    asLine(path)
      .split('/')
      .filter((name, at, names) => at === names.length - 1 || !GUID_LIKE.test(name))
      .join('/'),
    FILE_CHARS,
  )

/** For the clipboard: it reads the way it runs. */
export function copyableJson(value: unknown, most: number): { text: string; cut: boolean } | null {
  const text = laidOut(value)?.replace(CONTROLS, '').replace(DIRECTIONS, '')
  return text === undefined ? null : { text: beginOf(text, most), cut: text.length > most }
}
