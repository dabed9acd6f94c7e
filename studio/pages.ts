import type { Pages } from '#core/routes'

/** What each page of the route table is loaded from. A page that isn't listed shows that it is not built yet. */
export const pages: Pages = {}
