import { addSwitchCase } from '../../model/pin-changes'
import type { ActionRecord } from '../../model/records'
import type { Fields } from '../block-change'
import { movedForOutlet } from '../outlet-line'
import { pathOf } from '../web/paths'

/** A popup that sets one text of a block. */
export interface TextPopup {
  readonly heading: string
  readonly label: string
  readonly hint?: string
  readonly placeholder?: string
  /** Whether the text has several lines, so that Enter begins a new one. */
  readonly isLong?: boolean
  /** Corrects the text when the field is left. */
  readonly tidy?: (text: string) => string
  readonly read: (block: ActionRecord) => unknown
  /** The fields to change, of which undefined ones are removed. Null: this text can't be saved. */
  readonly save: (text: string, blueprint: { namespace?: string }, block: ActionRecord) => Fields | null
  /** The field that a button removes, as saving an empty text does. */
  readonly removable?: string
  /** The only type of block on which the text can be edited. Others show it. */
  readonly editedOn?: string
  /** The guid of another block, whose text is shown if this one has none. */
  readonly readFrom?: (block: ActionRecord) => string | undefined
}

/** A typed text as a function's name. It is part of addresses: small letters, digits, "-" and "_". */
export const functionName = (text: string): string =>
  text
    .replaceAll(' ', '-')
    .replace(/[^\w-]/g, '')
    .toLowerCase()

const event = {
  read: (block) => block.event,
  save: (text) => ({ event: text }),
} satisfies Partial<TextPopup>

const description = {
  placeholder: '...',
  isLong: true,
  read: (block) => block.description,
  save: (text) => (text ? { description: text } : null),
} satisfies Partial<TextPopup>

/** The popups for one text, by popup type. */
export const TEXT_POPUPS: Readonly<Record<string, TextPopup>> = {
  functionname: {
    heading: 'Name your function',
    label: 'Name',
    hint: 'Name your function',
    placeholder: 'Function name',
    tidy: functionName,
    read: (block) => block.original_event || block.event,
    save(text, { namespace }) {
      const name = functionName(text)
      if (!name) return null
      return namespace
        ? { original_event: name, event: `${namespace}.${name}` }
        : { original_event: undefined, event: name }
    },
  },
  functionDescription: {
    ...description,
    heading: 'Explain your function',
    label: 'Description',
    placeholder: 'Function description',
  },
  apiDocumentation: { ...description, heading: 'Explain your API', label: 'Explanation' },
  modalDescription: {
    ...description,
    heading: 'Explain your modal',
    label: 'Explanation',
    editedOn: 'state_flow_modal',
    readFrom: ({ modal }) => modal?._meta?.guid,
  },
  modalEvent: {
    ...event,
    heading: 'Provide modal identifier',
    label: 'Identifier',
    hint: 'Type identifier',
    placeholder: 'Modal Name',
  },
  elementEvent: {
    ...event,
    heading: 'Enter event name',
    label: 'Name',
    save: (text) => (text ? { event: text.replaceAll(' ', '-').toLowerCase() } : null),
  },
  version: {
    heading: 'Version',
    label: 'version',
    hint: 'Type a version prefix (e.g. v2)',
    placeholder: 'e.g. v2',
    read: (block) => block.version,
    save: (text) => (text ? { version: pathOf(text) } : null),
  },
  emailEvent: {
    ...event,
    heading: 'Provide postmark e-mail',
    label: 'E-mail address to handle',
    hint: 'Type e-mail',
    placeholder: 'orders@example.com',
  },
  language: {
    heading: 'Language',
    label: 'Language for this page',
    hint: 'Set a language for every user on this page to use',
    placeholder: 'Language',
    read: (block) => block.language,
    save: (text) => ({ language: text || undefined }),
    removable: 'language',
  },
  uicomponentsOutlet: {
    heading: 'Custom outlet',
    label: 'Outlet',
    hint: 'A unique identifier for this component',
    placeholder: 'e.g. data-form',
    read: (block) => block.outlet,
    save: (text, _, block) => ({
      outlet: text || undefined,
      sub_outlets: undefined,
      ...(block.type.startsWith('component_') && movedForOutlet(block, text)),
    }),
    removable: 'outlet',
  },
  pinAddSwitch: {
    heading: 'Switch: Add Case',
    label: 'Matching case',
    hint: 'Case with whom the expression should match.',
    placeholder: 'Pin',
    read: () => '',
    save: (text, _, block) => addSwitchCase(block, text),
  },
  groupTitle: {
    heading: 'Change the name of this group',
    label: 'Name',
    read: (block) => block.name,
    save: (text) => ({ name: text }),
  },
}
