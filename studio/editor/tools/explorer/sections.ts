import { folded } from '#libs/letters'
import { PAGE_TYPES } from '#core/blueprints/page-types'
import { textOf } from '#libs/values'
import {
  AppWindow,
  ArchiveRestore,
  Files,
  FilePen,
  FilePlus2,
  FileX2,
  Globe,
  History,
  Lock,
  Plug,
  Radio,
  SquareFunction,
  TriangleAlert,
} from '@lucide/vue'
import type { Component } from 'vue'
import { wiredStorages, WRITERS } from '../../model/document-events'
import { methodOf, pathOf } from '../../model/endpoints'
import type { ActionRecord, ActionTypeDefinition } from '../../model/records'

/** The texts of a block's row. */
export interface RowWords {
  readonly text: string
  readonly icon?: Component
  readonly method?: string
  /** What the block does with the thing that `text` names. */
  readonly verb?: string
  /** Text for which the row has no room. */
  readonly tip?: string
}

interface Judged {
  readonly block: ActionRecord
  /** Undefined if the cluster doesn't know the type. */
  readonly definition: ActionTypeDefinition | undefined
  /** Whether the cluster has found a fault in the block, or it lacks something that it needs to run. */
  readonly isFaulty: boolean
}

export interface Section {
  readonly key: string
  readonly title: string
  readonly icon: Component
  /** Whether the section warns of something. It is listed even when it is empty. */
  readonly warns?: true
  readonly isFoldedFirst?: true
  holds(judged: Judged): boolean
  words(block: ActionRecord, blocks: Blocks): RowWords
}

type Blocks = ReadonlyMap<string, ActionRecord>

const FUNCTIONS = ['trigger_function', 'trigger_custom_function', 'state_trigger_custom_function']
const WRITING = new Set<string>(Object.values(WRITERS).flat())

/** The storages into which a block writes: those that are wired to it, or else those that it names itself. */
const storagesOf = (block: ActionRecord, blocks: Blocks): readonly string[] =>
  (WRITING.has(block.type) && wiredStorages(block, blocks)) || block.storages || []

/** Words and icons for parts of a type's name. The first part that the name contains counts. */
const VERBS: readonly (readonly [part: string, verb: string, icon: Component])[] = [
  ['update_documents', 'Update many:', FilePen],
  ['update', 'Update:', FilePen],
  ['create', 'Create:', FilePlus2],
  ['remove_documents', 'Remove many:', FileX2],
  ['remove', 'Remove:', FileX2],
  ['restore', 'Restore:', ArchiveRestore],
]

/** The sections in their order. A block can stand in several. */
export const SECTIONS: readonly Section[] = [
  {
    key: 'invalid',
    title: 'Issues',
    icon: TriangleAlert,
    warns: true,
    holds: ({ isFaulty }) => isFaulty,
    words: ({ type }) => ({ icon: TriangleAlert, text: type }),
  },
  {
    key: 'deprecated',
    title: 'Deprecated',
    icon: History,
    warns: true,
    isFoldedFirst: true,
    holds: ({ block, definition }) => (definition ? definition.deprecated === true : block.type !== 'group'),
    words: ({ type }) => ({ icon: History, text: type }),
  },
  {
    key: 'api',
    title: 'Endpoints',
    icon: Plug,
    holds: ({ block, definition }) => definition !== undefined && block.type.startsWith('on_startup_'),
    words: (block, blocks) => ({ method: methodOf(block.type), text: pathOf(block, blocks) || '/' }),
  },
  {
    key: 'pages',
    title: 'Pages',
    icon: AppWindow,
    holds: ({ block }) => PAGE_TYPES.includes(block.type),
    words: ({ event }) => ({ text: event || 'Unnamed' }),
  },
  {
    key: 'trigger_event',
    title: 'Events',
    icon: Radio,
    isFoldedFirst: true,
    holds: ({ block }) => block.type === 'storage_event',
    words: ({ event, storages }) => ({
      text: event || 'Unnamed',
      tip: [event, storages?.join(', ')].filter(Boolean).join(': '),
    }),
  },
  {
    key: 'functions',
    title: 'Functions',
    icon: SquareFunction,
    isFoldedFirst: true,
    holds: ({ block }) => FUNCTIONS.includes(block.type),
    words: ({ event, is_public }) => ({ icon: is_public ? Globe : Lock, text: event || 'Unnamed' }),
  },
  {
    key: 'document_actions',
    title: 'Documents',
    icon: Files,
    isFoldedFirst: true,
    holds: ({ block }) => WRITING.has(block.type),
    words(block, blocks) {
      const [, verb, icon] = VERBS.find(([part]) => block.type.includes(part)) ?? []
      return { icon, verb, text: storagesOf(block, blocks).join(', ') || '?' }
    },
  },
]

/** A block with the texts in which the search looks, in small letters. */
interface Entry {
  readonly block: ActionRecord
  readonly name: string
  readonly storages: string
}
export type Entries = ReadonlyMap<Section, readonly Entry[]>

export function sortIntoSections(
  blocks: Blocks,
  types: Readonly<Record<string, ActionTypeDefinition>>,
  isFaulty: (guid: string) => boolean,
): Entries {
  const entries = new Map(SECTIONS.map((section) => [section, [] as Entry[]]))
  for (const block of blocks.values()) {
    const judged = { block, definition: types[block.type], isFaulty: isFaulty(block._meta.guid) }
    const name = folded(textOf(block.event) || block.type)
    const entry = { block, name, storages: folded(storagesOf(block, blocks).join(' ')) }
    for (const [section, held] of entries) if (section.holds(judged)) held.push(entry)
  }
  for (const held of entries.values()) held.sort((one, other) => one.name.localeCompare(other.name))
  return entries
}

export interface ListedSection {
  readonly section: Section
  readonly blocks: readonly ActionRecord[]
}

/** The sections with the blocks that fit the typed text. */
export function listed(entries: Entries, typed: string): ListedSection[] {
  const wanted = folded(typed)
  return [...entries].flatMap(([section, held]) => {
    const found = held.filter(({ name, storages }) => name.includes(wanted) || storages.includes(wanted))
    const isListed = found.length > 0 || (section.warns && !wanted)
    return isListed ? { section, blocks: found.map(({ block }) => block) } : []
  })
}
