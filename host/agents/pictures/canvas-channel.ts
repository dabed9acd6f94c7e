import type { CanvasState } from '#libs/records'
import type { Page } from '#runtime/types'
import type { HostBridge } from '../../lib/types'

export type CanvasChannel = ReturnType<typeof createCanvasChannel>

/**
 * Commands for the canvas of a window. Each answers once the canvas has carried it out, or fails with the reason. A
 * target is the guid of a block, `{ guids }`, or null for the whole blueprint.
 */
export function createCanvasChannel({ askCanvas }: Pick<HostBridge, 'askCanvas'>) {
  const ask = async (...asked: Parameters<typeof askCanvas>) => (await askCanvas(...asked)) as CanvasState
  return {
    state: (page: Page) => ask(page, { kind: 'state' }),
    fit: (page: Page, target: unknown, options: object = {}) => ask(page, { kind: 'fit', target, options }),
    /** Highlights the target until the next call. An empty target takes the highlight away. */
    select: (page: Page, target: unknown) => ask(page, { kind: 'select', target }),
    /** Shows these blocks on a canvas that has no blueprint of its own. */
    blocks: (page: Page, blocks: readonly unknown[]) => ask(page, { kind: 'blocks', blocks }),
  }
}
