import { expect, test } from 'vitest'
import type { Browser } from '../browser/browser'
import type { HeaderRule } from '../browser/extension'
import { createGrants } from './grants'
import { createPage } from './page'

test('a closed window gives its header rules back, also those that were still on their way', async () => {
  const standing = new Set<number>()
  const setRules = async (_: string, remove: number[], add: HeaderRule[]) => {
    await Promise.resolve()
    remove.forEach((id) => standing.delete(id))
    add.forEach(({ id }) => standing.add(id))
  }
  const browser = { extension: { call: setRules } } as unknown as Browser
  const grants = createGrants(() => {})
  grants.use((url) => ({ host: new URL(url).pathname.slice(1), addIfMissing: { vary: 'origin' }, sockets: [] }))
  const open = (tab: number, path: string) => {
    const page = createPage()
    page.place = { frames: {} as never, frame: '', tab, kind: 'frame' }
    return { page, stands: grants.settle(page, browser, `http://app.kelm-studio.localhost/${path}`) }
  }

  const [first, second, third] = [open(1, 'a'), open(2, 'b'), open(3, 'c')]
  await first.stands
  await grants.settle(first.page, browser, 'http://app.kelm-studio.localhost/d')
  expect(standing.size).toBe(3)

  first.page.destroy()
  second.page.destroy()
  const late = open(4, 'e')
  late.page.destroy()
  await grants.settle(late.page, browser, 'http://app.kelm-studio.localhost/f')
  await Promise.all([first, second, late].map(({ page }) => grants.settled(page)))
  expect(standing.size).toBe(1)
  third.page.destroy()
})
