import { textOf } from '#libs/values'
import { NEVER_CUSTOM } from '../../model/drop-ghost'
import type { ActionTypeDefinition } from '../../model/records'
import { filledEntries } from '../../model/setting-rows/line-texts'

const CONNECTION = 'connection'
export const isConnection = (type: string): boolean => type.endsWith(CONNECTION)

const ALWAYS = [CONNECTION, 'state', 'uistyle', 'uiclass', 'uiattributes', 'geo_point']
const CONNECTIONS = (
  'apn apple aqara aws bmw discord discordcomponent discordembed discordinteraction floraxchange floriday ftp github ' +
  'google honeywell http hue lxd mailchimp mollie mssql postmark postnl soap twilio'
)
  .split(' ')
  .map((service) => service + CONNECTION)

/** Since this version of the cluster no pins of these types can be made. */
const GONE = { since: 90430, types: ['content', 'guigraph', 'template', 'styling', 'sound'] }

const sorted = (types: Iterable<string>): readonly string[] => [...new Set(types)].sort()

export interface OfferedTypes {
  readonly types: readonly string[]
  /** The types of connections, from which one is chosen after "connection". */
  readonly connections: readonly string[]
}

/** The types that a new pin of the block can have: those that its type names, or else all that any block takes. */
export function offeredTypes(
  { custom_pin_types }: ActionTypeDefinition,
  known: Iterable<ActionTypeDefinition>,
  coreVersion: number,
): OfferedTypes {
  const own = filledEntries(custom_pin_types).map(textOf).filter(Boolean)
  if (own.length) return { types: sorted(own), connections: [] }
  const left = [...NEVER_CUSTOM, ...(coreVersion >= GONE.since ? GONE.types : [])]
  const taken = [...known].flatMap(({ in_pins = [] }) => in_pins.map(({ type }) => type)).filter(Boolean)
  return {
    types: sorted([...ALWAYS, ...taken.filter((type) => !isConnection(type) && !left.includes(type))]),
    connections: sorted([...CONNECTIONS, ...taken.filter((type) => isConnection(type) && type !== CONNECTION)]),
  }
}

/** The type whose name is typed, or begun. */
export const meantType = (typed: string, types: readonly string[]): string | undefined =>
  types.find((type) => type === typed) ??
  types.find((type) => typed.trim() !== '' && type.startsWith(typed.trim().toLowerCase()))
