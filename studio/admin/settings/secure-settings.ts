import { valueAt, type Row } from '#components/format/row'
import { ClusterInfo } from '#core/cluster/cluster-info'
import { textOf } from '#libs/values'

/** Whether the cluster hides the value of a setting that is marked as secure: from core 13.0.2 on. */
export const keepsSecrets = async (): Promise<boolean> => Number(await ClusterInfo.getVersionNumber()) >= 130002

/** Tells one value of a setting from another. A secure one isn't read for that: each change gives its record a new hash. */
export const markOf = (setting: Row): string =>
  textOf(valueAt(setting, valueAt(setting, 'is_secure') === true ? '_meta.update_hash' : 'value'))
