import { shownValue, type NewerValue } from '#components/form/ask-to-replace'
import { saveBesideOthers } from '#components/form/save-beside-others'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import type { NodeSettingsMap, Setting } from './catalogue'
import { contestedSettings, isUndone, layOverSettings, withKnownKeys } from './merge'

const PATH = '_system/node_settings'

/** Reads the settings. `keys` are those that the cluster knows. */
export const readSettings = async (keys: readonly string[] = []): Promise<NodeSettingsMap> =>
  withKnownKeys(await ClusterSocket.request<NodeSettingsMap>('GET', PATH), keys)

/** The newer value of a colleague, as the page shows it. */
function newValueOf({ key, label, control }: Setting, stored: NodeSettingsMap): NewerValue {
  if (control.kind === 'secret') return { label }
  const value = shownValue(stored[key])
  const shown = control.kind === 'select' ? control.options.find(([option]) => option === value)?.[1] : value
  return { label, value: shown }
}

/** Saves the changes, and gives the settings as they are stored afterwards, with the changes of colleagues. */
export async function saveSettings(
  changed: NodeSettingsMap,
  before: NodeSettingsMap,
  keys: readonly string[],
): Promise<NodeSettingsMap> {
  const read = () => readSettings(keys)
  const stored = await saveBesideOthers({
    read,
    newerIn: (stored, seen = before) =>
      contestedSettings(stored, seen, changed).map((setting) => newValueOf(setting, stored)),
    write: (stored) =>
      ClusterSocket.request('POST', PATH, { body: { settings: layOverSettings(stored, before, changed) } }),
    isUndone: (stored, previous) => isUndone(stored, previous, before, changed),
  })
  return stored ?? read()
}
