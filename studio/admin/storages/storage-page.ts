import { newerValues, readToReplace } from '#components/form/ask-to-replace'
import { deleting, Refused } from '#components/form/refusal'
import { saveBesideOthers } from '#components/form/save-beside-others'
import { address } from '#components/format/address'
import { numberOf, recordsIn, valueAt, type Row } from '#components/format/row'
import { useRecord } from '#components/reading/use-record'
import type { ConfirmDeleteRequest } from '#core/dialogs/ModalsConfirmDelete.vue'
import { isNoAnswer } from '#core/cluster/cluster-rest'
import { messageOf } from '#libs/values'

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

/** Options that the cluster can only flip, each with the refusal when a colleague has done so already. */
const SWITCHES = {
  revisions: { call: '/revisions/toggle', on: 'Revisions are already enabled', off: 'Revisions are already disabled' },
  protect_developer_read: {
    call: '/protected_read/toggle',
    on: 'This storage is already protected',
    off: 'This storage is no longer protected',
  },
} as const
type Switch = keyof typeof SWITCHES

function storageOf(record: unknown): StorageRecord {
  const storage = record as StorageRecord
  const { revisions_expiry_time } = storage.options ?? {}
  return { ...storage, options: { ...storage.options, revisions_expiry_time: revisions_expiry_time || DEFAULT_EXPIRY } }
}

function protectionRefused(error: unknown): Refused {
  const code = isNoAnswer(error) ? '' : messageOf(error)
  return new Refused(code === 'INSUFFICIENT_PERMISSIONS' ? NOT_ADMIN : code || NOT_CHANGED)
}

export interface StoragePageOptions {
  /** The guid of the storage that the page shows. */
  guid(): string
  request(method: string, path: string, options?: { body?: unknown }): Promise<unknown>
}

/** The data of a storage's page, and the actions on it. */
export function useStoragePage({ guid, request }: StoragePageOptions) {
  const path = (call = '') => address`_system/storages/${guid()}` + call
  const read = async (at: string) => storageOf(await request('GET', at))

  const storage = useRecord({ path, read })
  const statistics = useRecord({
    path: () => (storage.value ? path('/redis') : ''),
    read: async (at) => (valueAt(await request('GET', at), 'storage') as Row | undefined) ?? {},
  })
  const revisionCount = useRecord({
    path: () => (storage.value?.options.revisions === true ? path('/revisions') : ''),
    read: async (at) => numberOf(valueAt(await request('POST', at), 'count')),
  })
  const blueprints = useRecord({
    path: () => (storage.value ? 'blueprints/search' : ''),
    async read(at) {
      const must = [{ term: { 'info.storages.keyword': { value: storage.value?.name } } }]
      const found = await request('POST', at, { body: { bool: { must }, sort: { '_meta.updated': 'desc' } } })
      return recordsIn(found)
    },
  })

  /** Switches an option. The page may be old, and an option that a colleague has switched must not be switched back. */
  const turn = (option: Switch, on: boolean, refused = (error: unknown) => error) =>
    storage.run(option, async () => {
      const at = path()
      const { call, ...said } = SWITCHES[option]
      const isDone = ({ options }: StorageRecord) => (options[option] === true) === on
      if (isDone(await read(at))) throw new Refused(`${said[on ? 'on' : 'off']}: somebody else was faster.`)
      // A colleague who asks for the same at the same moment flips it back.
      await saveBesideOthers({
        read: () => read(at),
        newerIn: () => [],
        async write(stored) {
          if (isDone(stored)) return
          await request('POST', at + call).catch((error) => {
            throw refused(error)
          })
        },
        isUndone: (stored) => !isDone(stored),
      })
      return read(at).catch((error) => {
        throw new Refused(`Changed, but the storage could not be re-read: ${messageOf(error)}`)
      })
    })

  return {
    storage,
    statistics,
    revisionCount,
    blueprints,

    turnRevisions: (on: boolean) => turn('revisions', on),

    saveExpiry: (revisions_expiry_time: string) =>
      storage.run('expiry', async () => {
        const at = path()
        const shown = storage.value!.options
        const chosen = { revisions_expiry_time }
        await readToReplace(
          async () => (await read(at)).options,
          (now, seen = shown) => newerValues({ revisions_expiry_time: 'Expiry' }, now, seen, chosen),
        )
        return storageOf(await request('POST', `${at}/revisions/update`, { body: chosen }))
      }),

    reverify: () => storage.run('reverify', async () => void (await request('PUT', path('/reverify')))),
    refreshMapping: () => storage.run('mapping', async () => void (await request('POST', path('/refresh_mapping')))),

    /** The question that comes before reading is protected, or no longer protected. */
    protectedReadQuestion(): ConfirmDeleteRequest | null {
      if (storage.progress('protect_developer_read').isRunning || !storage.value) return null
      const { name, options } = storage.value
      const documents = `documents in "${name || 'this storage'}" from the studio`
      const others = 'flows and end-users are unaffected.'
      const developers = 'Developers building flows will'
      const protect = options.protect_developer_read !== true
      return {
        action: PROTECTED_READ,
        guid: guid(),
        protect,
        ...(protect
          ? {
              confirm_title: 'Protect from developer read',
              confirm_text: `${developers} no longer be able to read ${documents}; ${others}`,
              confirm_button: 'Protect storage',
              confirm_icon: 'fa-shield-halved',
            }
          : {
              confirm_title: 'Remove read protection',
              confirm_text: `${developers} be able to read ${documents} again; ${others}`,
              confirm_button: 'Remove protection',
              confirm_icon: 'fa-circle-xmark',
            }),
      }
    },

    /** Acts on the answer to this page's own question. Every page hears every answer. */
    async answerProtectedRead({ action, guid: own, protect }: ConfirmDeleteRequest): Promise<void> {
      if (action !== PROTECTED_READ || own !== guid()) return
      await turn('protect_developer_read', protect === true, protectionRefused)
    },

    remove: () =>
      storage.run('remove', async () => {
        const [at, confirm_name] = [path(), storage.value?.name]
        await deleting(() => request('DELETE', at, { body: { confirm_name } }))
      }),
  }
}

export type StoragePage = ReturnType<typeof useStoragePage>
