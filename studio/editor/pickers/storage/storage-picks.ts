import { Format } from '#core/text/format'
import { Database, Plus, ServerCog, TriangleAlert } from '@lucide/vue'
import { number, record, text } from '../../model/readers'
import type { Pick } from '../choice/pick'

export interface StorageRecord {
  readonly name?: string
  readonly doc_count?: number | null
}
export const readStorage = record<StorageRecord>({ name: text, doc_count: number })

/** What the rows can do. */
export interface StorageSteps {
  pick(name: string | undefined): unknown
  /** Asks whether to make a storage with the typed name. */
  offer(): unknown
  showSystem(shown: boolean): unknown
}

interface StorageContext {
  /** The storage that the block has. */
  readonly current?: string
  readonly color: string
  readonly mayCreate: boolean
  readonly showsSystem: boolean
  isBlockType(name: string): boolean
}

/** A typed text as the name of a storage: in small letters, without blanks. */
export const storageName = (text: string): string => text.replaceAll(' ', '_').toLowerCase()

export const isNewStorage = (found: readonly StorageRecord[], text: string): boolean =>
  text !== '' && !found.some(({ name }) => name?.toLowerCase() === storageName(text))

const contents = (count: number | null | undefined): string =>
  count == null ? '-' : `Contains ${Format.number(count, 1, 0, 'dot')} document${count === 1 ? '' : 's'}`

export function storagePicks(
  found: readonly StorageRecord[],
  text: string,
  { current, color, mayCreate, showsSystem, isBlockType }: StorageContext,
  { pick, offer, showSystem }: StorageSteps,
): Pick[] {
  const isDoubtful = isBlockType(storageName(text))
  const offered: Pick = {
    key: 'new',
    kind: 'offer',
    icon: isDoubtful ? TriangleAlert : Plus,
    name: text,
    isDoubtful,
    choose: offer,
    text: isDoubtful
      ? 'that is an action type, not a storage — check before creating it'
      : `create a storage with this name${found.length ? '' : ', just hit enter!'}`,
  }
  const others = showsSystem ? 'cluster' : 'system'
  return [
    ...(mayCreate && isNewStorage(found, text) ? [offered] : []),
    ...found.map(({ name, doc_count }, index): Pick => ({
      key: `storage ${name ?? index}`,
      icon: Database,
      name: name ?? '',
      text: contents(doc_count),
      color,
      choose: () => pick(name),
      // Choosing the current storage again removes it.
      ...(name !== undefined && name === current && { isChosen: true, verb: 'clear' }),
    })),
    {
      key: 'others',
      kind: 'more',
      part: '',
      icon: ServerCog,
      name: `View ${others} storages`,
      text: `View all ${others} storages within this cluster.`,
      choose: () => showSystem(!showsSystem),
    },
  ]
}
