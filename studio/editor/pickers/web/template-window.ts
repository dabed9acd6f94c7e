import { textOf } from '#libs/values'
import { defineAsyncComponent, defineComponent, onMounted, shallowRef, watch, type PropType } from 'vue'
import type { Drafts } from '../../edits/drafts/drafts'
import { TEXT_IS_BACK } from '../../edits/drafts/typed-texts'
import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import { useEditor } from '../../use-editor'

const TemplateEditor = defineAsyncComponent(() => import('./TemplateEditor.vue'))

export interface WrittenTemplate {
  /** As it was when its template was opened. */
  readonly block: ActionRecord
  /** The template that the text began with. */
  readonly initial: string
  readonly html: string
}

export type TemplateWindowOptions = Pick<Foundation, 'notify' | 'panels'> & { drafts: Pick<Drafts, 'typedBefore'> }

/** Where a text that outlives a crash is kept. */
export const TEMPLATE = 'template'

/** The template that is being written. It belongs to the page: whatever happens to its block, what was typed stays. */
export function createTemplateWindow({ drafts, notify, panels }: TemplateWindowOptions) {
  const template = shallowRef<WrittenTemplate | null>(null)
  panels.push({ component: TemplateEditor, shown: () => template.value })
  watch(
    () => drafts.typedBefore.get(TEMPLATE),
    (typed) => {
      if (!typed || template.value) return
      template.value = typed as WrittenTemplate
      notify(TEXT_IS_BACK)
    },
  )
  return template
}

/** As a popup of the block it only opens that window. */
export const OpenTemplate = defineComponent({
  name: 'OpenTemplate',
  inheritAttrs: false,
  props: { action: { type: Object as PropType<ActionRecord>, required: true } },
  emits: ['toggle'],
  setup({ action }, { emit }) {
    const { popups } = useEditor()
    onMounted(() => {
      const html = textOf(action.html)
      popups.template.value ??= { block: action, initial: html, html }
      emit('toggle')
    })
    return () => null
  },
})
