import { PAGE_TYPES, WEB_RENDER_TYPES } from '#core/blueprints/page-types'
import type { ActionRecord } from '../records'

type Typed = Pick<ActionRecord, 'type'>

const oneOf =
  (...types: readonly string[]) =>
  ({ type }: Typed): boolean =>
    types.includes(type)

export const isPageAction = oneOf(...PAGE_TYPES)
export const supportsStoredTemplate = oneOf(...WEB_RENDER_TYPES)
export const supportsTemplate = oneOf(
  'function_email_postmark',
  'function_email_queue_postmark',
  'state_render_page',
  'postmarkconnection_send_email',
  'relaymailconnection_send_email',
  'template_document',
  'web_render',
)
export const isNamedFunction = oneOf('trigger_custom_function', 'state_trigger_custom_function')
/** Blocks that are shown in an outlet of a page, although they are no components. */
export const isOverlay = oneOf('uicomponent_modal', 'uicomponent_modal_default', 'uicomponent_notification')
export const isEndpoint = ({ type }: Typed): boolean => type.startsWith('on_startup_register_uri_')
export const isComponent = ({ type }: Typed): boolean => type.startsWith('component_')

/** Blocks that start a flow. */
export const isEventAction = oneOf(
  'email_event',
  'event',
  'uicomponent_page',
  'state_page',
  'state_flow_modal',
  'state_flow_component',
  'on_startup_register_uri_file',
  'on_startup_register_uri_delete',
  'on_startup_register_uri_get',
  'on_startup_register_uri_patch',
  'on_startup_register_uri_post',
  'on_startup_register_uri_put',
  'schedule_repeating_event',
  'storage_event',
  'system_event_startup',
  'trigger_custom_function',
  'state_trigger_custom_function',
  'trigger_function',
  'uicomponent_element_event',
  'state_event_page_contextmenu',
  'state_event_page_load',
  'state_event_modal_close',
  'web_page',
  'web_action',
)
