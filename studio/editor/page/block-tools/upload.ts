import { patienceFor, sendFile } from '#components/send-file'
import { messageOf, textOf } from '#libs/values'

/** A file of a block on the cluster. After a failed upload there is only a name, which tells the reason. */
export interface Asset {
  readonly name: string
  readonly type?: string
  readonly assets_guid?: string
}

/** Uploads a file. Never fails: the reason for a failure becomes the file's name, where the operator looks for it. */
export async function uploadFile(guid: string, file: File, leaving: AbortSignal): Promise<Asset> {
  try {
    const signal = AbortSignal.any([leaving, patienceFor([file])])
    const stored = await sendFile(file, { directory: 'system_assets', action: guid }, signal)
    const { type, name, assets_guid, error } = stored
    if (!assets_guid) return { name: `${file.name}: ${textOf(error) || 'not taken'}` }
    return { type: textOf(type), name: textOf(name), assets_guid: textOf(assets_guid) }
  } catch (error) {
    return { name: `${file.name}: ${messageOf(error)}` }
  }
}
