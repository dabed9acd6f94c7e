import { isObject } from '#libs/values'
import { readViewPosition, type Camera, type ViewPosition } from './camera'
import type { Scene } from './scene'

export interface RememberedViewOptions {
  camera: Camera
  scene: Pick<Scene, 'blocks'>
  size(): { width: number; height: number }
  storage: Pick<Storage, 'getItem' | 'setItem'>
  /** The query of the page's address; it may name a view as "position.<field>". */
  query(): URLSearchParams
}

/** Each blueprint opens where it was left. */
export function createRememberedView({ camera, scene, size, storage, query }: RememberedViewOptions) {
  const keyOf = (guid: string) => `blueprint-position:${guid}`

  function stored(guid: string): Partial<ViewPosition> {
    try {
      const position: unknown = JSON.parse(storage.getItem(keyOf(guid)) ?? '{}')
      return isObject(position) ? readViewPosition(position) : {}
    } catch {
      return {}
    }
  }

  function goToCenter(): void {
    const blocks = [...scene.blocks.values()]
    const { width, height } = size()
    camera.reset()
    if (!blocks.length) return
    const farthest = (of: 'x' | 'y') => blocks.reduce((most, block) => Math.max(most, block[of]), -Infinity)
    camera.applyPosition({ blueprintOffsetX: farthest('x'), blueprintOffsetY: farthest('y') })
    camera.zoomBy(-0.9, { x: width / 2, y: (height + 30) / 2 })
  }

  return {
    goToCenter,
    storePosition: (guid: string) => storage.setItem(keyOf(guid), JSON.stringify(camera.getPosition())),

    restore(guid: string): void {
      const linked = [...query()].flatMap(([name, value]) =>
        name.startsWith('position.') ? [[name.slice('position.'.length), value]] : [],
      )
      const position = { ...stored(guid), ...readViewPosition(Object.fromEntries(linked)) }
      if (Object.keys(position).length) camera.applyPosition(position)
      else goToCenter()
    },
  }
}
