import { typingKeyReplacer } from '#components/format/texts'
import { fieldOf, chosenOr, filledEntries, neededOr } from './line-texts'
import type { SettingRow } from '../setting-lines'
import { isComponent, isEndpoint, isOverlay, isPageAction } from './type-groups'

const opensCode: Pick<SettingRow, 'lines'> = {
  lines: () => ({ icon: 'pencil', text: 'Edit', isLabel: true, tap: { command: 'openCodeEditor' } }),
}
const editsComponent = (identifier: string) =>
  ({ icon: 'pencil', text: 'Edit', isLabel: true, tap: { command: 'openReactEditor', argument: identifier } }) as const

const REACT = 'state_react_'
/** The block type that shows the cluster's time zone. */
export const SHOWS_TIMEZONE = 'date_currentdate'

/** Lines for the parts of the cluster with which a block works, and for its place on a page. */
export const CHOICE_ROWS: readonly SettingRow[] = [
  {
    shown: ({ block, definition }) =>
      ['storage', 'storage_event'].includes(block.type) || definition.require_storage_selector,
    lines: ({ block }) => ({
      icon: 'database',
      ...neededOr(filledEntries(block.storages).join(', '), 'Select Storage'),
      tap: { popup: 'storages' },
    }),
  },
  {
    shown: ({ block }) => block.type === 'storage_event',
    lines: () => ({
      icon: 'git-branch',
      text: 'View triggering actions',
      isLabel: true,
      tap: { command: 'showStorageEventTriggers' },
    }),
  },
  {
    shown: ({ definition }) => definition.require_page_selector,
    lines: ({ block }) => ({
      icon: 'page',
      ...neededOr(fieldOf(block.page, 'event'), 'Select page'),
      isLabel: true,
      tap: { popup: 'page' },
    }),
  },
  {
    shown: ({ definition }) => definition.require_device_selector,
    lines: ({ block: { device } }) => {
      const [id, room] = [fieldOf(device, 'id'), fieldOf(device, 'room')]
      const name = id && [fieldOf(device, 'name') || id, room].filter(Boolean).join(' · ')
      return { ...chosenOr(name, 'Select device'), isLabel: true, tap: { popup: 'device' } }
    },
  },
  {
    shown: ({ definition }) => definition.require_custom_component_selector,
    lines: ({ block }) => ({
      ...neededOr(fieldOf(block.custom_component, 'name'), 'Select component'),
      isLabel: true,
      tap: { popup: 'custom_component' },
    }),
  },
  { shown: ({ block }) => ['value_code_editor', 'state_code_editor'].includes(block.type), ...opensCode },
  {
    shown: ({ definition }) => definition.require_api_selector,
    lines: ({ block }) => ({
      ...neededOr(fieldOf(block.api, 'event'), 'Select API'),
      isLabel: true,
      tap: { popup: 'api' },
    }),
  },
  {
    shown: ({ definition }) => definition.require_redis_key_selector,
    lines: ({ block: { redis_key } }) => ({
      ...neededOr(typeof redis_key === 'string' && typingKeyReplacer(redis_key), 'Select redis key'),
      isLabel: true,
      tap: { popup: 'rediskey' },
    }),
  },
  {
    shown: ({ block }) => block.type === 'user_current',
    lines: () => ({ icon: 'user', text: 'Select User to Simulate', isLabel: true, tap: { popup: 'usersimulation' } }),
  },
  {
    shown: ({ block, definition }) =>
      definition.requires_outlet || (block.outlet && (isComponent(block) || isOverlay(block))),
    lines: ({ block, definition }) => ({
      icon: 'plug',
      ...neededOr(block.outlet, 'no outlet given'),
      tap: { popup: definition.requires_outlet ? 'outlet' : 'uicomponentsOutlet' },
    }),
  },
  {
    shown: ({ block }) => isPageAction(block),
    lines: () => ({ icon: 'eye', text: 'View', isLabel: true, tap: { command: 'visitURL' } }),
  },
  {
    shown: ({ block }) => block.type.startsWith(REACT),
    lines: ({ block }) => editsComponent(block.type.slice(REACT.length)),
  },
  {
    shown: ({ block }) =>
      block.type === 'iteratestate_component' && fieldOf(block.custom_component, 'component_identifier'),
    lines: ({ block }) => editsComponent(fieldOf(block.custom_component, 'component_identifier')),
  },
  {
    shown: ({ block }) => isEndpoint(block),
    lines: () => ({ icon: 'clipboard', text: 'copy url', isLabel: true, tap: { command: 'copyURL' } }),
  },
  {
    shown: ({ block }) => block.type === SHOWS_TIMEZONE,
    lines: ({ timezone = 'UTC' }) => ({
      icon: 'globe',
      text: `Timezone: ${timezone}`,
      isLabel: true,
      tap: { command: 'openClusterSettings' },
    }),
  },
  {
    shown: ({ block: { type }, definition }) =>
      definition.requires_translation || /^(value|component)_translate.*_key$/.test(type),
    lines: ({ block }) => ({
      icon: 'languages',
      ...chosenOr(block.value, 'Translation: Key'),
      isLabel: true,
      tap: { popup: 'translationHelp' },
    }),
  },
  {
    shown: ({ block }) => block.type === 'component_img_asset',
    lines: ({ block }) => ({
      ...chosenOr(block.event, 'Select asset'),
      isLabel: true,
      tap: { popup: 'assetSelector' },
    }),
  },
]
