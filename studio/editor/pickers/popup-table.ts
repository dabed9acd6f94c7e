import { defineAsyncComponent, type AsyncComponentLoader, type Component } from 'vue'
import ActionJson from './ActionJson.vue'
import AddValueToArray from './AddValueToArray.vue'
import { CONTENT_POPUPS } from './components/content-counts'
import ActionMenu from './menu/ActionMenu.vue'
import { TEXT_POPUPS } from './text/text-popups'
import TextPopup from './text/TextPopup.vue'
import { OpenTemplate } from './web/template-window'

const loaders: AsyncComponentLoader[] = []

/** A component that is loaded later. Most blueprints open few popups, so the first picture doesn't wait for them. */
function later(load: AsyncComponentLoader): Component {
  let loading: ReturnType<AsyncComponentLoader> | undefined
  // The file is loaded once: asking again would take longer than the next letter typed.
  const once = () => (loading ??= load())
  loaders.push(once)
  return defineAsyncComponent(once)
}

/** Loads all popups ahead, so that one opens at the press and takes the letters that follow. */
export const loadPopups = (): Promise<unknown> => Promise.allSettled(loaders.map((load) => load()))

const contentCount = later(() => import('./components/ContentCount.vue'))
const functionSelector = later(() => import('./functions/FunctionSelector.vue'))
const limit = later(() => import('./limits/LimitPopup.vue'))
const PagePicker = later(() => import('./page/PagePicker.vue'))
const UsagePopup = later(() => import('./usage/UsagePopup.vue'))

/**
 * The popups that a block opens, by popup type. Rooms above add theirs to `popups.table`. Each popup gets its block's
 * record as `action`, its own `type`, and as `payload` what it was opened for. It emits `toggle` to close, and takes
 * everything else from `useEditor()`. A type without a line here opens nothing.
 */
export const POPUPS: Readonly<Record<string, Component>> = {
  ...Object.fromEntries(Object.keys(TEXT_POPUPS).map((type) => [type, TextPopup])),
  actionMenu: ActionMenu,
  actionJSON: ActionJson,
  simulation: ActionJson,
  pinAdd: later(() => import('./pins/PinAdd.vue')),
  pinSort: later(() => import('./pins/PinSortModal.vue')),
  addValueModal: AddValueToArray,
  page: PagePicker,
  api: PagePicker,
  functionOverview: UsagePopup,
  apiOverview: UsagePopup,
  pageInternalRedirects: UsagePopup,
  triggerEventsOverview: UsagePopup,
  storageEventType: later(() => import('./storage-event/StorageEventType.vue')),
  storages: later(() => import('./storage/StoragesSelector.vue')),
  function: functionSelector,
  state_function: functionSelector,
  modal: later(() => import('./functions/ModalSelector.vue')),
  outlet: later(() => import('./functions/OutletSelector.vue')),
  rate_limit: limit,
  throttle: limit,
  device: later(() => import('./devices/DeviceSelector.vue')),
  dobotCoordinates: later(() => import('./devices/DobotCoordinates.vue')),
  translationHelp: later(() => import('./translations/TranslationHelp.vue')),
  assetSelector: later(() => import('./values/AssetSelector.vue')),
  custom_component: later(() => import('./values/CustomComponentSelector.vue')),
  datatableFilter: later(() => import('./values/DatatableFilter.vue')),
  filetype: later(() => import('./values/FiletypeSelector.vue')),
  rediskey: later(() => import('./values/RedisKeySelector.vue')),
  referenceAdd: later(() => import('./values/ReferenceAdd.vue')),
  referenceSelector: later(() => import('./values/ReferenceSelector.vue')),
  scopes: later(() => import('./values/ScopesSelector.vue')),
  systemsetting: later(() => import('./values/SystemsettingsSelector.vue')),
  variables: later(() => import('./values/VariableSelector.vue')),
  template: later(() => import('./web/TemplateSelector.vue')),
  webTemplateEditor: OpenTemplate,
  webActionName: later(() => import('./web/WebActionName.vue')),
  url: later(() => import('./web/UrlPopup.vue')),
  urlLocalization: later(() => import('./web/UrlLocalization.vue')),
  ...Object.fromEntries(Object.keys(CONTENT_POPUPS).map((type) => [type, contentCount])),
  uicomponentsClassFontawesome: later(() => import('./components/IconClass.vue')),
  uicomponentsStyles: later(() => import('./components/CustomStyles.vue')),
  fieldvalidation: later(() => import('./validation/FieldValidation.vue')),
  bpfields: later(() => import('./fields/BpfieldsSelector.vue')),
  bpfieldsType: later(() => import('./fields/BpfieldsType.vue')),
  copyFields: later(() => import('./fields/CopyFieldsSelector.vue')),
  type: later(() => import('./fields/TypeSelector.vue')),
  uicomponentsAttributes: later(() => import('./attributes/AttributesPopup.vue')),
}
