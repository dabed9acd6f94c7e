import { bridgeScript, type BridgeKind } from '../bridge-script'

export const BRIDGE_BINDING = 'kelmToHost'
const RECEIVER = 'kelmFromHost'
/** Names the script in the browser's reports, so that a failure of it can be told from the page's own. */
export const BRIDGE_SOURCE = 'kelm-desktop-bridge.js'
export const bridgeSource = (kind: BridgeKind) =>
  `${bridgeScript({ binding: BRIDGE_BINDING, receiver: RECEIVER }, kind)}\n//# sourceURL=${BRIDGE_SOURCE}`

/** The code that hands a page one message of the bridge, when it is evaluated there. */
export const bridgeMessage = (message: object) => `globalThis.${RECEIVER}?.(${JSON.stringify(JSON.stringify(message))})`
