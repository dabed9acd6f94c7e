import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { setWindowTitle } from '#core/window/window-title'
import { textOf } from '#libs/values'
import { computed, ref, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { address } from '../format/address'
import { guidOf, type Row } from '../format/row'
import { newerValues } from './ask-to-replace'
import { making } from './refusal'
import { isAnyUndone, saveBesideOthers } from './save-beside-others'
import { useForm, type FormOptions } from './use-form'

export interface WholeRecordOptions<Draft extends object, Fields extends object> extends Pick<
  FormOptions<Draft, Fields>,
  'collect' | 'check'
> {
  /** The cluster's path of such records, as "_system/usergroups". */
  path: string
  /** The page that lists the records, as a path below the host. */
  overview: string
  /** The window's title, as "User Groups". */
  title: string
  draftOf(record: Row): Draft
  /** Labels of fields. The operator is asked before a colleague's newer value of one of these is replaced. */
  labels: Readonly<Record<string, string>>
  /** The body to send for a changed record. `stored` is the record as colleagues have left it by now. */
  merge(stored: Draft, before: Fields, changed: Partial<Fields>): object
  /** Called after each save. Its failure doesn't matter. */
  written?(): Promise<unknown>
}

/**
 * The form for records that the cluster takes as a whole. One page serves the address of a record, whose last part is
 * its guid, and the address that makes a new one.
 */
export function useWholeRecord<Draft extends { name?: string }, Fields extends object>({
  path,
  draftOf,
  ...options
}: WholeRecordOptions<Draft, Fields>) {
  const route = useRoute()
  const router = useRouter()
  const host = ClusterRest.customHost
  const overview = `${address`/${host}`}/${options.overview}`
  const showOverview = () => router.push(overview)

  const guid = computed(() => textOf(route.params.guid))
  /** The guid of a record that was made here, while the form stays open after its first save. */
  const ownGuid = ref('')
  const read = async (at: string) => draftOf(await ClusterSocket.request<Row>('GET', `${path}/${address`${at}`}`))

  function change(at: string, changed: Partial<Fields>, before: Fields): Promise<unknown> {
    const bodyOver = (stored: Draft) => options.merge(stored, before, changed)
    return saveBesideOthers<Draft>({
      read: () => read(at),
      newerIn: (stored, seen) => newerValues(options.labels, stored, seen ?? before, changed),
      write: (stored) => ClusterSocket.request('PUT', `${path}/${address`${at}`}`, { body: bodyOver(stored) }),
      isUndone: (stored, previous) => isAnyUndone({ ...stored }, { ...previous }, { ...bodyOver(previous) }),
    })
  }

  const form = useForm<Draft, Fields>({
    ...options,
    read: async () => (guid.value ? read(guid.value) : draftOf({})),
    async write(changed, before, draft) {
      const stored = guid.value || ownGuid.value
      if (stored) await change(stored, changed, before)
      else {
        const request = ClusterSocket.request('POST', path, { body: draft })
        const answer = await making(request, 'This group may exist by now.', overview)
        ownGuid.value = guidOf(answer)
      }
      await options.written?.().catch(() => {})
    },
    saved: showOverview,
  })

  watch(
    guid,
    async (current) => {
      ownGuid.value = ''
      if (!current) setWindowTitle(`${options.title} · Create`, host)
      await form.load()
      if (!current || current !== guid.value || !form.draft) return
      setWindowTitle([options.title, form.draft.name, 'Edit'].filter(Boolean).join(' · '), host)
    },
    { immediate: true },
  )
  return { form, guid, showOverview }
}
