import { refusalOf, type Refusal } from '#components/form/refusal'
import { address } from '#components/format/address'
import { listOf, numberOf, valueAt, type Row } from '#components/format/row'
import type { ConfirmDeleteRequest } from '#core/ModalsConfirmDelete.vue'
import { isNoAnswer } from '#core/cluster-rest'
import { isObject, messageOf } from '#libs/values'
import { shallowReactive } from 'vue'

export interface StorageOptions {
  revisions?: boolean
  revisions_expiry_time?: string
  elasticsearch_enabled?: boolean
  time_series?: boolean
  hard_delete?: boolean
  blueprint_disabled?: boolean
  protect_developer_read?: boolean
  system?: boolean
}

export interface StorageRecord extends Row {
  _meta: { guid: string; created?: number }
  name?: string
  dynamic?: boolean
  options: StorageOptions
}

export const PROTECTED_READ = 'storages:protected-read'
const DEFAULT_EXPIRY = '8 years'

const NOT_ADMIN = 'The server refused the change: only a cluster admin can protect or unprotect a storage.'
const NOT_CHANGED = 'Could not change the read protection for this storage.'

/** A failed read is null and stays so: the page then says that it doesn't know. */
const nothingYet = {
  storage: null as StorageRecord | null,
  statistics: null as Row | null,
  revisionCount: null as number | null,
  blueprints: null as readonly Row[] | null,
  blueprintsError: '',
  loadError: '',
  /** While one change of the options runs, there is no second one. */
  isChanging: false,
  refusal: null as Refusal | null,
  wasReverified: false,
  refreshingMapping: false,
  togglingProtectedRead: false,
  protectedReadMessage: '',
  deleteFailure: '',
}

export interface StoragePageOptions {
  request(method: string, path: string, options?: { body?: unknown }): Promise<unknown>
}

/** What the page of one storage knows and can do. */
export function createStoragePage({ request }: StoragePageOptions) {
  let guid = ''
  /** Moves when the page goes to another storage: what an earlier one still answers is dropped. */
  let opened = 0

  const path = (call = '') => address`_system/storages/${guid}` + call

  function take(record: unknown): StorageRecord {
    const storage = record as StorageRecord
    const { revisions_expiry_time } = storage.options ?? {}
    const options = { ...storage.options, revisions_expiry_time: revisions_expiry_time || DEFAULT_EXPIRY }
    return (page.storage = { ...storage, options })
  }

  /** Waits for what the storage that is open now was asked. False: the page is elsewhere by the time it answers. */
  async function run<T>(
    asked: Promise<T>,
    done: (answer: T) => void,
    failed: (error: unknown) => void,
  ): Promise<boolean> {
    const own = opened
    try {
      const answer = await asked
      if (own === opened) done(answer)
    } catch (error) {
      if (own === opened) failed(error)
    }
    return own === opened
  }

  async function change(method: string, call: string, done: (answer: unknown) => void, body?: object): Promise<void> {
    if (page.isChanging) return
    Object.assign(page, { isChanging: true, refusal: null })
    const refused = (error: unknown) => (page.refusal = refusalOf(error))
    if (await run(request(method, path(call), { body }), done, refused)) page.isChanging = false
  }

  function loadDetails({ name, options }: StorageRecord): void {
    const using = {
      bool: { must: [{ term: { 'info.storages.keyword': { value: name } } }] },
      sort: { '_meta.updated': 'desc' },
    }
    if (options.revisions === true) {
      const counted = (answer: unknown) => (page.revisionCount = numberOf(valueAt(answer, 'count')))
      void run(request('POST', path('/revisions')), counted, () => {})
    }
    void run(
      request('GET', path('/redis')),
      (answer) => (page.statistics = (valueAt(answer, 'storage') as Row | undefined) ?? {}),
      () => (page.statistics = null),
    )
    void run(
      request('POST', 'blueprints/search', { body: using }),
      (found) => Object.assign(page, { blueprints: listOf(found).filter(isObject), blueprintsError: '' }),
      (error) => (page.blueprintsError = messageOf(error)),
    )
  }

  const page = shallowReactive({
    ...nothingYet,

    open(next: string): Promise<boolean> {
      guid = next
      opened++
      Object.assign(page, nothingYet)
      return page.load()
    },

    load(): Promise<boolean> {
      page.loadError = ''
      return run(
        request('GET', path()),
        (record) => loadDetails(take(record)),
        (error) => (page.loadError = messageOf(error)),
      )
    },

    toggleRevisions: () => change('POST', '/revisions/toggle', take),
    saveExpiry: (revisions_expiry_time: string) => change('POST', '/revisions/update', take, { revisions_expiry_time }),
    reverify: () => change('PUT', '/reverify', () => (page.wasReverified = true)),

    async refreshMapping(): Promise<void> {
      if (page.refreshingMapping) return
      Object.assign(page, { refreshingMapping: true, refusal: null })
      const sentence = 'Failed to refresh mapping.'
      const failed = (error: unknown) => (page.refusal = { ...refusalOf(error), sentence })
      const asked = request('POST', path('/refresh_mapping'))
      if (await run(asked, () => {}, failed)) page.refreshingMapping = false
    },

    /** What the operator is asked first. */
    protectedReadQuestion(): ConfirmDeleteRequest | null {
      if (page.togglingProtectedRead || !page.storage) return null
      const { name, options } = page.storage
      const documents = `documents in "${name || 'this storage'}" from the studio`
      const others = 'flows and end-users are unaffected.'
      const developers = 'Developers building flows will'
      return {
        action: PROTECTED_READ,
        guid,
        ...(options.protect_developer_read === true
          ? {
              confirm_title: 'Remove read protection',
              confirm_text: `${developers} be able to read ${documents} again; ${others}`,
              confirm_button: 'Remove protection',
              confirm_icon: 'fa-circle-xmark',
            }
          : {
              confirm_title: 'Protect from developer read',
              confirm_text: `${developers} no longer be able to read ${documents}; ${others}`,
              confirm_button: 'Protect storage',
              confirm_icon: 'fa-shield-halved',
            }),
      }
    },

    /** Every page hears every answer; this one acts on the one to its own question. */
    async toggleProtectedRead({ action, guid: own = guid }: ConfirmDeleteRequest): Promise<void> {
      if (action !== PROTECTED_READ || own !== guid || page.togglingProtectedRead || !page.storage) return
      Object.assign(page, { togglingProtectedRead: true, protectedReadMessage: '' })
      const refused = (error: unknown) => {
        const code = isNoAnswer(error) ? '' : messageOf(error)
        page.protectedReadMessage = code === 'INSUFFICIENT_PERMISSIONS' ? NOT_ADMIN : code || NOT_CHANGED
      }
      const asked = request('POST', path('/protected_read/toggle'))
      // Read again in any case: after a lost answer nobody knows what holds.
      if (!(await run(asked, () => {}, refused)) || !(await page.load())) return
      if (page.loadError) {
        page.protectedReadMessage ||= `Changed, but the storage could not be re-read: ${page.loadError}`
      }
      page.togglingProtectedRead = false
    },

    async remove(removed: () => void): Promise<void> {
      page.deleteFailure = ''
      const body = { confirm_name: page.storage?.name }
      await run(request('DELETE', path(), { body }), removed, (error) => (page.deleteFailure = messageOf(error)))
    },

    close: (): void => void opened++,
  })
  return page
}

export type StoragePage = ReturnType<typeof createStoragePage>
