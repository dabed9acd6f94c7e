import type { Win, Windows } from '#runtime/types'

/** Makes windows for pictures: nobody sees them, and they belong to no cluster, menu or list of windows. */
export function createHiddenWindows({
  windows,
  addressOf,
}: {
  windows: Pick<Windows, 'create'>
  /** The address of the studio's page for a route. */
  addressOf(route: string): string
}): (route: string) => Win {
  return (route) => {
    const win = windows.create({ hidden: true, bounds: { width: 1600, height: 1000 }, background: '#030303' })
    // Nobody uses these windows, so no page has a reason to go elsewhere.
    win.page.policy({ navigate: () => 'deny', open: () => 'deny' })
    void win.page.load(addressOf(route))
    return win
  }
}
