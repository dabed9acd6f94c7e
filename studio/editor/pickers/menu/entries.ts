import { DOCUMENTATION_URL } from '#libs/product'
import { textOf } from '#libs/values'
import type { PinChange } from '../../model/pin-changes'
import type { ActionRecord } from '../../model/records'
import type { SettingContext, Tap } from '../../model/setting-lines'
import { filledEntries } from '../../model/setting-rows/line-texts'
import { isComponent, isEventAction, isNamedFunction, isOverlay } from '../../model/setting-rows/type-groups'

export interface MenuEntry {
  readonly text: string
  readonly tap: Tap
  /** A longer explanation, where the text alone says too little. */
  readonly title?: string
}

const ICON_SEARCH = 'https://fontawesome.com/search'

/** Switches a function between public and private. The blocks that call it are updated too. */
const switchPrivatePublic: PinChange = ({ block }) => [{ ...block, is_public: !block.is_public }]

const disconnectOAuth: PinChange = ({ block }) => {
  const { oauth_access_token: _access, oauth_refresh_token: _refresh, oauth_host: _host, ...rest } = block
  return [rest as ActionRecord]
}

const canSortPins = ({ block, definition }: SettingContext): boolean =>
  (definition.add_custom_in_pins === true && filledEntries(block.custom_pins).length > 1) ||
  (definition.add_custom_out_pins === true && filledEntries(block.custom_out_pins).length > 1)

const opens = (address: string): Tap => ({ command: 'openAddress', argument: address })

function documentationOf({ block: { type }, definition: { base_group } }: SettingContext): string {
  if (type === 'value_default_icon') return ICON_SEARCH
  return base_group ? `${DOCUMENTATION_URL}/block-types/${[base_group, type].map(encodeURIComponent).join('/')}` : ''
}

/** The entries in a block's menu, in this order. */
export function menuEntries(context: SettingContext): MenuEntry[] {
  const { block, definition } = context
  const { type } = block
  const isFunction = isNamedFunction(block)
  const isPage = type === 'uicomponent_page'
  const usesModal = ['inpinfunction_select_modal', 'function_execute_state_modal'].includes(type)
  const template = textOf(block.template_name)
  const setsOutlet = isComponent(block) || isOverlay(block) || definition.set_outlet === true
  const documentation = documentationOf(context)
  const service = textOf(definition.service_documentation)

  const rows: readonly (readonly [isShown: unknown, text: string, tap: Tap, title?: string])[] = [
    [type === 'state_flow_modal', 'view calls', { popup: 'functionOverview' }],
    [type.startsWith('on_startup_register_'), "api's", { popup: 'apiOverview' }],
    [type === 'state_page', 'View calls', { popup: 'pageInternalRedirects' }],
    [block.is_removed, 'undo', { command: 'undoRemoveItem' }],
    [isFunction, 'view functions', { popup: 'functionOverview' }],
    [isFunction, 'function description', { popup: 'functionDescription' }],
    [type.startsWith('on_startup_register_uri'), 'api documentation', { popup: 'apiDocumentation' }],
    [usesModal, 'view description', { popup: 'modalDescription' }],
    [type === 'state_flow_modal', 'description', { popup: 'modalDescription' }],
    [block.function?._meta?.guid, 'function', { command: 'goToFunction' }, 'Go to function'],
    [type === 'storage' && filledEntries(block.storages).length, 'storages events', { popup: 'triggerEventsOverview' }],
    // Settings that the block shows without a line of their own to press.
    [type === 'storage_event', 'event', { popup: 'storageEventType' }, 'Select a storage event type'],
    [isComponent(block), 'attributes', { popup: 'uicomponentsAttributes' }],
    [definition.requires_outlet, 'outlet', { popup: 'outlet' }],
    [setsOutlet, 'outlet', { popup: 'uicomponentsOutlet' }],
    [!type.includes('_line_stop'), 'revisions', { command: 'showHistory' }],
    [canSortPins(context), 'edit pin sorting', { popup: 'pinSort' }],
    [isFunction, block.is_public ? 'make private' : 'make public', { change: switchPrivatePublic }],
    [
      isPage || type === 'state_render_page',
      template ? `Template: ${template}` : 'Set Template',
      { popup: 'template' },
    ],
    [isPage, `Scopes (${filledEntries(block.scopes).length})`, { popup: 'scopes' }],
    [isPage, textOf(block.language) || 'Set default language', { popup: 'language' }],
    [isEventAction(block), 'play simulation', { popup: 'simulationsettings' }],
    [block.oauth_access_token, 'Disconnect oAuth', { change: disconnectOAuth }],
    [documentation, 'documentation', opens(documentation)],
    [service, `${definition.base_group} documentation`, opens(service)],
  ]
  return rows.flatMap(([isShown, text, tap, title]) => (isShown ? { text, tap, title } : []))
}
