import { hasWords } from '#components/format/words'
import { isObject } from '#libs/values'
import type { ActionTypeDefinition } from '../../model/records'
import { opposite } from '../../model/wires'
import { isUiComponent, textsIn, type Origin } from './offered-type'

/** Conditions that a block type must meet besides the typed words. */
export interface Limits {
  readonly origin: Origin
  /** The type of the block that the wire comes from. */
  readonly previousType: string | null
  readonly allowUiComponents: boolean
  /** The templates of the page parts on the canvas, since some types belong to one template. */
  readonly templates: readonly string[]
}

/** Whether every one of the typed words is found in a type's names. */
export function hasAllWords({ name, type, group, aliases, keywords }: ActionTypeDefinition, search: string): boolean {
  return hasWords([name, type, group, aliases, keywords].flatMap(textsIn).join(' '), search)
}

/** The types among those already in the window that fit: what is shown before the cluster has answered. */
export function matchCachedTypes(
  cached: Iterable<ActionTypeDefinition>,
  search: string,
  { origin, previousType, allowUiComponents, templates }: Limits,
): ActionTypeDefinition[] {
  const pinTypes = [origin?.pin.type, search.trim().length > 1 && 'any_type']
  const side = origin && (`${opposite(origin.method)}_pins` as const)

  return [...cached].filter((definition) => {
    if (!isObject(definition) || !definition.type || definition.deprecated) return false
    const { type, template_guid, required_parent_elements } = definition
    if (isUiComponent(type) && !allowUiComponents) return false
    if (template_guid && !templates.includes(String(template_guid))) return false
    const parents = textsIn(required_parent_elements)
    if (previousType && parents.length && !parents.includes('none') && !parents.includes(previousType)) return false
    if (side && !definition[side]?.some((pin) => pinTypes.includes(pin.type))) return false
    return hasAllWords(definition, search)
  })
}
