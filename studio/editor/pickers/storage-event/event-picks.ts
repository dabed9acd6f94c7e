import { FilePen, FilePlus, FileX, Save } from '@lucide/vue'
import type { Component } from 'vue'
import type { TypeColors } from '#core/blueprints/block-colors'
import type { Pick } from '../choice/pick'

/** The events for which a flow can wait. `kind` names the colour. */
const EVENTS: readonly { event: string; name: string; text: string; icon: Component; kind: string }[] = [
  {
    event: 'document_saved',
    name: 'On saved',
    icon: Save,
    kind: 'mutations',
    text: 'Triggers when a single document is created or updated',
  },
  {
    event: 'document_updated',
    name: 'On updated',
    icon: FilePen,
    kind: 'object',
    text: 'Triggers when a single document is updated',
  },
  {
    event: 'document_created',
    name: 'On created',
    icon: FilePlus,
    kind: 'value',
    text: 'Triggers when a single document is created',
  },
  {
    event: 'document_removed',
    name: 'On removed',
    icon: FileX,
    kind: 'condition',
    text: 'Triggers when a single document is removed',
  },
]

export const eventPicks = (
  words: string,
  current: string | undefined,
  colors: TypeColors,
  choose: (event: string) => unknown,
): Pick[] =>
  EVENTS.filter(({ name }) => name.toLowerCase().includes(words.trim().toLowerCase())).map(
    ({ event, name, text, icon, kind }): Pick => ({
      key: event,
      icon,
      color: colors[`${kind}_main`],
      name,
      text,
      choose: () => choose(event),
      isChosen: event === current,
    }),
  )
