import { ClusterRest } from '#core/cluster/cluster-rest'
import { Logger } from '#core/events/logger'
import ListenBroadcast from '#components/ListenBroadcast.vue'
import { messageOf } from '#libs/values'
import { h, shallowRef } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { consoleChannel, handoverKey, isMessage, type ConsoleMessage } from './console-message'

const MOST = 100
const FEATURES = 'resizable,scrollbars,status,width=1200,height=900'

const log = new Logger('BPFooter')

export function openConsoleWindow(guid: string): Window | null {
  const address = `/${ClusterRest.customHost}/blueprints/console/${encodeURIComponent(guid)}`
  return window.open(address, 'Blueprint Console', FEATURES)
}

/** The messages that the blueprint has logged since its console was last opened here. */
export function createConsoleFeed({ canEdit, panels, state }: Pick<Foundation, 'canEdit' | 'panels' | 'state'>) {
  /** Messages, the newest first. */
  let consoleMessages: readonly ConsoleMessage[] = []
  const consoleMessageCount = shallowRef(0)
  const guid = () => state.blueprint!._meta.guid

  function take(item: unknown): void {
    if (!isMessage(item)) return
    consoleMessages = [item, ...consoleMessages].slice(0, MOST)
    consoleMessageCount.value++
  }

  panels.push({
    component: () => h(ListenBroadcast, { modelValue: consoleChannel(guid()), onLog: take }),
    shown: () => state.blueprint && canEdit(),
  })

  return {
    consoleMessageCount,

    openConsole(): void {
      try {
        localStorage.setItem(handoverKey(guid()), JSON.stringify(consoleMessages))
      } catch (error) {
        log.warn('The console opens without its first lines:', messageOf(error))
      }
      if (!openConsoleWindow(guid())) return
      consoleMessages = []
      consoleMessageCount.value = 0
    },
  }
}
