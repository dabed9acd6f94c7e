import type { SettingRow } from '../setting-lines'
import { chosenOr, filledEntries, neededOr } from './line-texts'
import { isEndpoint, isNamedFunction, isPageAction } from './type-groups'

/** Lines for the name, address or event by which a block is reached. */
export const ADDRESS_ROWS: readonly SettingRow[] = [
  {
    shown: ({ block }) => block.type === 'email_event',
    lines: ({ block }) => ({ ...neededOr(block.event, 'Provide e-mail'), tap: { popup: 'emailEvent' } }),
  },
  {
    shown: ({ block }) => block.type === 'dobotconnection_move_joint',
    lines: () => ({ text: 'get current coordinates', tap: { popup: 'dobotCoordinates' } }),
  },
  {
    shown: ({ block }) => block.type === 'state_flow_modal',
    lines: ({ block }) => ({ ...neededOr(block.event, 'Provide modal identifier'), tap: { popup: 'modalEvent' } }),
  },
  {
    shown: ({ definition }) => definition.custom_values === true,
    lines: () => ({ icon: 'plus', text: 'New entry', isLabel: true, tap: { popup: 'addValueModal' } }),
  },
  {
    shown: ({ block }) => block.type === 'fieldvalidation_filetype',
    lines: ({ block: { fields } }) => ({
      text: `Select types (${filledEntries(fields).length})`,
      isLabel: true,
      tap: { popup: 'filetype' },
    }),
  },
  {
    shown: ({ block }) => block.oauth_access_token && !block.bridge_info,
    lines: () => ({ icon: 'check', text: 'Connected', isLabel: true, tap: { command: 'grantAccess' } }),
  },
  {
    shown: ({ definition }) => definition.choose_system_setting === true,
    lines: ({ block }) => ({
      icon: 'pencil',
      ...neededOr(block.system_setting_key, 'Select System Setting'),
      tap: { popup: 'systemsetting' },
    }),
  },
  {
    shown: ({ block }) => isNamedFunction(block),
    lines: ({ block }) => ({ icon: 'pencil', ...chosenOr(block.event, 'none'), tap: { popup: 'functionname' } }),
  },
  {
    shown: ({ block }) => block.type === 'web_action',
    lines: ({ block }) => ({
      icon: 'pencil',
      ...chosenOr(block.event, 'no name given'),
      tap: { popup: 'webActionName' },
    }),
  },
  {
    shown: ({ block }) => isPageAction(block) || isEndpoint(block),
    lines: ({ block }) => ({ icon: 'pencil', ...chosenOr(block.event, 'no url given'), tap: { popup: 'url' } }),
  },
  {
    shown: ({ block }) => isPageAction(block),
    lines: ({ block: { l10n } }) => ({
      icon: 'languages',
      ...chosenOr(l10n && `${filledEntries(l10n).length} localizations`, 'no localization'),
      tap: { popup: 'urlLocalization' },
    }),
  },
  {
    shown: ({ block }) => isEndpoint(block),
    lines: ({ block }) => ({ icon: 'git-branch', ...chosenOr(block.version, 'v1'), tap: { popup: 'version' } }),
  },
  {
    shown: ({ block }) => isEndpoint(block) && block.type !== 'on_startup_register_uri_file',
    lines: ({ block }) => {
      const { rate_limit_max_requests: most, rate_limit_timeframe: seconds } = block
      const isLimited = block.enable_rate_limit === true && Number(most) > 0 && Number(seconds) > 0
      const throttle = block.enable_throttle === true && block.throttle_type
      return [
        {
          icon: 'timer',
          ...chosenOr(isLimited && `${most} in ${seconds} seconds`, 'No rate limit'),
          tap: { popup: 'rate_limit' },
        },
        {
          ...chosenOr(throttle && `Throttle / lock with type ${throttle}`, 'No throttle (lock & wait)'),
          tap: { popup: 'throttle' },
        },
      ]
    },
  },
  {
    shown: ({ block }) => block.type === 'uicomponent_element_event',
    lines: ({ block }) => ({ icon: 'pencil', ...chosenOr(block.event, 'none'), tap: { popup: 'elementEvent' } }),
  },
  {
    shown: ({ block }) => block.type.includes('_define_reference') || block.type === 'date_out_pin_reference',
    lines: ({ block }) => ({ icon: 'pencil', ...chosenOr(block.value, '-'), tap: { popup: 'referenceAdd' } }),
  },
  {
    shown: ({ block }) => block.type.includes('_use_reference'),
    lines: ({ block }) => ({ icon: 'pencil', ...chosenOr(block.value, '-'), tap: { popup: 'referenceSelector' } }),
  },
  {
    shown: ({ block }) => block.type === 'fielddefinitions_get_single_dynamic',
    lines: ({ block }) => ({
      icon: 'pencil',
      ...chosenOr(block.bp_field_type, '-'),
      isLabel: true,
      tap: { popup: 'bpfieldsType' },
    }),
  },
]
