import { Logger } from '../events/logger'

declare global {
  interface Window {
    /** "<type>_main" and "<type>_50d" -> "r, g, b": what the editor, its blocks and popups draw with. */
    type_colors: Record<string, string>
    /** The types that are offered as colours of blueprint tags. */
    pin_draw_types: string[]
  }
}

/** One colour for each kind of block and value; the order is that of the tag colours. */
const newBlockColors: Record<string, string> = {
  aggregation: '#9333ea',
  anthropictool: '#d97757',
  anthropicschema: '#0d9488',
  anthropicmemory: '#b45309',
  array: '#f59e0b',
  attributes: '#ca8a04',
  clickevent: '#e11d48',
  comment_chat: '#133a81',
  component: '#fde047',
  condition: '#ef4444',
  private_function: '#e11d48',
  connection: '#38bdf8',
  content: '#0284c7',
  datatablefilter: '#06b6d4',
  iteratestate: '#06b6d4',
  statedatatablefilter: '#06b6d4',
  date: '#0891b2',
  document: '#ca8a04',
  'execute-function': '#2563eb',
  execute_function: '#2563eb',
  inpinfunction: '#2563eb',
  fielddefinitions: '#c026d3',
  fieldfunctions: '#8b5cf6',
  fieldvalidation: '#c084fc',
  file: '#a855f7',
  function: '#2563eb',
  trigger: '#2563eb',
  generalevent: '#e11d48',
  inputevent: '#e11d48',
  onevent: '#e11d48',
  stateevents: '#e11d48',
  'geo-point': '#93c5fd',
  geo_point: '#93c5fd',
  mutations: '#ea580c',
  number: '#22d3ee',
  object: '#fbbf24',
  payments: '#38bdf8',
  query: '#c026d3',
  requirement: '#c026d3',
  scope: '#a3e635',
  sound: '#84cc16',
  state: '#2dd4bf',
  storage: '#0284c7',
  stylesheet: '#4338ca',
  styling: '#4338ca',
  template: '#ec4899',
  transaction: '#38bdf8',
  uiattributes: '#ca8a04',
  uiclass: '#3b82f6',
  uicomponent: '#fde047',
  uicomponents: '#fde047',
  uistyle: '#7c3aed',
  user: '#facc15',
  value: '#22c55e',
  zpl: '#ea580c',
}

/** The softer colours that the editor's menu offers, in an order of their own. */
const oldBlockColors: Record<string, string> = {
  aggregation: '#c53deb',
  anthropictool: '#d97757',
  anthropicschema: '#0d9488',
  anthropicmemory: '#b45309',
  array: '#eba53d',
  attributes: '#3debb9',
  clickevent: '#eb3d51',
  comment_chat: '#133a81',
  component: '#e6c10a',
  condition: '#ff2144',
  private_function: '#f5585e',
  connection: '#3dcbeb',
  content: '#3deb9f',
  datatablefilter: '#3d97eb',
  statedatatablefilter: '#3d97eb',
  date: '#7bd4d1',
  document: '#693deb',
  'execute-function': '#417aea',
  execute_function: '#417aea',
  inpinfunction: '#417aea',
  fielddefinitions: '#3dc2eb',
  fieldfunctions: '#3debb1',
  fieldvalidation: '#9f3deb',
  file: '#bf3deb',
  function: '#3d7aeb',
  generalevent: '#eb3d51',
  'geo-point': '#3db1eb',
  geo_point: '#3db1eb',
  inputevent: '#eb3d51',
  mutations: '#fa6d1b',
  number: '#4ddee8',
  object: '#fae03f',
  onevent: '#eb3d51',
  stateevents: '#eb3d51',
  payments: '#3debd9',
  query: '#eb3dce',
  requirement: '#b93deb',
  scope: '#ceeb3d',
  sound: '#bfeb3d',
  state: '#3deba6',
  storage: '#3d9aeb',
  stylesheet: '#3d5aeb',
  styling: '#3d3deb',
  template: '#eb3de5',
  transaction: '#3dc5eb',
  uiattributes: '#f0c10a',
  uiclass: '#096278',
  uicomponent: '#f0c10a',
  uicomponents: '#f0c10a',
  uistyle: '#943deb',
  user: '#edcb74',
  value: '#5fde6a',
  zpl: '#eb693d',
  iteratestate: '#06b6d4',
}

const NOT_FOR_TAGS = new Set([
  'execute-function',
  'flow',
  'uicomponents',
  'component',
  'stylesheet',
  'sound',
  'generalevent',
  'inputevent',
  'clickevent',
  'mutations',
])

const log = new Logger('App')

export function setPinColors(target: Pick<Window, 'type_colors' | 'pin_draw_types'> = window): void {
  const isNew = getBlockSetting() === 'high-contras'
  const colors = isNew ? newBlockColors : oldBlockColors
  const base = isNew ? 32 : 0
  target.pin_draw_types = Object.keys(colors).filter((type) => !NOT_FOR_TAGS.has(type))
  target.type_colors = {}
  for (const [type, color] of Object.entries(colors)) {
    target.type_colors[`${type}_main`] = mix(color, 0.62, base)
    target.type_colors[`${type}_50d`] = mix(color, 0.4, base)
  }
  log.info(`[Block Colors] Using ${isNew ? 'new' : 'old'} color style`)
}

/** The operator's choice of colours. Stored settings misspell "high-contrast", so the code does, too. */
function getBlockSetting(): string {
  return localStorage.getItem('settings:blueprint:block') ?? 'high-contras'
}

function mix(color: string, share: number, base: number): string {
  return [1, 3, 5].map((at) => share * parseInt(color.slice(at, at + 2), 16) + (1 - share) * base).join(', ')
}
