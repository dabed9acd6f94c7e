import { fieldsOf, isObject } from '#libs/values'
import { createPublicKey, verify } from 'node:crypto'
import type { EngineId, EngineTools } from './contract'
import { fieldsIn } from './records'
import { compareVersions, parseVersion } from './versions'

// Which versions of each engine may run, and for Codex what of its own was checked. The studio is built with a list, and
// a newer one can come from the update feed, signed. A list only restricts: what the studio itself rules out stays out.

export interface EngineToolList {
  issued: string
  engines: Partial<Record<EngineId, EngineTools>>
}

/** The signatures' key. A build without one takes no list but its own. */
export const PUBLIC_KEY: string | null = null

const MAX_ENTRIES = 500
const MAX_AHEAD_MS = 24 * 60 * 60 * 1000

const ISSUED = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,3})?Z$/
const FEATURE = /^[\w.-]{1,80}$/
const ITEM = /^[a-z]\w{0,60}$/i
const REQUEST = /^[a-z][\w/]{0,80}$/i

export const BUNDLED: EngineToolList = {
  issued: '2026-10-23T12:00:00Z',
  engines: {
    codex: {
      min: '0.155.1',
      refused: [],
      checked: ['0.155.1', '0.163.0', '0.177.4'],
      features: [
        'code_mode_host',
        'compaction_image_budget',
        'content_item_kinds',
        // Reported as on whatever one does; no shell, program or connection comes of it.
        'daemon_updates',
        'enable_request_compression',
        'tool_call_mcp_elicitation',
        'unbounded_connection_retries',
        // The same, as long as "shell_tool" is off.
        'unified_exec',
      ],
      // "contextCompaction": it shortens what was said, for a long talk or another model.
      items: ['agentMessage', 'contextCompaction', 'fileChange', 'mcpToolCall', 'reasoning', 'userMessage'],
      requests: ['item/fileChange/requestApproval', 'mcpServer/elicitation/request'],
    },
    claude: { min: '2.1.261', refused: [], checked: ['2.1.261', '2.1.286', '2.1.288', '2.1.358'] },
  },
}

const isVersion = (value: unknown): value is string => typeof value === 'string' && parseVersion(value) === value

/** Each once, in their order. */
const namesIn = (value: unknown, isName: (name: string) => boolean): string[] => [
  ...new Set(
    (Array.isArray(value) ? value.slice(0, MAX_ENTRIES) : []).filter(
      (name) => typeof name === 'string' && isName(name),
    ),
  ),
]

function readEntry(id: EngineId, value: unknown): EngineTools | null {
  const { min, refused, checked, features, items, requests } = fieldsOf(value)
  if (!isVersion(min)) return null
  const versions = { min, refused: namesIn(refused, isVersion), checked: namesIn(checked, isVersion) }
  if (id === 'claude') return versions
  return {
    ...versions,
    features: namesIn(features, (name) => FEATURE.test(name)),
    items: namesIn(items, (name) => ITEM.test(name)),
    requests: namesIn(requests, (name) => REQUEST.test(name)),
  }
}

/** Null when any part of it can't be relied on. */
export function parseList(text: string): EngineToolList | null {
  const { issued, engines: entries } = fieldsIn(text)
  if (typeof issued !== 'string' || !ISSUED.test(issued) || Number.isNaN(Date.parse(issued))) return null
  if (!isObject(entries)) return null
  const engines: EngineToolList['engines'] = {}
  for (const id of ['codex', 'claude'] as const) {
    if (!Object.hasOwn(entries, id)) continue
    const entry = readEntry(id, entries[id])
    if (!entry) return null
    engines[id] = entry
  }
  return { issued, engines }
}

/** Whether the text was signed with the key that belongs to this one. */
export function verifySigned(text: string, signature: unknown, publicKey: string | null): boolean {
  if (publicKey === null || typeof signature !== 'string' || signature === '') return false
  try {
    const key = createPublicKey(publicKey)
    return key.asymmetricKeyType === 'ed25519' && verify(null, Buffer.from(text), key, Buffer.from(signature, 'base64'))
  } catch {
    return false
  }
}

const timeOf = ({ issued }: EngineToolList): number => Date.parse(issued)

/** An older list could lift a refusal, and one from the future would keep all others out. */
export const mayFollow = (list: EngineToolList, earlier: EngineToolList | null, now: number): boolean =>
  timeOf(list) <= now + MAX_AHEAD_MS && (!earlier || timeOf(list) >= timeOf(earlier))

/** The newest list, with what any of them rules out. The first wins over later ones of the same time. */
export function listInForce(lists: readonly EngineToolList[]): EngineToolList {
  const newest = lists.reduce((best, list) => (timeOf(list) > timeOf(best) ? list : best))
  const engines: EngineToolList['engines'] = {}
  for (const id of Object.keys(newest.engines) as EngineId[]) {
    const entries = lists.flatMap((list) => list.engines[id] ?? [])
    const min = entries.map((entry) => entry.min).reduce(higher)
    const refused = [...new Set(entries.flatMap((entry) => entry.refused))].toSorted(compareVersions)
    engines[id] = { ...newest.engines[id]!, min, refused }
  }
  return { issued: newest.issued, engines }
}

const higher = (a: string, b: string): string => (compareVersions(b, a) > 0 ? b : a)

/** One engine's part, which asks for no older version than the studio itself does. */
export function partFor(list: EngineToolList, id: EngineId, floor: { min: string }): EngineTools | null {
  const entry = list.engines[id]
  return entry ? { ...entry, min: higher(floor.min, entry.min) } : null
}
