import { defineAsyncComponent, h, watch } from 'vue'
import type { Drafts } from '../../edits/drafts/drafts'
import type { History } from '../../edits/history/history'
import type { Foundation } from '../../ground/foundation'
import type { BlockChange } from '../../ground/blocks'
import type { Layout } from '../layout/layout'
import { createLifetime } from '#core/events/lifetime'
import { createMarks, type MarksOptions } from '../../canvas/marks'
import { createCheck } from './check'
import { createPreview } from './preview'
import type { ValidationContext } from '../../model/words'

export type ValidationOptions = MarksOptions &
  Pick<Foundation, 'blocks' | 'cluster' | 'isReadOnly' | 'notify' | 'panels' | 'state' | 'types'> & {
    drafts: Drafts
    history: Pick<History, 'resettingActions'>
    layout: Pick<Layout, 'layoutAllowed'>
  }

const ValidationFixPreview = defineAsyncComponent(() => import('./ValidationFixPreview.vue'))

const AFTER_LOADING_MS = 1500
const AFTER_WRITE_MS = 2000
const AFTER_CHANGE_MS = 1500

/** The room that explains the cluster's findings and offers repairs. `drafts` keeps the marks. */
export function createValidation(options: ValidationOptions) {
  const { blocks, drafts, isReadOnly, layout, panels, state, types } = options
  const lifetime = createLifetime()
  const isAllowed = layout.layoutAllowed
  const context: ValidationContext = {
    block: (guid) => blocks.map.get(guid),
    typeName: (type) => types.types[type]?.text ?? null,
  }
  const check = createCheck({ ...options, validation: drafts.validation, isAllowed })
  const { preview, ...previews } = createPreview({ ...options, ...check, context, isAllowed })
  lifetime.own(check.dispose)

  const isRead = () => !state.isLoading && !state.servingFromCache && state.blueprint !== null
  lifetime.own(watch(isRead, (isDone) => isDone && check.scheduleValidationCheck(null, AFTER_LOADING_MS)))
  lifetime.own(drafts.onJudged((guids) => check.scheduleValidationCheck(guids, AFTER_WRITE_MS)))
  /** Blocks to check again after changes: an undo may bring a repaired fault back. */
  const suspects = new Set<string>()
  lifetime.own(
    blocks.onChange((changes) => {
      for (const { guid } of changes) if (drafts.validation.marks.get(guid)?.tone === 'amber') suspects.add(guid)
      const isSaved = ({ before, after }: BlockChange) => before?.is_created && after && !after.is_created
      const changed = changes.flatMap((change) => (suspects.has(change.guid) || isSaved(change) ? change.guid : []))
      if (changed.length) check.scheduleValidationCheck(changed, AFTER_CHANGE_MS)
    }),
  )

  const outlines = createMarks({ refused: { color: '--block-refused' } }, options)
  const refused = () =>
    isReadOnly.value ? [] : [...drafts.validation.marks].flatMap(([guid, { tone }]) => (tone === 'red' ? guid : []))
  lifetime.own(watch(refused, (guids) => outlines.mark('refused', guids)))

  const events = { onApply: previews.applyValidationPreview, onCancel: previews.closeValidationPreview }
  panels.push({
    component: () => preview.value && h(ValidationFixPreview, { preview: preview.value, ...context, ...events }),
    shown: () => preview.value,
  })

  return {
    ...previews,
    context,
    dispose: lifetime.dispose,
  }
}

export type Validation = ReturnType<typeof createValidation>
