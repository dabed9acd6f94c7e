import { Logger } from '#core/events/logger'
import { isPageOf, pageTypesFor } from '#core/blueprints/page-types'
import { isObject, messageOf } from '#libs/values'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { readFound } from '../callers/find-blocks'
import type { ActionRecord } from '../../model/records'
import { useEditor } from '../../use-editor'

const log = new Logger('Url')

/** A page keeps the paths that it answers on until its draft is saved, and has those of the draft from then on. */
const statesOf = (row: unknown): ActionRecord[] =>
  (isObject(row) && row.unsaved ? [{ ...row, unsaved: undefined }, row] : [row]).flatMap(readFound)

/** The blocks of the whole cluster with which a page or endpoint must not share a path. */
export function useOtherPages({ type, _meta: { guid } }: ActionRecord) {
  const { blocks, cluster } = useEditor()
  const found = shallowRef<readonly ActionRecord[]>([])
  const types = pageTypesFor(type)
  /** The canvas is ahead of the cluster. */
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
    // A page that was never saved has its path in its draft.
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
     * Only an answer says that a path is free. Where there was none, which the operator sees, the next save asks once
     * more and then goes without.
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
