import type { DesktopRuntime, Page, View } from '#runtime/types'
import type { PageRecord } from '../../lib/types'
import type { WindowManager } from './window-manager'

/** Knows what each page was made for: a window's own page for the studio, that of a view for what its maker said. */
export function createPages({
  windows,
  views,
  hostOf,
}: Pick<DesktopRuntime, 'windows' | 'views'> & Pick<WindowManager, 'hostOf'>) {
  const inViews = new Map<Page, PageRecord>()

  return {
    createView({ background, ...record }: PageRecord & { background?: string }): View {
      const { kind, cluster } = record
      const view = views.create({
        background,
        ...(kind === 'card' ? { bridge: 'card' } : { bridge: 'studio', store: cluster ?? '' }),
      })
      inViews.set(view.page, record)
      view.page.on('destroyed', () => inViews.delete(view.page))
      return view
    },

    /** The pages of all windows, and those in views. */
    all: (): Page[] => [...windows.all().map(({ page }) => page), ...inViews.keys()],

    /** Null: the host knows nothing of such a page. */
    recordOf(page: Page): PageRecord | null {
      const isOfWindow = windows.of(page)?.page === page
      return inViews.get(page) ?? (isOfWindow ? { kind: 'studio', cluster: hostOf(page) } : null)
    },
  }
}
