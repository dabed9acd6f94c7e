import { valueAt, type Row } from '#components/format/row'
import { ClusterInfo } from '#core/cluster/cluster-info'
import { textOf } from '#libs/values'

/** Does the cluster hide the value of a setting that is marked as secure? It does from core 13.0.2 on. */
export const keepsSecrets = async (): Promise<boolean> => Number(await ClusterInfo.getVersionNumber()) >= 130002

/** A mark for the value of a setting. A secure value isn't read for that: each change gives its record a new hash. */
export const markOf = (setting: Row): string =>
  textOf(valueAt(setting, valueAt(setting, 'is_secure') === true ? '_meta.update_hash' : 'value'))
