import { textOf } from '#libs/values'

/** The fields of a block that tell which pages its cluster has. */
interface PageBlock {
  readonly _meta: { readonly guid: string }
  readonly type: string
  readonly event?: unknown
  readonly active?: unknown
  readonly is_removed?: unknown
}

/** Blocks that answer on the address in their `event`. */
export const PAGE_TYPES: readonly string[] = ['uicomponent_page', 'state_page', 'web_page']
/** Blocks that keep a template in their `html`. */
export const WEB_RENDER_TYPES: readonly string[] = ['web_render', 'web_template', 'web_foreach']

/** The types of block that share their addresses with this one. */
export const pageTypesFor = (type: string): readonly string[] => (PAGE_TYPES.includes(type) ? PAGE_TYPES : [type])

/** Does the page hold its address against one of `type`? Another type of page does so only while it is switched on. */
export const isPageOf = (block: Pick<PageBlock, 'type' | 'active'>, type: string): boolean =>
  block.type === type || block.active === true

export const cleanActionName = (name: unknown): string => textOf(name).trim()

/** Forms and buttons call a web action by its name, so it belongs to one block of a blueprint. Capitals count. */
export function webActionNameTaken(
  blocks: Iterable<PageBlock>,
  named: Pick<PageBlock, '_meta'>,
  name: unknown,
): boolean {
  const wanted = cleanActionName(name)
  const isTaken = ({ type, is_removed, event, _meta: { guid } }: PageBlock) =>
    type === 'web_action' && is_removed !== true && guid !== named._meta.guid && cleanActionName(event) === wanted
  return wanted !== '' && [...blocks].some(isTaken)
}
