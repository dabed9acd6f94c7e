import { recordsIn, type Row } from '#components/format/row'
import { isObject, textOf } from '#libs/values'
import type { NodeSettingsMap } from '../catalogue'
import { isLettermint } from './sender'

export const SENDER_KEY = 'email_default_from'
const KEYS = ['postmark_token', 'lettermint_token', SENDER_KEY] as const

export type SystemKey = (typeof KEYS)[number]

export interface SystemKeyStatus {
  present: boolean
  /** The key is only there for test runs. */
  simulatingOnly: boolean
  /** The stored value, which is empty for a secure one. */
  value: string
}

export const SEARCH = { include_hits: false, limit: 100, bool: { must: [{ terms: { 'label.keyword': KEYS } }] } }

export const rowsOf = (answer: unknown): Row[] => recordsIn(isObject(answer) ? (answer.results ?? answer.hits) : answer)

export function systemKeyStatus(answer: unknown): Record<SystemKey, SystemKeyStatus> {
  const rows = rowsOf(answer)
  const statuses = KEYS.map((key) => {
    const found = rows.filter(({ label }) => label === key)
    const real = found.find(({ simulating }) => simulating !== true)
    const chosen = real ?? found[0]
    const value = chosen && chosen.is_secure !== true ? textOf(chosen.value) : ''
    return [key, { present: found.length > 0, simulatingOnly: found.length > 0 && !real, value }]
  })
  return Object.fromEntries(statuses) as Record<SystemKey, SystemKeyStatus>
}

/** The system settings without which the chosen provider sends nothing. */
export const requiredEmailKeys = (settings: NodeSettingsMap): { key: SystemKey; description: string }[] => [
  {
    key: isLettermint(settings) ? 'lettermint_token' : 'postmark_token',
    description: 'API token for the selected backend (entity-scoped, per-entity)',
  },
  { key: SENDER_KEY, description: 'Sender address for this entity — overrides the cluster Sender Address above' },
]
