import { textOf } from '#libs/values'
import { having } from '../callers/find-blocks'
import type { ActionRecord } from '../../model/records'
import { filledEntries } from '../../model/setting-rows/line-texts'

/** A popup that lists the blocks which use its own. */
export interface Usage {
  heading(block: ActionRecord): string
  /** The cluster's search for these blocks. */
  bool(block: ActionRecord): object
  /** The text if there are none. With `done` it is the beginning of a sentence. */
  nobody(block: ActionRecord): string
  /** The verb in "... is not being called from anywhere yet." */
  done?: string
  /** Templates call functions too, and most blocks that name a function hand it to another block, which runs it. */
  isOfFunction?: true
  /** A quiet text beside a block's name. */
  note?(block: ActionRecord): string
}

const nameOf = ({ event }: ActionRecord): string => textOf(event)
const guidOf = ({ _meta }: ActionRecord): string => _meta.guid
const either = (...should: readonly object[]) => ({ bool: { minimum_should_match: 1, should } })

const isModal = ({ type }: ActionRecord): boolean => type === 'state_flow_modal'
/** Fields that may name the function. Some blocks call several, each in a slot of its own. */
const slotsOf = (block: ActionRecord) => (isModal(block) ? ['modal'] : ['function', 'selected_functions'])

export const USAGES: Readonly<Record<string, Usage>> = {
  functionOverview: {
    heading: (block) => (nameOf(block) ? `${isModal(block) ? 'Modal' : 'Function'}: ${nameOf(block)}` : 'Overview'),
    bool: (block) => ({
      must: [either(...slotsOf(block).map((slot) => having(`${slot}._meta.guid`, [guidOf(block)])))],
    }),
    nobody: (block) => `${slotsOf(block)[0]}: ${nameOf(block)}`,
    done: 'called',
    isOfFunction: true,
  },
  apiOverview: {
    heading: (block) => `API: ${nameOf(block)}`,
    bool: (block) => ({
      must: [having('api.action_guid', [guidOf(block)])],
      must_not: [{ term: { '_meta.guid.keyword': { value: guidOf(block) } } }],
    }),
    nobody: (block) => `API: ${nameOf(block)}`,
    done: 'called',
    note: ({ type }) => type,
  },
  pageInternalRedirects: {
    heading: (block) => `Internal redirects for: ${nameOf(block)}`,
    // Redirects are found by name and by guid, since the page may have been renamed.
    bool: (block) => ({
      must: [
        { term: { 'type.keyword': { value: 'inpinfunction_redirect_page' } } },
        either(having('page.event', [nameOf(block)]), having('page.action_guid', [guidOf(block)])),
      ],
    }),
    nobody: (block) => `Page: ${nameOf(block)}`,
    done: 'redirected to',
    note: ({ type }) => type,
  },
  triggerEventsOverview: {
    heading: () => 'Trigger events',
    bool: (block) => ({
      must: [
        { term: { 'type.keyword': { value: 'storage_event' } } },
        having('storages', filledEntries(block.storages)),
      ],
    }),
    nobody: (block) => `Could not find any trigger events for ${filledEntries(block.storages).join(', ')}`,
  },
}

/** The guid of the block that runs the function which this one names. */
export const executorOf = ({ in_pins }: ActionRecord): string =>
  in_pins.find(({ type, action_guid }) => type === 'execute_function' && action_guid)?.action_guid ?? ''
