import { Logger } from '#core/events/logger'
import { isPageOf, pageTypesFor } from '#core/blueprints/page-types'
import { isObject, messageOf } from '#libs/values'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { readFound } from '../callers/find-blocks'
import type { ActionRecord } from '../../model/records'
import { useEditor } from '../../use-editor'

const log = new Logger('Url')

/** A page as it is saved and as its draft has it. It answers on the saved paths until the draft is saved. */
const statesOf = (row: unknown): ActionRecord[] =>
  (isObject(row) && row.unsaved ? [{ ...row, unsaved: undefined }, row] : [row]).flatMap(readFound)

/** The pages or endpoints of the whole cluster with which this one must not share a path. */
export function useOtherPages({ type, _meta: { guid } }: ActionRecord) {
  const { blocks, cluster } = useEditor()
  const found = shallowRef<readonly ActionRecord[]>([])
  const types = pageTypesFor(type)
  /** Pages of this blueprint are taken from the canvas, which is ahead of the cluster. */
  const pages = computed(() => {
    const here = [...blocks.map.values()].filter((page) => types.includes(page.type) && !page.is_removed)
    const elsewhere = found.value.filter((page) => !blocks.map.has(page._meta.guid))
    return [...here, ...elsewhere].filter((page) => page.event && page._meta.guid !== guid && isPageOf(page, type))
  })
  const hasFailed = ref(false)
  const isSaving = ref(false)
  let isOpen = true
  onScopeDispose(() => (isOpen = false))

  async function ask(): Promise<void> {
    // Drafts are searched too: a page that was never saved has its path only there.
    const should = ['event', 'unsaved.event'].map((field) => ({ exists: { field } }))
    const bool = { must: [{ terms: { 'type.keyword': types } }], minimum_should_match: 1, should }
    try {
      const rows = await cluster.request('POST', 'blueprintactions/search', { body: { limit: -1, bool } })
      found.value = (Array.isArray(rows) ? rows : []).flatMap(statesOf)
      hasFailed.value = false
    } catch (error) {
      log.error('Could not search due to', messageOf(error))
      hasFailed.value = true
    }
  }
  let asked = ask()

  return {
    pages,
    hasFailed,
    isSaving,
    /**
     * Saves once it is known which paths are free. If the cluster didn't answer, the operator is told, and the next
     * save asks once more and then goes ahead without an answer.
     */
    async saveWhenKnown(save: () => void): Promise<void> {
      if (isSaving.value) return
      const isTold = hasFailed.value
      if (isTold) asked = ask()
      isSaving.value = true
      await asked
      isSaving.value = false
      if (isOpen && (isTold || !hasFailed.value)) save()
    },
  }
}
