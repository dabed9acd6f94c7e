// The cluster takes the settings as one whole map, and keeps no track of who has read which. So a save lays its changes
// over the map as it is by now, and counts only once it was found there again: another save may have been on its way.

import { Refused } from '#components/form/refusal'
import { ClusterSocket } from '#core/cluster-socket'
import { ask } from '#core/question'
import { textOf } from '#libs/values'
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

/** What somebody else has set, as the page shows it; long values and secrets are not repeated. */
function newValueOf({ key, label, control }: Setting, stored: NodeSettingsMap): string {
  const value = textOf(stored[key])
  const shown = control.kind === 'select' ? control.options.find(([option]) => option === value)?.[1] : value
  const isPlain = control.kind !== 'secret' && shown && shown.length <= 60
  return `${label} to ${isPlain ? `"${shown}"` : 'another value'}`
}

async function askToReplace(contested: Setting[], stored: NodeSettingsMap): Promise<void> {
  const values = contested.map((setting) => newValueOf(setting, stored)).join(' and ')
  const isMeant = await ask({
    title: 'Replace a newer value?',
    text: `Since you opened this page, somebody else has set ${values}. What you typed will replace it.`,
    yes: 'Replace',
  })
  if (!isMeant) throw new Refused('Nothing was saved: somebody else has changed the same setting.')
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
      await askToReplace(contested, previous)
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
