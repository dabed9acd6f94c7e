import '#core/cluster/cluster-socket'
import { askFirst, resumeSession } from './frame/sign-in/resume'
import { isEmbedPreview } from '#core/blueprints/embed-preview'
import { removeSplash } from '#core/window/splash'
import { ensureStorage, keepSessionApart } from '#core/window/window-storage'
import { askAhead } from './editor/canvas/loading/ahead'

/*
 * Asks the cluster while the pages' code is still being read. The built page fetches this file ahead of all others
 * (`early-files` in `vite.config.ts`), so it imports little.
 */

ensureStorage()
if (isEmbedPreview()) {
  keepSessionApart()
  // The page around it says that the preview is on its way.
  removeSplash()
}
// The router reads this entry when it is loaded. Without it an error is caught there, for which the browser reads the
// router's whole file once more.
sessionStorage['vue-router:scroll'] ??= '{}'

// Not at the top level: development tools note where a request comes from, and would have the whole file read again.
queueMicrotask(() => {
  const questions = resumeSession().then((isSignedIn) => (isSignedIn ? askAhead() : undefined))
  askFirst(questions.catch(() => {}))
})
