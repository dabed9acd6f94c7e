import { textOf } from '#libs/values'
import { AppWindow, Plus } from '@lucide/vue'
import type { ActionRecord } from '../../model/records'
import type { Pick } from '../choice/pick'

interface ModalContext {
  /** The guid of the modal that the block opens. */
  readonly current?: string
  /** The guid of the open blueprint. */
  readonly here?: string
  readonly color?: string
}

interface ModalSteps {
  choose(modal: ActionRecord): unknown
  create(name: string): unknown
}

export function modalPicks(
  found: readonly ActionRecord[],
  text: string,
  { current, here, color }: ModalContext,
  { choose, create }: ModalSteps,
): Pick[] {
  const isNew = text && !found.some(({ event }) => event?.toLowerCase() === text.toLowerCase())
  const offer: Pick = {
    key: 'new',
    kind: 'offer',
    icon: Plus,
    name: text,
    choose: () => create(text),
    text: 'creating as new modal, just hit enter!',
  }
  return [
    ...(isNew ? [offer] : []),
    ...found.map((modal): Pick => ({
      key: modal._meta.guid,
      icon: AppWindow,
      color,
      name: modal.event || '(modal without name)',
      choose: () => choose(modal),
      text:
        modal.blueprint_guid === here ? 'in this blueprint' : `other blueprint ${textOf(modal.blueprint_title)}`.trim(),
      isChosen: modal._meta.guid === current,
    })),
  ]
}
