import { defineAsyncComponent, h, reactive, shallowRef } from 'vue'
import type { Foundation } from '../../foundation'
import { createLifetime } from '../../lifetime'
import type { ActionRecord } from '../../model/records'

export type TriggersOptions = Pick<Foundation, 'hub' | 'notify' | 'panels'>

const StorageEventTriggers = defineAsyncComponent(() => import('./StorageEventTriggers.vue'))

/** Shows which blocks of the cluster make a storage event happen. */
export function createTriggers({ hub, notify, panels }: TriggersOptions) {
  const lifetime = createLifetime()
  const shown = shallowRef<ActionRecord | null>(null)
  /** The blueprints that the operator has folded, for as long as the page lives. */
  const folded = reactive(new Set<string>())

  lifetime.follow(hub, 'modals:blueprints:storage-event-triggers', ({ action }) => {
    const isComplete = action.event && action.storages?.length
    if (isComplete) shown.value = action
    else notify({ text: 'Choose an event and a storage for this block first.', tone: 'yellow' })
  })

  const onClose = () => void (shown.value = null)
  panels.push({
    component: () =>
      shown.value && h(StorageEventTriggers, { key: shown.value._meta.guid, action: shown.value, folded, onClose }),
    shown: () => shown.value,
  })
  return { dispose: lifetime.dispose }
}
