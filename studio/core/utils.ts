import { isObject, textOf } from '#libs/values'
import { Auth } from './session/auth'
import { ClusterRest } from './cluster/cluster-rest'
import { DevtoolsListener } from './cluster/devtools-listener'
import { eventhub } from './events/eventhub'

const LONGEST_NAME = 40
const HARDWARE_RENDERERS = ['nvidia', 'amd', 'direct']

/** The name of the graphics renderer, as "angle (nvidia, ...)". */
function rendererName(): string {
  const canvas = document.createElement('canvas')
  const context = (canvas.getContext('webgl') ?? canvas.getContext('experimental-webgl')) as WebGLRenderingContext
  const { UNMASKED_RENDERER_WEBGL } = context.getExtension('WEBGL_debug_renderer_info')!
  return String(context.getParameter(UNMASKED_RENDERER_WEBGL)).toLowerCase()
}

let accelerated: boolean | undefined

export const Utils = {
  /** Follows the debug channel that the address names, and none when it names none. */
  toggleDevtoolsListener(query: Record<string, unknown> | null | undefined): void {
    const id = ClusterRest.customHost ? textOf(query?.debug) : ''
    void (id ? DevtoolsListener.addWebsocketListener(id) : DevtoolsListener.removeWebsocketListener())
  },

  showLogin(): void {
    if (!Auth.authenticated) eventhub.emit('show-login')
  },

  closeMobileSidebar(): void {
    document.body.classList.remove('navbar-nav-show')
  },

  closeTopbarDropdown(): void {
    for (const item of document.body.querySelectorAll('li.nav-item.with-sub')) item.classList.remove('active', 'show')
  },

  /** The name of the person who made a record, or of the person whom the record describes. */
  getCreatedByName(record: unknown): string {
    if (!isObject(record)) return ''
    const createdBy = isObject(record.created_by) ? record.created_by.user : null
    const person = [createdBy, record.user].find(isObject) ?? record
    const fullName = [person.firstname, person.lastname].map(textOf).filter(Boolean).join(' ')
    const name = fullName || textOf(person.name) || textOf(person.username)
    return name.length > LONGEST_NAME ? `${name.slice(0, LONGEST_NAME)}...` : name
  },

  /** Undefined when the browser does not say. The next call asks it again. */
  checkHardwareAccelerationStatus(): boolean | undefined {
    try {
      const renderer = accelerated === undefined ? rendererName() : ''
      accelerated ??= !renderer.includes('swiftshader') && HARDWARE_RENDERERS.some((name) => renderer.includes(name))
    } catch {
      // Without WebGL there is nothing to go by.
    }
    return accelerated
  },
}
