import { useBlueprintTitles } from '#components/reading/late-texts'
import { textOf } from '#libs/values'
import { computed, watch } from 'vue'
import { blockColor } from '#core/blueprints/block-colors'
import { headTitles } from '../../model/head-shape'
import type { ActionRecord } from '../../model/records'
import { useEditor } from '../../use-editor'
import { iconOf } from './block-icon'
import type { CallerGroup, CallerLook } from './caller'

/** Groups blocks by blueprint, in the order in which the blueprints first appear. */
export function byBlueprint(blocks: readonly ActionRecord[]): ReadonlyMap<string, readonly ActionRecord[]> {
  const groups = new Map<string, ActionRecord[]>()
  for (const block of blocks) {
    const { blueprint_guid: guid = '' } = block
    const group = groups.get(guid)
    if (group) group.push(block)
    else groups.set(guid, [block])
  }
  return groups
}

/** Blocks of any blueprints as rows for a `CallerList`. They look as on the canvas, except for what `words` changes. */
export function useBlockGroups(
  blocks: () => readonly ActionRecord[],
  words: (block: ActionRecord) => Partial<CallerLook> = () => ({}),
) {
  const { colors, state, tools, types } = useEditor()
  const grouped = computed(() => [...byBlueprint(blocks())])
  const untitled = () => grouped.value.flatMap(([guid, [first]]) => (textOf(first!.blueprint_title) ? [] : guid))
  const titleOf = useBlueprintTitles(untitled)
  // Loads types that the window doesn't know yet: it knows those of the blueprints that it has shown.
  watch(
    blocks,
    (found) => {
      for (const type of new Set(found.map((block) => block.type))) void types.getType(type)
    },
    { immediate: true },
  )

  function look(block: ActionRecord): CallerLook {
    const { group, title } = headTitles({ block, definition: types.types[block.type] ?? {} })
    return { icon: iconOf(block), color: blockColor(block, colors()), name: title, note: group, ...words(block) }
  }

  return computed(() =>
    grouped.value.map(([guid, group]): CallerGroup => ({
      key: guid,
      title: () => (guid ? textOf(group[0]!.blueprint_title) || titleOf(guid) : 'No Blueprint GUID'),
      isHere: guid === state.blueprint?._meta.guid,
      callers: group.map((block) => ({
        key: block._meta.guid,
        look: () => look(block),
        go: (inNewWindow) => tools.finder.goToBlock({ guid: block._meta.guid, blueprint_guid: guid }, inNewWindow),
      })),
    })),
  )
}
