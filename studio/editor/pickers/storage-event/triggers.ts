import { defineAsyncComponent, h, reactive, shallowRef } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import { triggeredBy, triggersOf, type Question } from './questions'

export type TriggersOptions = Pick<Foundation, 'blocks' | 'hub' | 'notify' | 'panels'>

const StorageEventTriggers = defineAsyncComponent(() => import('./StorageEventTriggers.vue'))

/** Shows which blocks of the cluster make a storage event happen, and which events a block makes happen. */
export function createTriggers({ blocks, hub, notify, panels }: TriggersOptions) {
  const lifetime = createLifetime()
  const asked = shallowRef<Question | null>(null)
  /** Guids of blueprints that the operator has folded, until the page ends. */
  const folded = reactive(new Set<string>())

  function ask(question: Question | null, missing: string): void {
    if (question) asked.value = question
    else notify({ text: missing, tone: 'yellow' })
  }
  lifetime.follow(hub, 'modals:blueprints:storage-event-triggers', ({ action }) =>
    ask(triggersOf(action), 'Choose an event and a storage for this block first.'),
  )
  lifetime.follow(hub, 'modals:blueprints:documentaction-overview', ({ action }) =>
    ask(triggeredBy(action, blocks.records), 'Connect a storage to this block first.'),
  )

  const onClose = () => void (asked.value = null)
  panels.push({
    component: () =>
      asked.value && h(StorageEventTriggers, { key: asked.value.guid, question: asked.value, folded, onClose }),
    shown: () => asked.value,
  })
  return { dispose: lifetime.dispose }
}
