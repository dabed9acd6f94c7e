import { computed, onBeforeUnmount, onMounted, type ShallowRef } from 'vue'
import { isRemovedFor } from '../model/wire-rules'
import { useEditor } from '../use-editor'

/** What every drawing of a block needs: its record, its shape and its states. It also places the drawing's element. */
export function useBlock(guid: string, root: Readonly<ShallowRef<HTMLElement | null>>) {
  const { blocks, shapes, canvas, drafts, isReadOnly, layout, remote, running, selection, tools, username } =
    useEditor()
  let leave = () => {}
  onMounted(() => {
    const drawn = canvas.scene.blocks.get(guid)
    if (drawn && root.value) leave = canvas.elements.attach(drawn, root.value)
  })
  onBeforeUnmount(() => leave())
  const action = computed(() => blocks.map.get(guid))
  const shape = computed(() => shapes.follow(guid))
  const mark = computed(() => (isReadOnly.value ? undefined : drafts.validation.marks.get(guid)))
  return {
    action,
    shape,
    /** The findings of the cluster about the block. */
    mark,
    /** Classes for every drawing of the block. One that somebody else removes stays until their draft is saved. */
    states: computed(() => {
      const block = action.value
      return {
        active: selection.activeActions.has(guid),
        'is-removed': block && isRemovedFor(username(), block),
        'is-created': block?.is_created,
        'is-invalid': shape.value?.invalid || mark.value?.tone === 'red',
        ...tools.finder.marksOf(guid),
        ...remote.marksOf(guid),
        ...layout.marksOf(guid),
        ...running.marksOf(guid),
      }
    }),
  }
}
