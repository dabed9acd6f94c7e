// Blocks as the cluster gives them, and as they read best.

import { withoutSecret } from '#libs/secrets'
import { ClusterError } from './client'
import type { Cluster } from '../workshop'

export interface Wire {
  action_guid?: string
  type?: string
  in_id?: string
  out_id?: string
  value?: unknown
  dragging?: boolean
  [more: string]: unknown
}

export interface Fields {
  type?: string
  position?: [top: number, left: number]
  in_pins?: Wire[]
  out_pins?: Wire[]
  is_removed?: boolean
  is_created?: boolean
  modified_user?: string
  [setting: string]: unknown
}

/** A stored block: the saved fields, and the unsaved work on it. */
export interface Row extends Fields {
  _meta: { guid: string; update_hash: string; updated?: number }
  blueprint_guid: string
  unsaved?: Fields
}

export interface Blueprint {
  _meta: { guid: string; updated: number }
  title: string
  active: boolean
  [more: string]: unknown
}

const PAGE = 5000

/** All blocks of a blueprint, with the unsaved work on them. */
export async function readRows(cluster: Cluster, blueprint: string): Promise<Row[]> {
  const body = { term: { blueprint_guid: blueprint }, limit: PAGE }
  const ask = (more: object) => cluster.read<Row[]>('POST', 'blueprintactions/search', { body: { ...body, ...more } })
  const rows = await ask({})
  // A full page may have been cut.
  return (rows.length < PAGE ? rows : await ask({ scroll: 1 })).filter((row) => row?.type)
}

export async function readBlueprint(cluster: Cluster, blueprint: string): Promise<{ record: Blueprint; rows: Row[] }> {
  const [record, rows] = await Promise.all([
    cluster.read<Blueprint>('GET', `blueprints/${blueprint}`),
    readRows(cluster, blueprint),
  ])
  if (!record?._meta) throw new ClusterError('DOCUMENT_NOT_FOUND')
  return { record, rows }
}

/** The blocks that call one of these functions, in any blueprint. */
export const readCallers = (cluster: Cluster, functions: readonly string[]): Promise<Row[]> =>
  cluster.read('POST', 'blueprintactions/search', {
    body: { limit: -1, bool: { must: [{ terms: { 'function._meta.guid.keyword': functions } }] } },
  })

export const fieldsOf = ({ _meta, unsaved, ...saved }: Row): Fields => unsaved ?? saved

export const guidOf = ({ _meta }: Row): string => _meta.guid

/** The revision of each block. Given these, the cluster refuses what has changed since. */
export const hashesOf = (rows: readonly Row[]): Record<string, string> =>
  Object.fromEntries(rows.map((row) => [guidOf(row), row._meta.update_hash]))

/** The blocks but for those that somebody has removed and not published. */
export const present = (rows: readonly Row[]): Row[] => rows.filter((row) => !fieldsOf(row).is_removed)

/** The name of each block by its guid, the same one as in the source text. */
export function namesOf(rows: readonly Row[]): Map<string, string> {
  const taken = new Set<string>()
  return new Map(
    rows.map((row) => {
      const { label, type } = fieldsOf(row)
      const words = [label, type, 'block'].map((text) => String(text ?? '').replace(/\W+/g, '_'))
      const word = words.map((text) => text.replace(/^_+|_+$/g, '')).find(Boolean)!
      let digits = 4
      const name = () => `${/^\d/.test(word) ? '_' : ''}${word}_${guidOf(row).slice(0, digits)}`
      while (taken.has(name())) digits++
      taken.add(name())
      return [guidOf(row), name()]
    }),
  )
}

export interface FlowWire {
  from: string
  out_id: string
  to: string
  in_id: string
}

/** Every wire once, whichever of its blocks knows of it. */
export function wiresOf(rows: readonly Row[]): FlowWire[] {
  const all = present(rows).flatMap((row) => {
    const { in_pins = [], out_pins = [] } = fieldsOf(row)
    const ends = ({ out_id = '', in_id = '' }: Wire) => ({ out_id: String(out_id), in_id: String(in_id) })
    return [
      ...in_pins.filter(isWire).map((pin) => ({ ...ends(pin), from: pin.action_guid, to: guidOf(row) })),
      ...out_pins.filter(isWire).map((pin) => ({ ...ends(pin), from: guidOf(row), to: pin.action_guid })),
    ]
  })
  return [...new Map(all.map((wire) => [[wire.from, wire.out_id, wire.to, wire.in_id].join('\n'), wire])).values()]
}

export const isWire = (pin: Wire | null): pin is Wire & { action_guid: string } => Boolean(pin?.action_guid)

/** Fields that are no settings of an author: they are measured, kept by the cluster, or said by wires. */
const NO_SETTING = new Set([
  'type',
  'position',
  'in_pins',
  'out_pins',
  'active',
  'blueprint_guid',
  'blueprint_title',
  'is_created',
  'is_removed',
  'searchresults',
  'placeholder_width',
  'placeholder_height',
  'min_width',
  'width',
  'height',
])

export const settingsOf = (block: Fields): Fields =>
  Object.fromEntries(
    Object.entries(block).filter(
      ([key, value]) =>
        !NO_SETTING.has(key) && !/^(?:_|modified_)/.test(key) && value !== null && value !== '' && value !== undefined,
    ),
  )

/** Settings as one would say them: a function by its name, fields and pins by theirs. */
export function settingsInWords(block: Fields): Fields {
  const said = Object.entries(settingsOf(block)).map(([key, value]): [string, unknown] => {
    const { event, blueprint_title } = (value ?? {}) as { event?: unknown; blueprint_title?: unknown }
    if (event && !Array.isArray(value)) return [key, blueprint_title ? `${event} of "${blueprint_title}"` : event]
    const names = Array.isArray(value) ? value.map((entry) => entry?.field ?? entry?.id ?? entry?.event) : []
    return [key, names.length > 0 && names.every(Boolean) ? names : shortened(value, 300)]
  })
  return Object.fromEntries(said)
}

/** The value, cut to as much as a model needs. */
export function shortened(value: unknown, most = 600): unknown {
  const json = JSON.stringify(value, withoutSecret) ?? 'null'
  if (json.length <= most) return value
  return `${(typeof value === 'string' ? value : json).slice(0, most)}… (${json.length} characters in all)`
}
