import '#core/cluster-socket'
import { resumeSession } from '#core/sign-in/resume'
import { askAhead } from './editor/loading/ahead'

/** The router reads this while it is loaded. What fails there has the browser read the router's whole file once more. */
const SCROLL_POSITIONS = 'vue-router:scroll'

const QUICK_MS = 200

// Here and not at the top level for the same reason: development tools note who asks for something.
queueMicrotask(() => {
  sessionStorage[SCROLL_POSITIONS] ??= '{}'
  // The cluster is asked while the pages' code is still being read.
  const asked = resumeSession().then((isSignedIn) => (isSignedIn ? askAhead() : undefined))
  const soon = new Promise((resolve) => setTimeout(resolve, QUICK_MS))
  // Building the page keeps it busy, so the questions to a cluster that is near leave before.
  void Promise.all([import('./app'), Promise.race([asked, soon])]).then(([{ start }]) => start())
})
