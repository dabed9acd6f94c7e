import { h, type FunctionalComponent } from 'vue'
import { pinText } from '../../model/body-shape'
import type { VisiblePin } from '../../model/pins'

/** The name of a pin, and in bold what its wire brings. */
export const PinSource: FunctionalComponent<{ pin: VisiblePin }> = ({ pin }) => {
  const { label, lead, strong } = pinText(pin)
  return h('span', [label && `${label} `, lead, h('b', strong)])
}
PinSource.props = ['pin']
