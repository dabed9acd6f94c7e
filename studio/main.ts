import './first'
import '@fontsource-variable/ibm-plex-sans/wght.css'
import '@fontsource/ibm-plex-mono/400.css'
import '@fontsource/ibm-plex-mono/500.css'
import './letters.css'
import App from './frame/App.vue'
import { isFramed } from '#core/blueprints/embed-preview'
import { isDesktop, onSyncProgress } from '#core/window/desktop'
import { showCutTexts } from '#core/keys-and-pointer/cut-texts'
import { takeDecimalCommas } from '#core/keys-and-pointer/decimal-comma'
import { directives } from '#core/keys-and-pointer/directives'
import { selectNothingByButtons } from '#core/keys-and-pointer/stray-selections'
import { followPresses, openOnce } from '#core/keys-and-pointer/second-press'
import { pressOnce } from '#core/keys-and-pointer/held-enter'
import { whenIdle } from '#core/window/idle'
import { leaveKeysToInputMethods } from '#core/keys-and-pointer/input-methods'
import { mendTornAccents } from '#core/keys-and-pointer/torn-accents'
import { createStudioRouter } from './frame/router'
import { createApp, type Directive } from 'vue'
import { loadRouteLocation } from 'vue-router'
import { pages } from './pages'

function start(): void {
  pressOnce(window)
  followPresses(window)
  selectNothingByButtons(document)
  mendTornAccents(document)
  leaveKeysToInputMethods(document)
  takeDecimalCommas(document)
  showCutTexts(document)
  const router = createStudioRouter(pages)
  openOnce(window, router)
  // Loads the page's own code while everything around it starts.
  loadRouteLocation(router.resolve(location.pathname)).catch(() => {})
  // A page that another one shows, as in a preview, has none.
  const panel = isDesktop() && !isFramed() ? () => import('./assistant/dock/AssistantDock.vue') : undefined
  const app = createApp(App, { panel })
  app.use(router)
  for (const [name, directive] of Object.entries(directives)) app.directive(name, directive as Directive)
  app.mount('#app')
  // The icons that a cluster's records name by class. Their many rules cost least before the page is full.
  void import('@fortawesome/fontawesome-free/css/all.min.css')
  // A sync has stored blueprints on this device. Without a connection they open only if their block types are stored.
  onSyncProgress(({ state }) => {
    if (state !== 'idle') return
    whenIdle(() => void import('./editor/ground/types/keep-types').then(({ keepTypes }) => keepTypes()).catch(() => {}))
  })
}

// Not at the top level: development tools note where a request comes from, and would have this whole file read again.
queueMicrotask(start)
