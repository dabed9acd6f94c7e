// The cluster takes the settings as one whole map, and keeps no track of who has read which. So a save lays its changes
// over the map as it is by now, and counts only once it was found there again: another save may have been on its way.

import { askToReplace, shownValue, type NewerValue } from '#components/form/ask-to-replace'
import { Refused } from '#components/form/refusal'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import type { NodeSettingsMap, Setting } from './catalogue'
import { contestedSettings, isUndone, layOverSettings, withKnownKeys } from './merge'

const PATH = '_system/node_settings'
const OTHERS_MS = 250
const TRIES = 6
const NOT_KEPT = 'The cluster has not kept these changes as you typed them. Open the page again to see what is stored.'
const CROWDED = 'Others are saving these settings at the same moment. Your changes are still here: save them again.'

/** `keys` are those that the cluster knows. */
export const readSettings = async (keys: readonly string[] = []): Promise<NodeSettingsMap> =>
  withKnownKeys(await ClusterSocket.request<NodeSettingsMap>('GET', PATH), keys)

/** As the page shows it. */
function newValueOf({ key, label, control }: Setting, stored: NodeSettingsMap): NewerValue {
  if (control.kind === 'secret') return { label }
  const value = shownValue(stored[key])
  const shown = control.kind === 'select' ? control.options.find(([option]) => option === value)?.[1] : value
  return { label, value: shown }
}

/** Gives the settings as they are stored afterwards, with what colleagues have changed. */
export async function saveSettings(
  changed: NodeSettingsMap,
  before: NodeSettingsMap,
  keys: readonly string[],
): Promise<NodeSettingsMap> {
  let seen = before
  let last = ''
  for (let tries = 0; tries < TRIES; tries++) {
    const began = performance.now()
    const previous = await readSettings(keys)
    const contested = contestedSettings(previous, seen, changed)
    if (contested.length > 0) {
      await askToReplace(contested.map((setting) => newValueOf(setting, previous)))
      seen = { ...seen, ...Object.fromEntries(contested.map(({ key }) => [key, previous[key]])) }
      continue // Others have saved on while the question was open.
    }
    const settings = layOverSettings(previous, before, changed)
    await ClusterSocket.request('POST', PATH, { body: { settings } })

    // Who has read the settings before this save has written them by then; and not all look again at the same moment.
    const others = (OTHERS_MS + performance.now() - began) * (1 + Math.random())
    await new Promise((resolve) => setTimeout(resolve, others))
    const stored = await readSettings(keys)
    if (!isUndone(stored, previous, before, changed)) return stored
    const text = JSON.stringify(stored)
    // The same once more is nobody else's save.
    if (text === last) throw new Refused(NOT_KEPT)
    last = text
  }
  throw new Refused(CROWDED)
}
