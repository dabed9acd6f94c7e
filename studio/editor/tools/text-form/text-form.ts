import { askToLeave } from '#core/dialogs/question'
import { messageOf } from '#libs/values'
import { defineAsyncComponent, shallowRef, watch } from 'vue'
import type { Drafts } from '../../edits/drafts/drafts'
import { TEXT_IS_BACK } from '../../edits/drafts/typed-texts'
import type { Foundation } from '../../ground/foundation'
import type { Journal } from '../../edits/journal/journal'
import { createLifetime } from '#core/events/lifetime'
import type { Loading } from '../../canvas/loading/loading'
import { isBuilt } from '../../model/component-blocks'
import { isSame } from '../../model/readers'
import type { ActionRecord } from '../../model/records'

export type TextFormOptions = Pick<
  Foundation,
  'blocks' | 'components' | 'hub' | 'notify' | 'panels' | 'state' | 'username'
> & {
  drafts: Pick<Drafts, 'typedBefore' | 'updateActions'>
  journal: Pick<Journal, 'record'>
  loading: Pick<Loading, 'refresh'>
}

/** The key under which an edited text is kept for the case of a crash. */
export const SOURCE = 'source'

const BpSourceView = defineAsyncComponent(() => import('./BpSourceView.vue'))

/** Knows whether the page shows the canvas or the blueprint as text. */
export function createTextForm(options: TextFormOptions) {
  const { blocks, components, drafts, hub, journal, notify, panels, state, username, loading } = options
  const viewMode = shallowRef<'canvas' | 'code'>('canvas')
  /** Whether the text view was opened. It stays mounted then, so that an edited text survives a visit to the canvas. */
  const sourceViewMounted = shallowRef(false)
  /** Whether the text has edits that exist nowhere else. */
  const isEdited = shallowRef(false)
  const lifetime = createLifetime()
  // The canvas is shown when somebody leads to a block.
  for (const led of ['bp:view:search_make_item_active', 'assistant:show-draft'] as const)
    lifetime.follow(hub, led, () => void (viewMode.value = 'canvas'))
  panels.push({ component: BpSourceView, shown: () => sourceViewMounted.value && state.blueprint })

  function setViewMode(mode: 'canvas' | 'code'): void {
    viewMode.value = mode
    if (mode === 'code') sourceViewMounted.value = true
  }
  function showBefore(typed: unknown): void {
    if (!typed || sourceViewMounted.value) return
    setViewMode('code')
    notify(TEXT_IS_BACK)
  }
  lifetime.own(watch(() => drafts.typedBefore.get(SOURCE), showBefore))

  const ownWork = () => [...blocks.records.values()].filter((block) => block.modified_user === username())

  /** Gives component blocks that were written as text their pins and markup, which only the editor works out. */
  async function buildComponents(written: readonly ActionRecord[]): Promise<void> {
    const built = await Promise.all(
      written
        .filter((block) => isBuilt(block) && !block.is_removed)
        .map(async (block) => {
          const whole = await components.selectComponent(block)
          return whole && !isSame(whole, block) ? [whole] : []
        }),
    )
    drafts.updateActions(built.flat(), { skipUndo: true })
  }

  return {
    viewMode,
    isEdited,
    dispose: lifetime.dispose,
    setViewMode,

    mayLeave: async (): Promise<boolean> =>
      !isEdited.value ||
      askToLeave('Its changes are not staged to the canvas yet, and are lost if you leave.', 'Leave the edited text?'),

    /** Notes the blocks before the cluster changes them, so that all of its changes become one step to undo. */
    staging(description: string): () => Promise<void> {
      const before = new Map(blocks.records)
      return async () => {
        try {
          await loading.refresh()
          await buildComponents(ownWork().filter((block) => block !== before.get(block._meta.guid)))
        } catch (error) {
          return notify({ text: `The canvas could not be read again: ${messageOf(error)}`, tone: 'red' })
        }
        const changes = ownWork().map((after) => {
          const known = before.get(after._meta.guid)
          const kind = known ? (after.is_removed ? 'delete' : 'update') : 'create'
          return { before: known ?? { ...after, is_removed: true }, after, kind } as const
        })
        journal.record({ kind: 'update', description, changes })
      }
    },
  }
}
