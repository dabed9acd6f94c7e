import { ClusterRest } from '#core/cluster/cluster-rest'
import type { Foundation } from '../ground/foundation'
import { createListeners } from '../ground/listeners'
import type { PinDef } from '../model/records'
import type { Pickers } from '../pickers/pickers'
import { keptKey } from './values/run-records'
import type { ShownValues } from './values/shown-values'

interface OpenValueOptions extends Pick<Foundation, 'notify'> {
  popups: Pick<Pickers, 'togglePopup'>
  values: Pick<ShownValues, 'known'>
  openWindow(address: string, name: string, features: string): Window | null
}

const FEATURES = 'resizable,scrollbars,status,width=1000,height=800'
const BLOCKED = {
  title: 'Window blocked',
  text: 'This value opens in a new window. Allow pop-ups for this site to see it.',
  tone: 'red',
  seconds: 6,
} as const

/** Shows a whole value in a popup. If it is so large that the cluster keeps it, it gets a window of its own. */
export function createOpenValue({ notify, popups, values, openWindow }: OpenValueOptions) {
  const opened = createListeners<[window: Window, session: string, key: string]>()

  return {
    /** Hears of a window that waits for a value, which the cluster keeps under this key and session. */
    onValueWindow: opened.add,

    openSimulation(guid: string, { id, state }: PinDef): void {
      const shown = values.known.get(guid)
      const key = keptKey(shown?.values.get(id))
      if (!shown || !key) return popups.togglePopup(guid, { type: 'simulation', open: true, payload: id })
      if (!shown.layer.session) return
      const query = new URLSearchParams({ label: state || id, hidesidebar: 'true' })
      const name = `bp_value_${guid.slice(0, 12)}_${id}`.replace(/\W/g, '_')
      const window = openWindow(`/${ClusterRest.customHost}/blueprints/simulation-value?${query}`, name, FEATURES)
      if (window) opened.tell(window, shown.layer.session, key)
      else notify(BLOCKED)
    },
  }
}
