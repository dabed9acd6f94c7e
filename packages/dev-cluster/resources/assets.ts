import { ApiError } from '../errors'
import { requirePermission } from '../rights'
import { collection, type Resource } from '../routes'
import type { Store } from '../store'

export interface Asset {
  name: string
  /** Where the file is stored; a public one is served at the same path below /static. */
  path: string
  directory: string
  type: string
  size: number
  version: number
}

export const LARGEST_FILE = 10 * 1024 * 1024
const ROOTS = ['public', 'system_assets']

const EDITS = 'setting_edit_blueprints'
export const assetsOf = (store: Store) => store.collection<Asset>('assets')
/** The contents of the files, by the path of their asset. */
export const contentsOf = (store: Store) => store.collection<{ path: string; base64: string }>('asset_contents')

export const assets: Resource = ({ store }) => {
  const records = assetsOf(store)
  const contents = contentsOf(store)

  function put<T extends { path: string }>(collection: ReturnType<typeof store.collection<T>>, fields: T) {
    const before = collection.all().find((one) => one.path === fields.path)
    return before ? collection.replace(before._meta.guid, fields) : collection.create(fields)
  }

  return {
    ...collection<Asset>({
      path: '_system/assets',
      records,
      writes: EDITS,
      calls: ['search', 'get', 'delete'],
      removing({ path }) {
        for (const { _meta, path: own } of contents.all()) if (own === path) contents.remove(_meta.guid)
      },
    }),
    'POST _system/assets/stream': ({ user, query, files: [file] }) => {
      requirePermission(user, EDITS)
      const root = query.directory ?? ''
      if (!file || !ROOTS.includes(root)) throw new ApiError('INVALID_BODY', { fields: [file ? 'directory' : 'file'] })
      const name = query.filename || file.field
      if (/\.exe$/i.test(name)) throw new ApiError('FILE_TYPE_NOT_ALLOWED')
      if (file.data.length > LARGEST_FILE) throw new ApiError('FILE_TOO_LARGE', {}, 413)

      const directory = ['', root, ...(query.action ?? query.path ?? '').split('/').filter(Boolean)].join('/')
      const path = `${directory}/${name}`
      const type = query.filetype || file.type
      const version = (records.all().find((asset) => asset.path === path)?.version ?? 0) + 1
      const { _meta } = put(records, { name, path, directory, type, size: file.data.length, version })
      put(contents, { path, base64: file.data.toString('base64') })
      return { type, name, assets_guid: _meta.guid }
    },
  }
}

/** A public file as anybody may read it. */
export function publicFile(store: Store, path: string): { type: string; data: Buffer } | undefined {
  const stored = `/public/${path}`
  const asset = assetsOf(store)
    .all()
    .find((one) => one.path === stored)
  const content = contentsOf(store)
    .all()
    .find((one) => one.path === stored)
  return asset && content && { type: asset.type, data: Buffer.from(content.base64, 'base64') }
}
