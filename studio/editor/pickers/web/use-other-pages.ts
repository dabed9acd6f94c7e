import { Logger } from '#core/logger'
import { isPageOf, pageTypesFor } from '#core/page-types'
import { messageOf } from '#libs/values'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import { useEditor } from '../../use-editor'

const log = new Logger('Url')

/** The blocks of the whole cluster with which a page or endpoint must not share a path. */
export function useOtherPages({ type, _meta: { guid } }: ActionRecord) {
  const { cluster } = useEditor()
  const pages = shallowRef<readonly ActionRecord[]>([])
  const hasFailed = ref(false)
  const isSaving = ref(false)
  let isOpen = true
  onScopeDispose(() => (isOpen = false))

  async function ask(): Promise<void> {
    const should = [{ terms: { 'type.keyword': pageTypesFor(type) } }]
    const bool = { must: [{ exists: { field: 'event' } }], minimum_should_match: 1, should }
    try {
      const rows = await cluster.request('POST', 'blueprintactions/search', { body: { limit: -1, bool } })
      const found = (Array.isArray(rows) ? rows : []).flatMap((row) => readBlock(row) ?? [])
      pages.value = found.filter((page) => page.event && page._meta.guid !== guid && isPageOf(page, type))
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
