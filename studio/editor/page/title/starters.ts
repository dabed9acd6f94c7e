import {
  AppWindow,
  CalendarClock,
  Component,
  Database,
  FileInput,
  Globe,
  PanelTop,
  SquareFunction,
  Webhook,
} from '@lucide/vue'
import type { Component as VueComponent } from 'vue'

export interface Starter {
  readonly title: string
  readonly description: string
  /** The type of the first block. */
  readonly type: string
  readonly icon: VueComponent
}

const PAGES = 'Generate public or internal webpages'
const OLD_PAGES = 'Deprecated: for apps not moved to web pages yet'

/** Purposes that a new blueprint can have on this cluster, which may lack web pages or components. */
export function startersFor({ webPages, uiComponents }: { webPages: boolean; uiComponents: boolean }): Starter[] {
  const pages = webPages ? OLD_PAGES : PAGES
  const starter = (title: string, description: string, type: string, icon: VueComponent) => ({
    title,
    description,
    type,
    icon,
  })
  return [
    ...(webPages
      ? [starter('Build a Web Page', 'Server-rendered public or internal webpages', 'web_page', Globe)]
      : []),
    starter('Build a UI Modal', 'Generate custom UI modals by name', 'state_flow_modal', AppWindow),
    starter('Build a Function', 'Generate custom functions', 'trigger_custom_function', SquareFunction),
    starter('Build an API endpoint', 'Generate custom APIs and responses', 'on_startup_register_uri_get', Webhook),
    starter('Build an API Form', 'Generate internal or public API', 'on_startup_register_uri_post', FileInput),
    starter('Database event', 'Fire automation by create or updated documents', 'storage_event', Database),
    starter('Time based event', 'Fire and repeat automation by time', 'schedule_repeating_event', CalendarClock),
    starter('Build a UI Page', pages, 'state_page', PanelTop),
    ...(uiComponents ? [starter('Build a UI Component Page', pages, 'uicomponent_page', Component)] : []),
  ]
}
